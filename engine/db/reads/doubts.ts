import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { isTimeYet } from '#shared/instants.ts';
import { failingSince } from './observations.ts';

const EMPTY_BELIEVED_AFTER_MS = 15 * 60_000;
/** A walk that failed is repeated within a quarter of an hour, so an older doubt was another one. */
const DOUBT_LASTS_MS = 45 * 60_000;

/**
 * Whether a venue has answered with an empty list for so long that there is nothing on it. Where more is
 * at stake, the first such answer must be older; the desk may have been closed since.
 */
export function hasLongBeenEmpty(
  record: RecordConnection,
  accountId: string,
  surface: string,
  emptyInDoubt: string,
  firstDoubtedMs = EMPTY_BELIEVED_AFTER_MS,
): boolean {
  const now = record.now();
  const isDoubtedFor = (ms: number, from: string) => {
    const since = failingSince(record, accountId, surface, emptyInDoubt, from);
    return since !== null && isTimeYet(since, ms, now);
  };
  const lately = later(now, -DOUBT_LASTS_MS);
  return isDoubtedFor(EMPTY_BELIEVED_AFTER_MS, lately) && isDoubtedFor(firstDoubtedMs, '');
}
