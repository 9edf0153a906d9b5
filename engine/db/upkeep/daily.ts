import type { RecordConnection } from '#engine/db/connection.ts';
import { advanceCheckpoint, checkpoint } from '#engine/db/reads/checkpoints.ts';
import { isTimeYet } from '#shared/instants.ts';
import { sweepReads } from './retention.ts';
import { sweepSelections } from './selections.ts';

const DAY_MS = 86_400_000;
const UPKEEP = 'upkeep';

/**
 * Deletes what nobody needs any more, once a day for each account. Between its pieces others should
 * have their turn.
 */
export function* dailyUpkeep(
  record: RecordConnection,
  accountId: string,
  now: string,
): Generator<void, void> {
  const lastAt = checkpoint(record, accountId, UPKEEP)?.updated_at;
  if (lastAt && !isTimeYet(lastAt, DAY_MS, now)) return;
  const done = {
    accountId,
    surface: UPKEEP,
    cursor: {},
    coveredThrough: null,
    observationId: null,
  };
  advanceCheckpoint(record, { ...done, now });
  yield* sweepSelections(record, now);
  yield* sweepReads(record, accountId, now);
}
