/*
 * Plays a sign-in in two steps: credentials give a handle, and the guard code turns that handle
 * into an account. A refresh signs in at once, and a QR poll stays pending.
 */
import type { SignedInAccount } from '#shared/answers/accounts.ts';
import type { StandInAnswers } from './stand-in.ts';

/**
 * Three minutes, counted from the moment of each answer.
 */
const LOGIN_MS = 180_000;

/** A Steam that asks for a code and takes any password and any code but "wrong". Nobody scans. */
export function signingIn(onSignedIn: (accountId: string) => void): StandInAnswers {
  function signIn(accountId: string): SignedInAccount {
    // The caller hears of the account before the answer is returned.
    onSignedIn(accountId);
    return { kind: 'authed', accountId, accountName: accountId, steamId64: '76561198000000001' };
  }
  return {
    'auth.credentials': ({ username, password }) => {
      if (password === 'wrong') throw new Error('InvalidPassword');
      return {
        kind: 'guard-prompt',
        sessionHandle: username.toLowerCase(),
        methods: ['device-code'],
        expiresAtMs: Date.now() + LOGIN_MS,
      };
    },
    'auth.guard': ({ sessionHandle, code }) => {
      if (code === 'WRONG') throw new Error('TwoFactorCodeMismatch');
      // The handle is the user name in lower case, so `North_Desk` signs in as `north_desk`.
      return signIn(sessionHandle);
    },
    'auth.refresh': ({ accountId }) => signIn(accountId),
    'auth.beginQr': () => ({
      challengeUrl: 'https://s.team/q/1/1',
      sessionHandle: 'qr',
      expiresAtMs: Date.now() + LOGIN_MS,
    }),
    'auth.pollQr': () => ({ kind: 'pending', remoteInteraction: false }),
    'auth.cancel': () => ({ kind: 'cancelled' }),
  };
}
