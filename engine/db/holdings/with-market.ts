import type { RecordConnection } from '../connection.ts';
import { liveSellSql } from '../orders/orders.ts';
import { touch } from '../reads/revisions.ts';
import { sql } from '../sql.ts';

// Steam may keep an item that is for sale, and give it back under a new asset id. By all that a
// trader can see it is still his and listed, so it stays in the main inventory, with this word beside
// it, for as long as its listing stands.
const WITH_MARKET = sql`'listed'`;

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

const JOIN = sql`
  UPDATE item SET location = 'MAIN', casket_id = NULL, end_reason = ${WITH_MARKET}
  WHERE account_id = @accountId AND location = 'MISSING' AND end_reason IS NULL AND local_id IN (
    SELECT local_id FROM venue_order AS listing
    WHERE listing.account_id = @accountId AND listing.venue = 'steam'
      AND ${liveSellSql(sql`listing`)}
  )
`;

const PART = sql`
  UPDATE item SET location = 'MISSING', end_reason = NULL, location_obs = @observationId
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
