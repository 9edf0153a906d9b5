import { listAccounts } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { advanceCheckpoint, checkpoint } from '#engine/db/reads/checkpoints.ts';
import { isTimeYet } from '#shared/instants.ts';
import { sweepReads } from './retention.ts';
import { sweepSelections } from './selections.ts';

const DAY_MS = 86_400_000;
const UPKEEP = 'upkeep';

/**
 * Deletes what nobody needs any more, once a day for each account. Between its pieces others should
 * have their turn. What proves something is looked for in the whole record, so accounts whose day is
 * half over have their turn along with the first.
 */
export function* dailyUpkeep(
  record: RecordConnection,
  accountId: string,
  now: string,
): Generator<void, void> {
  const isDue = (id: string, everyMs: number) => {
    const lastAt = checkpoint(record, id, UPKEEP)?.updated_at;
    return !lastAt || isTimeYet(lastAt, everyMs, now);
  };
  if (!isDue(accountId, DAY_MS)) return;
  const accountIds = listAccounts(record)
    .map(({ id }) => id)
    .filter((id) => isDue(id, DAY_MS / 2));
  const done = { surface: UPKEEP, cursor: {}, coveredThrough: null, observationId: null };
  for (const id of accountIds) advanceCheckpoint(record, { ...done, accountId: id, now });
  yield* sweepSelections(record, now);
  yield* sweepReads(record, accountIds, now);
}
