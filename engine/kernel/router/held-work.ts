import type { OpenWorkRow } from '#shared/answers/work.ts';
import type { GcConnectionStatus } from '#shared/venues/gc-session.ts';

/** Commands that go by what the game shows of the account. */
const NEED_THE_GAME = new Set([
  'LIST',
  'RELIST',
  'STORE',
  'RETRIEVE',
  'TRANSFER',
  'DELIST_TO_STORE',
  'ACCOUNT_TRANSFER',
  'CSFLOAT_CREATE',
]);

/** The accounts that are kept out of the game, each with the sentence that tells it. */
export type HeldAccounts = ReadonlyMap<string, string | null>;

const SIGNED_OUT = 'This account is signed out of Steam. Connect it, and this goes on by itself.';

export function heldAccounts(
  accountIds: readonly string[],
  statusOf: (accountId: string) => GcConnectionStatus,
  isSignedOut: (accountId: string) => boolean,
): HeldAccounts {
  const held = new Map<string, string | null>();
  for (const accountId of accountIds) {
    const { state, detail } = statusOf(accountId);
    if (isSignedOut(accountId)) held.set(accountId, SIGNED_OUT);
    else if (state === 'BLOCKED_ELSEWHERE') held.set(accountId, detail);
  }
  return held;
}

/** Says on the rows of work that waits for nothing else what keeps the account out of the game. */
export function withHeldAccounts(rows: OpenWorkRow[], held: HeldAccounts): OpenWorkRow[] {
  for (const row of rows) {
    const waits = row.memberState === 'QUEUED' && NEED_THE_GAME.has(row.commandKind);
    if (waits && row.reason === null) row.reason = held.get(row.accountId) ?? null;
  }
  return rows;
}
