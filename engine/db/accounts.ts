import type { RecordConnection } from './connection.ts';
import { placeholders, sql } from './sql.ts';

interface AccountRow {
  id: string;
  steam_id64: string;
  account_name: string;
  added_at: string;
  persona_name: string | null;
  avatar_hash: string | null;
  persona_obs: number | null;
  trade_token: string | null;
  trade_token_obs: number | null;
}

/** The desk's id of an account. Steam itself does not tell capitals from small letters here. */
export function normaliseSteamUsername(username: string): string {
  const id = username.trim().toLowerCase();
  if (id === '') throw new Error('Steam username is required');
  return id;
}

const ADD_ACCOUNT = sql`
  INSERT INTO account (id, steam_id64, account_name, added_at) VALUES (?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    steam_id64 = excluded.steam_id64,
    account_name = excluded.account_name
`;

export function addAccount(
  record: RecordConnection,
  id: string,
  steamId64: string,
  accountName: string,
  addedAt: string,
): void {
  record.statement(ADD_ACCOUNT).run(id, steamId64, accountName, addedAt);
}

const ACCOUNT = sql`SELECT * FROM account WHERE id = ?`;

export function account(record: RecordConnection, id: string): AccountRow | undefined {
  return record.statement<[string], AccountRow>(ACCOUNT).get(id);
}

/** For ids that a person's window sent: the account may have been removed since. */
export function requireAccount(record: RecordConnection, id: string): void {
  if (!account(record, id)) throw new Error(`The desk has no account ${id}.`);
}

const ACCOUNT_BY_NAME = sql`
  SELECT * FROM account
  WHERE account_name = @name COLLATE NOCASE OR id = @name COLLATE NOCASE
  LIMIT 1
`;

export function findAccountByName(record: RecordConnection, text: string): AccountRow | undefined {
  const name = text.trim();
  if (name === '') return undefined;
  return record.statement<[object], AccountRow>(ACCOUNT_BY_NAME).get({ name });
}

const ACCOUNT_BY_STEAM_ID = sql`SELECT * FROM account WHERE steam_id64 = ?`;

export function accountOfSteamId(
  record: RecordConnection,
  steamId64: string,
): AccountRow | undefined {
  return record.statement<[string], AccountRow>(ACCOUNT_BY_STEAM_ID).get(steamId64);
}

const ACCOUNTS = sql`SELECT * FROM account ORDER BY account_name COLLATE NOCASE, id`;

export function listAccounts(record: RecordConnection): AccountRow[] {
  return record.statement<[], AccountRow>(ACCOUNTS).all();
}

const RENAME_ACCOUNT = sql`UPDATE account SET steam_id64 = ?, account_name = ? WHERE id = ?`;

/**
 * The account a successful sign-in belongs to, made when Steam names one we do not know. An account
 * keeps its id for good, also when its name changes.
 */
export function ensureAccount(
  record: RecordConnection,
  username: string,
  steamId64: string,
  accountName: string,
  addedAt: string,
): string {
  const name = accountName.trim() || username.trim();
  if (name === '') throw new Error('Steam authenticated without an account name');
  const id = normaliseSteamUsername(username.trim() || name);
  const known =
    findAccountByName(record, name) ??
    findAccountByName(record, id) ??
    accountOfSteamId(record, steamId64);
  if (known === undefined) {
    addAccount(record, id, steamId64, name, addedAt);
    return id;
  }
  record.statement(RENAME_ACCOUNT).run(steamId64, name, known.id);
  return known.id;
}

const SET_PERSONA = sql`
  UPDATE account SET persona_name = ?, avatar_hash = ?, persona_obs = ? WHERE id = ?
`;

export function setPersona(
  record: RecordConnection,
  accountId: string,
  persona: { personaName: string; avatarHash: string },
  observationId: number,
): void {
  record
    .statement(SET_PERSONA)
    .run(persona.personaName, persona.avatarHash, observationId, accountId);
}

/** Those of the ids that name a stored account, in the order given. */
export function knownAccountIds(record: RecordConnection, ids: readonly string[]): string[] {
  const known = new Set(
    record
      .statement<string[], { id: string }>(
        sql`SELECT id FROM account WHERE id IN (${placeholders(ids.length)})`,
      )
      .all(...ids)
      .map((row) => row.id),
  );
  return ids.filter((id) => known.has(id));
}

const ADD_CREDENTIAL_REF = sql`
  INSERT INTO credential_ref (account_id, kind, keychain_key) VALUES (?, ?, ?)
  ON CONFLICT (account_id, kind) DO UPDATE SET keychain_key = excluded.keychain_key
`;

/** Notes where the vault keeps a secret of the account. The secret stays in the vault. */
export function addCredentialRef(
  record: RecordConnection,
  accountId: string,
  kind: string,
  keychainKey: string,
): void {
  record.statement(ADD_CREDENTIAL_REF).run(accountId, kind, keychainKey);
}
