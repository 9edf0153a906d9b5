import { NO_SESSION, SESSION_BACK } from '#shared/answers/told-apart.ts';
import type { OpenWorkRow } from '#shared/answers/work.ts';
import type { GcConnectionStatus } from '#shared/venues/gc-session.ts';

/** Commands that go by what the game shows of the account. */
const NEED_THE_GAME = new Set([
  'STORE',
  'RETRIEVE',
  'TRANSFER',
  'DELIST_TO_STORE',
  'ACCOUNT_TRANSFER',
]);

/** Commands that need only the sign-in, and go on while the account's owner plays. */
const NEED_A_SIGN_IN = new Set([
  'LIST',
  'RELIST',
  'REPRICE',
  'DELIST',
  'BUY_ORDER_CREATE',
  'BUY_ORDER_CANCEL',
  'CSFLOAT_CREATE',
]);

/** The accounts that are signed out or kept out of the game, each with the sentence that tells it. */
export type HeldAccounts = ReadonlyMap<string, string | null>;

export const SIGNED_OUT =
  'This account is signed out of Steam. Connect it, and this goes on by itself.';

interface Sessions {
  isSignedOut(accountId: string): boolean;
  /** The desk has left the game for a moment. */
  isReentering(accountId: string): boolean;
}

export function heldAccounts(
  accountIds: readonly string[],
  statusOf: (accountId: string) => GcConnectionStatus,
  sessions: Sessions,
): HeldAccounts {
  const held = new Map<string, string | null>();
  for (const accountId of accountIds) {
    const { state, detail } = statusOf(accountId);
    if (sessions.isSignedOut(accountId)) held.set(accountId, SIGNED_OUT);
    else if (state === 'BLOCKED_ELSEWHERE') held.set(accountId, detail);
    else if (state === 'DISCONNECTED' && !sessions.isReentering(accountId)) {
      const why = detail === null ? '' : ` (${detail})`;
      held.set(accountId, `Waiting for a connection to CS2${why}`);
    }
  }
  return held;
}

/** Says on the rows of work that waits for nothing else what keeps its account from it. */
export function withHeldAccounts(rows: OpenWorkRow[], held: HeldAccounts): OpenWorkRow[] {
  for (const row of rows) {
    if (row.reason === NO_SESSION && !held.has(row.accountId)) row.reason = SESSION_BACK;
    const sentence = held.get(row.accountId) ?? null;
    const isKeptBack =
      NEED_THE_GAME.has(row.commandKind) ||
      // What is listed out of a storage unit.
      row.actionKind === 'RETRIEVE_FROM_CASKET' ||
      (sentence === SIGNED_OUT && NEED_A_SIGN_IN.has(row.commandKind));
    if (row.memberState !== 'QUEUED' || !isKeptBack) continue;
    // Whatever look it waits for comes with the sign-in, or with the game.
    row.reason = sentence ?? row.reason;
  }
  return rows;
}
