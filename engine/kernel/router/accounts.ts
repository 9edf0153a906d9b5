import { AccountPurge } from '#engine/db/upkeep/purge.ts';
import type { AccountEntry } from '#shared/answers/accounts.ts';
import type { EngineContext } from '../context.ts';
import type { Handlers } from './handlers.ts';

/** The accounts the desk holds. */
export function accountHandlers({ database, ports, now }: EngineContext) {
  const purge = new AccountPurge(database);
  return {
    'accounts.list': async (): Promise<AccountEntry[]> => {
      const entries: AccountEntry[] = [];
      for (const account of database.listAccounts()) {
        entries.push({
          id: account.id,
          accountName: account.account_name,
          steamId64: account.steam_id64,
          // A vault that does not open says nothing of what is in it, and must not hide the accounts.
          hasSession: await ports.auth.hasStoredCredential(account.id).catch(() => true),
          avatarRef: avatarRefOf(account.avatar_hash),
          personaName: account.persona_name,
        });
      }
      return entries;
    },
    'accounts.add': ({ accountId, steamId64, accountName }) => ({
      accountId: database.ensureAccount(accountId, steamId64, accountName, now()),
    }),
    'accounts.clearable': ({ accountId }) => ({ refusal: purge.refusal(accountId) }),
    'csfloat.protection': ({ enabled }) => {
      database.setMarketplaceProtection(enabled);
    },
  } satisfies Handlers;
}

function avatarRefOf(hash: string | null): string | null {
  return hash && /^[0-9a-f]{40}$/i.test(hash) ? `avatar:${hash.toLowerCase()}` : null;
}
