import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';

/** The read that showed an order last: each look moves it. */
const LAST_READ = ['last_seen_obs', 'observation_id'];

/**
 * Writes what a read has shown of orders. Most reads show nothing new, and the pages and sums over the
 * orders then hold. `told` answers what the record says of the orders that the read can change.
 */
export function writeNews<Answer>(
  record: RecordConnection,
  accountId: string,
  told: () => unknown,
  write: () => Answer,
): Answer {
  const tell = () =>
    JSON.stringify(told(), (key, value) => (LAST_READ.includes(key) ? undefined : value));
  const before = tell();
  const answer = write();
  if (tell() !== before) touch(record, accountId, 'venue_order');
  return answer;
}
