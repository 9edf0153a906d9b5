import type { RecordConnection } from '#engine/db/connection.ts';
import { advanceCheckpoint, checkpoint } from '#engine/db/reads/checkpoints.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import { isTimeYet } from '#shared/instants.ts';
import { liveSellSql } from './orders.ts';

// Steam lets only so many listings wait for the phone, and names no number.

const SURFACE = 'steam-phone-limit';
/** Then one listing finds out whether Steam takes more, whatever the walks have shown. */
const BELIEVED_MS = 3_600_000;

/** How many listings waited when Steam took no more; null since it takes them again. */
interface Limit {
  waiting: number | null;
}

function limitOf(record: RecordConnection, accountId: string) {
  const kept = checkpoint(record, accountId, SURFACE);
  const { waiting }: Limit = kept ? JSON.parse(kept.cursor_json) : { waiting: null };
  return kept?.covered_through == null || waiting === null
    ? undefined
    : { waiting, since: kept.covered_through };
}

function keep(record: RecordConnection, accountId: string, limit: Limit, since: string): void {
  const at = { coveredThrough: since, observationId: null, now: since };
  advanceCheckpoint(record, { accountId, surface: SURFACE, cursor: limit, ...at });
  touch(record, accountId, 'work');
}

// What Steam has taken since the last walk waits as well.
const WAITING = sql`
  SELECT COUNT(*) FROM venue_order AS listing
  LEFT JOIN steam_order AS told USING (account_id, order_id)
  WHERE listing.account_id = ? AND listing.venue = 'steam' AND listing.side = 'SELL' AND (
    (told.raw_bucket = 'PENDING_CONFIRMATION' AND ${liveSellSql(sql`listing`)})
    OR (listing.state = 'SUBMITTED' AND listing.first_seen_obs IS NULL AND EXISTS (
      SELECT 1 FROM attempt
      WHERE attempt.action_id = listing.action_id AND attempt.outcome = 'SUBMITTED'
    ))
  )
`;

/** Steam has said that it takes no more listings until some are confirmed. */
export function reachPhoneLimit(record: RecordConnection, accountId: string, now: string): void {
  const waiting = record.statement<[string], number>(WAITING).pluck().get(accountId) ?? 0;
  keep(record, accountId, { waiting }, now);
}

/** Makes use of a complete walk: with fewer that wait, Steam takes new ones. */
export function reviewPhoneLimit(
  record: RecordConnection,
  accountId: string,
  walk: { startedAt: string; waiting: number },
): void {
  const limit = limitOf(record, accountId);
  // Since the clock was set back, every walk seems to be older.
  const isRedated = limit !== undefined && limit.since > record.now();
  if (limit === undefined || (walk.startedAt <= limit.since && !isRedated)) return;
  if (walk.waiting < limit.waiting) keep(record, accountId, { waiting: null }, limit.since);
  else if (walk.waiting > limit.waiting) {
    keep(record, accountId, { waiting: walk.waiting }, limit.since);
  }
}

/** Whether the account's listings have to wait until the person has confirmed some. */
export function isAtPhoneLimit(record: RecordConnection, accountId: string, now: string): boolean {
  const limit = limitOf(record, accountId);
  return limit !== undefined && !isTimeYet(limit.since, BELIEVED_MS, now);
}
