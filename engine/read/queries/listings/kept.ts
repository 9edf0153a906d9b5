import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { InventoryPositionRow } from '#shared/answers/inventory.ts';
import { remembered } from '../remembered.ts';
import { standingListings } from './standing.ts';

const KEPT = sql`
  SELECT listing.account_id AS accountId, listing.hash_name AS hashName, COUNT(*) AS quantity
  FROM json_each(?) AS standing CROSS JOIN venue_order AS listing ON listing.rowid = standing.value
  WHERE listing.local_id IS NULL AND listing.state <> 'PENDING_EXTERNAL'
    AND listing.asset_id IS NOT NULL AND NOT EXISTS (
      SELECT 1 FROM item
      WHERE item.account_id = listing.account_id AND item.asset_id = listing.asset_id
        AND item.location <> 'MISSING'
    )
  GROUP BY hashName
`;

/**
 * What the account had for sale on Steam before the desk knew it, where Steam keeps such items out of the
 * inventory. They are its own all the same, and only their names are known.
 */
export function keptByMarket(record: RecordConnection, accountId: string): InventoryPositionRow[] {
  return remembered(record, accountId, 'kept by the market', () => {
    const listings = JSON.stringify(standingListings(record, [accountId], 'STEAM'));
    type Kept = { accountId: string; hashName: string; quantity: number };
    return record
      .statement<[string], Kept>(KEPT)
      .all(listings)
      .map((kept) => ({
        ...kept,
        matchKey: '',
        defIndex: 0,
        paintIndex: null,
        quality: 0,
        main: kept.quantity,
        storage: 0,
        listed: kept.quantity,
        minWear: null,
        cannotTrade: 0,
        anyMarketable: 1,
        wearBand: null,
        floats: [],
      }));
  });
}
