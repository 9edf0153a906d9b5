import type { RecordConnection } from '#engine/db/connection.ts';
import { itemCannotTradeSql, itemIdentitySql } from '#engine/db/schema/text.ts';
import { sql } from '#engine/db/sql.ts';
import type { MarketNameTold } from '#shared/answers/inventory.ts';

// Steam names what it shows of an inventory, a listing and a trade, and CSFloat's listings have the
// same names. Any unit of a kind will do, whatever has become of it. Most orders name none, so SQLite
// expects little of the index over those that do.
const MARKET_NAMES = sql`
  WITH unit AS (
    SELECT asked.value AS matchKey, item.account_id, item.local_id, item.asset_id,
      ${itemCannotTradeSql} AS neverTrades
    FROM json_each(?) AS asked CROSS JOIN account CROSS JOIN item
      ON item.account_id = account.id AND ${itemIdentitySql} = asked.value
  ), told AS (
    SELECT matchKey, neverTrades, evidence.name FROM unit CROSS JOIN asset_evidence AS evidence
      ON evidence.account_id = unit.account_id AND evidence.asset_id = unit.asset_id
        AND evidence.source = 'community'
    UNION ALL
    SELECT matchKey, neverTrades, venue_order.hash_name FROM unit
    CROSS JOIN venue_order INDEXED BY order_resource
      ON venue_order.account_id = unit.account_id AND venue_order.local_id = unit.local_id
    UNION ALL
    SELECT matchKey, neverTrades, line.market_hash_name FROM unit CROSS JOIN trade_line AS line
      ON line.account_id = unit.account_id AND line.new_asset_id = unit.asset_id
    UNION ALL
    SELECT matchKey, neverTrades, line.market_hash_name FROM unit CROSS JOIN trade_line AS line
      ON line.account_id = unit.account_id AND line.asset_id = unit.asset_id
  )
  SELECT matchKey, name AS marketName, MIN(neverTrades) AS neverTrades
  FROM told WHERE name <> '' GROUP BY matchKey
`;

/** What venues call items of these kinds, where they have named any that the accounts hold or held. */
export function marketNames(
  record: RecordConnection,
  matchKeys: readonly string[],
): MarketNameTold[] {
  return record.statement<[string], MarketNameTold>(MARKET_NAMES).all(JSON.stringify(matchKeys));
}
