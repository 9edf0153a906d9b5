import type { EngineContext } from './context.ts';

/**
 * Whether Steam would take a request as that very account's. One sent without a sign-in goes
 * nowhere, and would still have to be treated as one that may have arrived.
 */
export async function isSignedIn(
  { database, ports }: EngineContext,
  accountId: string,
): Promise<boolean> {
  const status = await ports.auth.status(accountId);
  return (
    status.kind === 'authenticated' && status.steamId64 === database.account(accountId)?.steam_id64
  );
}
