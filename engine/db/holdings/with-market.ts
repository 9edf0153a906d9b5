import { isTimeYet } from '#shared/instants.ts';
import type { RecordConnection } from '../connection.ts';
import { liveSellSql, type VenueOrderRow } from '../orders/orders.ts';
import { touch } from '../reads/revisions.ts';
import type { OrderState } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';

// Steam may keep an item that is for sale, and give it back under a new asset id. By all that a
// trader can see it is still his and listed, so it stays in the main inventory, with this word beside
// it, for as long as its listing stands. On a missing item the word says that the market may still
// give it back.
export const WITH_MARKET = sql`'listed'`;

/** What the market gives back may take hours when Steam is unwell. */
const COMES_BACK_WITHIN_MS = 24 * 3_600_000;

/** Sold, or for all that Steam tells it may have been. */
const GIVES_NOTHING_BACK: OrderState[] = ['ENDED_FILLED', 'UNEXPLAINED', 'QUARANTINED'];

const HAS_LISTING = sql`
  EXISTS (
    SELECT 1 FROM venue_order AS listing INDEXED BY order_resource
    WHERE listing.account_id = item.account_id AND listing.local_id = item.local_id
      AND listing.venue = 'steam' AND ${liveSellSql(sql`listing`)}
  )
`;

const LEAVE = sql`
  UPDATE item SET end_reason = ${WITH_MARKET}
  WHERE account_id = ? AND local_id = ? AND location = 'MAIN' AND ${HAS_LISTING}
`;

/** Notes that the inventory lacks an item because it is for sale. Answers whether it is. */
export function leaveWithMarket(
  record: RecordConnection,
  accountId: string,
  localId: string,
): boolean {
  return record.statement(LEAVE).run(accountId, localId).changes > 0;
}

const MISS = sql`
  UPDATE item SET end_reason = ${WITH_MARKET}
  WHERE account_id = ? AND local_id = ? AND location = 'MISSING' AND end_reason IS NULL
    AND EXISTS (
      SELECT 1 FROM venue_order AS listing INDEXED BY order_resource
      WHERE listing.account_id = item.account_id AND listing.local_id = item.local_id
        AND listing.venue = 'steam' AND listing.side = 'SELL'
        AND listing.first_seen_obs > item.last_seen_obs
    )
`;

/** Notes that a missing item was for sale since it was last seen, so that it may have left by that. */
export function missedSinceListed(
  record: RecordConnection,
  accountId: string,
  localId: string,
): void {
  record.statement(MISS).run(accountId, localId);
}

const LAST_LISTING = sql`
  SELECT listing.state, listing.ended_at
  FROM item
  JOIN venue_order AS listing INDEXED BY order_resource
    ON listing.account_id = item.account_id AND listing.local_id = item.local_id
      AND listing.venue = 'steam' AND listing.side = 'SELL' AND listing.first_seen_obs IS NOT NULL
  WHERE item.account_id = ? AND item.local_id = ?
    AND item.location = 'MISSING' AND item.end_reason = ${WITH_MARKET}
  ORDER BY listing.first_seen_obs DESC LIMIT 1
`;

function lastListing(record: RecordConnection, accountId: string, localId: string) {
  return record
    .statement<[string, string], Pick<VenueOrderRow, 'state' | 'ended_at'>>(LAST_LISTING)
    .get(accountId, localId);
}

/** Whether a missing item is one that the market has not given back yet, as far as anyone can tell. */
export function mayComeBack(record: RecordConnection, accountId: string, localId: string): boolean {
  const last = lastListing(record, accountId, localId);
  if (last === undefined || GIVES_NOTHING_BACK.includes(last.state)) return false;
  return last.ended_at === null || !isTimeYet(last.ended_at, COMES_BACK_WITHIN_MS, record.now());
}

/** Whether a missing item is known to have been taken off the market, and not sold. */
export function wasTakenOff(record: RecordConnection, accountId: string, localId: string): boolean {
  const last = lastListing(record, accountId, localId);
  return last !== undefined && last.ended_at !== null && last.state !== 'ENDED_FILLED';
}

const JOIN = sql`
  UPDATE item SET location = 'MAIN', casket_id = NULL, end_reason = ${WITH_MARKET}
  WHERE account_id = @accountId AND location = 'MISSING'
    AND (end_reason IS NULL OR end_reason = ${WITH_MARKET}) AND local_id IN (
    SELECT local_id FROM venue_order AS listing
    WHERE listing.account_id = @accountId AND listing.venue = 'steam'
      AND ${liveSellSql(sql`listing`)}
  )
`;

const PART = sql`
  UPDATE item SET location = 'MISSING', location_obs = @observationId
  WHERE account_id = @accountId AND location = 'MAIN' AND end_reason = ${WITH_MARKET}
    AND NOT ${HAS_LISTING}
`;

/** Follows the listings of a whole walk: what they offer is held, and what they offer no more has left. */
export function followListings(
  record: RecordConnection,
  accountId: string,
  observationId: number,
): void {
  record.transaction(() => {
    const changed = [JOIN, PART].map(
      (change) => record.statement<[object]>(change).run({ accountId, observationId }).changes,
    );
    if (changed.some((count) => count > 0)) touch(record, accountId, 'item');
  });
}
