/*
 * Stores one row for each read of a surface and answers questions about those rows: the newest,
 * the newest usable, the one before, how many, and since when reads have failed. A read is usable
 * when it is complete and has no error; both are checked, here and by callers such as
 * reconcilePurchases. Rows are ranked by id, while started_at serves for spans of time. Most
 * lookups go by account and surface, and the last two by scope.
 */
import type { RecordConnection } from '../connection.ts';
import { type Sql, sql } from '../sql.ts';

export type ScopeKind = 'account' | 'item' | 'casket' | 'listing';

export interface ObservationRow {
  id: number;
  account_id: string;
  surface: string;
  generation: number | null;
  started_at: string;
  finished_at: string;
  /**
   * SQLite has no boolean type, so callers compare with 1.
   */
  complete: 0 | 1;
  pages_walked: number;
  total_expected: number | null;
  error: string | null;
  scope_kind: ScopeKind | null;
  scope_id: string | null;
}

/**
 * What is left out is stored as null, except pagesWalked, which becomes 0, and scopeKind, which
 * becomes account.
 */
export interface ObservationInput {
  accountId: string;
  surface: string;
  startedAt: string;
  finishedAt: string;
  complete: boolean;
  generation?: number | null;
  pagesWalked?: number;
  totalExpected?: number | null;
  error?: string | null;
  scopeKind?: ScopeKind;
  scopeId?: string | null;
}

const INSERT_OBSERVATION = sql`
  INSERT INTO observation (
    account_id, surface, generation, started_at, finished_at, complete, pages_walked,
    total_expected, error, scope_kind, scope_id
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
`;

export function insertObservation(record: RecordConnection, input: ObservationInput): number {
  const { lastInsertRowid } = record
    .statement(INSERT_OBSERVATION)
    .run(
      input.accountId,
      input.surface,
      input.generation ?? null,
      input.startedAt,
      input.finishedAt,
      input.complete ? 1 : 0,
      input.pagesWalked ?? 0,
      input.totalExpected ?? null,
      input.error ?? null,
      input.scopeKind ?? 'account',
      input.scopeId ?? null,
    );
  // The driver may give the row id as a bigint, while the rest of the code handles ids as numbers.
  return Number(lastInsertRowid);
}

const OBSERVATION = sql`SELECT * FROM observation WHERE id = ? AND account_id = ?`;

/**
 * The account is part of the condition, so an id that belongs to another account finds nothing.
 */
export function observation(
  record: RecordConnection,
  accountId: string,
  id: number | null | undefined,
): ObservationRow | undefined {
  if (id === null || id === undefined) return undefined;
  return record.statement<[number, string], ObservationRow>(OBSERVATION).get(id, accountId);
}

// The newest read is the one with the highest id, whatever the clocks said.
const LATEST = sql`
  SELECT * FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = ?
  ORDER BY id DESC LIMIT 1
`;

/**
 * Also returns a read that failed or broke off, so check complete and error before relying on what
 * it saw.
 */
export function latestObservation(
  record: RecordConnection,
  accountId: string,
  surface: string,
): ObservationRow | undefined {
  return record.statement<[string, string], ObservationRow>(LATEST).get(accountId, surface);
}

/**
 * INDEXED BY makes SQLite refuse the statement when that index cannot be used, instead of quietly
 * scanning the table.
 */
const LATEST_COMPLETE = sql`
  SELECT * FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = ? AND complete = 1 AND error IS NULL
  ORDER BY id DESC LIMIT 1
`;

export function latestCompleteObservation(
  record: RecordConnection,
  accountId: string,
  surface: string,
): ObservationRow | undefined {
  return record
    .statement<[string, string], ObservationRow>(LATEST_COMPLETE)
    .get(accountId, surface);
}

const PREVIOUS_COMPLETE = sql`
  SELECT * FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = ? AND id < ? AND complete = 1 AND error IS NULL
  ORDER BY id DESC LIMIT 1
`;

/**
 * The id itself is excluded, so passing the newest usable read gives the one to compare it with.
 */
