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

/** The accounts that another computer holds, each with the sentence that tells it. */
export type HeldAccounts = ReadonlyMap<string, string | null>;

export function heldAccounts(
  accountIds: readonly string[],
  statusOf: (accountId: string) => GcConnectionStatus,
): HeldAccounts {
  const held = new Map<string, string | null>();
  for (const accountId of accountIds) {
    const { state, detail } = statusOf(accountId);
    if (state === 'BLOCKED_ELSEWHERE') held.set(accountId, detail);
  }
  return held;
}

/** Says on the rows of work that waits for nothing else that another computer holds the account. */
export function withHeldAccounts(rows: OpenWorkRow[], held: HeldAccounts): OpenWorkRow[] {
  for (const row of rows) {
    const waits = row.memberState === 'QUEUED' && NEED_THE_GAME.has(row.commandKind);
    if (waits && row.reason === null) row.reason = held.get(row.accountId) ?? null;
  }
  return rows;
}
