import { AUTOMATIC_SHARE_SPENT, RATION_SPENT } from '#shared/answers/refresh.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { RecordConnection } from '../connection.ts';
import { latestObservation, observationsSince } from './observations.ts';
import type { Surface } from './surfaces.ts';

interface ReadBudget {
  /** Reads in a day that nobody may exceed, and the share of them that the desk takes by itself. */
  dailyCap: number;
  automationCap: number;
  /** Least time between two reads, unless a person asks. */
  spacingMs: number;
}

/** Venue reads that are rationed by the day. */
export const dailyReadBudgets: Readonly<Partial<Record<Surface, ReadBudget>>> = {
  'csfloat-inventory': { dailyCap: 110, automationCap: 96, spacingMs: 15 * 60 * 1000 },
};

const DAY_MS = 24 * 60 * 60 * 1000;

/** Who may read now. Without a reason, only the spacing between two reads has not passed. */
export type BudgetVerdict =
  | { kind: 'open' }
  | { kind: 'spent'; untilMs: number; reason: typeof RATION_SPENT }
  | { kind: 'person-only'; untilMs: number; reason: typeof AUTOMATIC_SHARE_SPENT | null };

/** Counts the reads the record has, failed ones too, so that a restart does not refill the ration. */
export function readBudgetVerdict(
  record: RecordConnection,
  accountId: string,
  surface: Surface,
  nowMs: number,
): BudgetVerdict {
  const budget = dailyReadBudgets[surface];
  if (budget === undefined) return { kind: 'open' };
  const dayAgo = new Date(nowMs - DAY_MS).toISOString();
  const { count, first } = observationsSince(record, accountId, surface, dayAgo);
  const untilMs = first === null ? nowMs : Date.parse(first) + DAY_MS;
  if (count >= budget.dailyCap) return { kind: 'spent', untilMs, reason: RATION_SPENT };
  if (count >= budget.automationCap) {
    return { kind: 'person-only', untilMs, reason: AUTOMATIC_SHARE_SPENT };
  }
  const lastMs = Date.parse(latestObservation(record, accountId, surface)?.started_at ?? '');
  return isTimeYet(lastMs, budget.spacingMs, nowMs)
    ? { kind: 'open' }
    : { kind: 'person-only', untilMs: lastMs + budget.spacingMs, reason: null };
}
