import type { AccountEntry } from '#shared/answers/accounts.ts';
import type { TradingEngine } from '../engine.ts';
import type { Handlers } from './router.ts';

/** The accounts the desk holds. */
export function accountHandlers({ context }: TradingEngine) {
  const { database, ports } = context;
  return {
    'accounts.list': async (): Promise<AccountEntry[]> => {
      const entries: AccountEntry[] = [];
      for (const account of database.listAccounts()) {
        entries.push({
          id: account.id,
          accountName: account.account_name,
          steamId64: account.steam_id64,
          hasSession: await ports.auth.hasStoredCredential(account.id),
          avatarRef: avatarRefOf(account.avatar_hash),
          personaName: account.persona_name,
        });
      }
      return entries;
    },
    'accounts.add': ({ accountId, steamId64, accountName }) => ({
      accountId: database.ensureAccount(accountId, steamId64, accountName, context.now()),
    }),
    'csfloat.protection': ({ enabled }) => database.setMarketplaceProtection(enabled),
  } satisfies Handlers;
}

function avatarRefOf(hash: string | null): string | null {
  return hash && /^[0-9a-f]{40}$/i.test(hash) ? `avatar:${hash.toLowerCase()}` : null;
}
