/*
 * Passes sign-in and connection commands to the session supervisor. Most answers are the
 * supervisor's own; cancelling, refreshing and asking for the status shape theirs here.
 */
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

/** Signing accounts in to Steam and keeping them connected. */
export function sessionHandlers({ sessions }: Pick<Services, 'sessions'>) {
  return {
    'auth.beginQr': ({ accountId }) => sessions.beginQrLogin(accountId),
    'auth.pollQr': ({ sessionHandle }) => sessions.pollQrLogin(sessionHandle),
    'auth.credentials': ({ username, password }) =>
      sessions.beginCredentialLogin(username, password),
    'auth.guard': ({ sessionHandle, code }) => sessions.submitGuardCode(sessionHandle, code),
    'auth.cancel': async ({ sessionHandle }) => {
      await sessions.cancelLogin(sessionHandle);
      return { kind: 'cancelled' };
    },
    'auth.refresh': async ({ accountId }) => {
      const { steam, lastError } = await sessions.connect(accountId);
      // `connect` can resolve without having signed in, so the state decides. The session's own
      // last error is preferred over the general message.
      if (steam.kind !== 'authenticated') {
        throw new Error(lastError ?? 'Steam rejected the stored session');
      }
      const { accountName, steamId64 } = steam;
      return { kind: 'authed', accountId, accountName, steamId64 };
    },
    'session.connect': ({ accountId, cs2 }) =>
      sessions.connect(accountId, cs2 === undefined ? {} : { cs2 }),
    'session.signOut': ({ accountId }) => sessions.signOut(accountId),
    'session.status': async ({ accountIds }) => {
      const connections = [];
      // Asked one after another, so the answers keep the order of `accountIds`, and an id given
      // twice is answered twice. One failure rejects the whole list.
      for (const accountId of accountIds) connections.push(await sessions.connection(accountId));
      return connections;
    },
  } satisfies Handlers;
}