export function previousCompleteObservation(
  record: RecordConnection,
  accountId: string,
  surface: string,
  id: number,
): ObservationRow | undefined {
  return record
    .statement<[string, string, number], ObservationRow>(PREVIOUS_COMPLETE)
    .get(accountId, surface, id);
}

/**
 * Only reads after the last usable one count, and 0 stands in when there was none. If read 5 was
 * whole and 6 and 7 failed with this error, the answer is the start of 6. A read that failed with
 * another error is passed over and does not end the run.
 */
const FAILING_SINCE = sql`
  SELECT MIN(started_at) FROM observation INDEXED BY observation_account_surface
  WHERE account_id = @accountId AND surface = @surface AND error = @error
    AND started_at >= @from AND id > COALESCE((
    SELECT id FROM observation INDEXED BY observation_account_surface
    WHERE account_id = @accountId AND surface = @surface AND complete = 1 AND error IS NULL
    ORDER BY id DESC LIMIT 1
  ), 0)
`;

/** The first read from then on that failed in that way. Null since one has been whole again. */
export function failingSince(
  record: RecordConnection,
  accountId: string,
  surface: string,
  error: string,
  from: string,
): string | null {
  // MIN without a group gives one row even when nothing matches, so the result is null and not
  // undefined.
  return record
    .statement<[object], string | null>(FAILING_SINCE)
    .pluck()
    .get({ accountId, surface, error, from }) as string | null;
}

/**
 * Failed reads count too, which readBudgetVerdict relies on. Instants are compared as text, so
 * they must all be written in the same format. A read that began exactly at the given instant is
 * left out.
 */
const SINCE = sql`
  SELECT COUNT(*) AS count, MIN(started_at) AS first
  FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = ? AND started_at > ?
`;

/** How many reads of the surface began after that instant, and when the first of them did. */
export function observationsSince(
  record: RecordConnection,
  accountId: string,
  surface: string,
  after: string,
): { count: number; first: string | null } {
  return (
    record
      .statement<[string, string, string], { count: number; first: string | null }>(SINCE)
      .get(accountId, surface, after) ?? { count: 0, first: null }
  );
}

// Nearly every read has account scope, so there the surface leads to the row. A storage unit or an
// item has few reads of its own, so there the scope does.
const OF_ACCOUNT = sql`
  SELECT * FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND scope_kind = ? AND scope_id IS ? AND surface = ?
`;
/**
 * IS also matches a null scope_id, which an equals sign would not. A null surface turns the last
 * condition into surface = surface, so reads of all surfaces in the scope qualify.
 */
const OF_SCOPE = sql`
  SELECT * FROM observation INDEXED BY observation_scope
  WHERE account_id = ? AND scope_kind = ? AND scope_id IS ? AND surface = COALESCE(?, surface)
`;
const NEWEST = sql`ORDER BY id DESC LIMIT 1`;
const NEWEST_USABLE = sql`AND complete = 1 AND error IS NULL ${NEWEST}`;

/**
 * Composes both queries once and returns the lookup that picks between them. Both take the same
 * four parameters in the same order, so one call fits either. Account scope without a surface uses
 * the scope index, because the other query needs a surface to match.
 */
function latestIn(which: Sql) {
  const ofAccount = sql`${OF_ACCOUNT} ${which}`;
  const ofScope = sql`${OF_SCOPE} ${which}`;
  return (
    record: RecordConnection,
    accountId: string,
    scopeKind: ScopeKind,
    scopeId: string | null,
    surface?: string,
  ): ObservationRow | undefined =>
    record
      .statement<unknown[], ObservationRow>(
        scopeKind === 'account' && surface ? ofAccount : ofScope,
      )
      .get(accountId, scopeKind, scopeId, surface);
}

/**
 * May return a failed or partial read; the variant below skips those and goes back to the last
 * usable one.
 */
export const latestObservationForScope = latestIn(NEWEST);
export const latestCompleteObservationForScope = latestIn(NEWEST_USABLE);
