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

/** Says on the rows of work that waits for nothing else that another computer holds the account. */
export function withHeldAccounts(
  rows: OpenWorkRow[],
  statusOf: (accountId: string) => GcConnectionStatus,
): OpenWorkRow[] {
  const reasons = new Map<string, string | null>();
  const reasonOf = (accountId: string) => {
    const known = reasons.get(accountId);
    if (known !== undefined) return known;
    const { state, detail } = statusOf(accountId);
    const reason = state === 'BLOCKED_ELSEWHERE' ? detail : null;
    reasons.set(accountId, reason);
    return reason;
  };
  for (const row of rows) {
    const isHeld = row.memberState === 'QUEUED' && NEED_THE_GAME.has(row.commandKind);
    if (isHeld && row.reason === null) row.reason = reasonOf(row.accountId);
  }
  return rows;
}
