import type { RecordConnection } from '#engine/db/connection.ts';
import { readBudgetVerdict } from '#engine/db/reads/budgets.ts';
import type { Holds } from './holds.ts';
import { answer, queued, type ReadScope, refused } from './scope.ts';

/**
 * Asks the day's ration of a surface. Where it is spent, the scope waits until it is filled again,
 * and whoever waits for an answer hears so.
 */
export function isWithinRation(
  record: RecordConnection,
  accountId: string,
  scope: ReadScope,
  holds: Holds,
  nowMs: number,
): boolean {
  const verdict = readBudgetVerdict(record, accountId, scope.ref.surface, nowMs);
  if (verdict.kind === 'open') return true;
  const waiting = queued(scope);
  const isAsked = waiting.some(({ need }) => need.priority === 'person');
  if (verdict.kind === 'person-only' && isAsked) return true;
  holds.forBudget(scope, verdict);
  const until = new Date(verdict.untilMs).toISOString();
  const refusal = refused(
    'incomplete',
    `${verdict.reason ?? 'spacing between reads'}; until ${until}`,
  );
  for (const entry of waiting) {
    entry.tried = true;
    if (entry.answer) answer(scope, entry, refusal);
  }
  return false;
}
