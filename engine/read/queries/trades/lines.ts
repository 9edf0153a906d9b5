import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { TradeEntry } from '#shared/answers/trades.ts';
import { IDENTITY_ATTRIBUTES, QUALITY_ATTRIBUTES } from '#shared/items/keys.ts';
import type { Query } from '../paging.ts';

/** Which lines belong to an entry: those of its trade, or those of an offer that moved nothing yet. */
export interface TradeLineScope {
  accountId: string;
  source: 'trade' | 'offer';
  id: string;
  peerAccountId: string | null;
}

const HAS_LINES = sql`SELECT 1 FROM trade_line WHERE account_id = ? AND trade_id = ? LIMIT 1`;

export function tradeLineScope(record: RecordConnection, entry: TradeEntry): TradeLineScope | null {
  const { accountId, offerId, tradeId, peerAccountId } = entry;
  const ofTrade = tradeId !== null && {
    accountId,
    source: 'trade' as const,
    id: tradeId,
    peerAccountId,
  };
  if (ofTrade && record.statement(HAS_LINES).get(accountId, ofTrade.id) !== undefined) {
    return ofTrade;
  }
  if (offerId !== null) return { accountId, source: 'offer', id: offerId, peerAccountId };
  return ofTrade || null;
}

/** The condition on `line` that picks the lines of a scope. */
export function tradeEntryScopeSql({ accountId, source, id }: TradeLineScope): Query {
  const owner =
    source === 'trade' ? sql`line.trade_id = ?` : sql`line.offer_id = ? AND line.trade_id IS NULL`;
  return { sql: sql`line.account_id = ? AND ${owner}`, params: [accountId, id] };
}

function keysSql(table: Readonly<Record<number, unknown>>): Sql {
  return Object.keys(table).map(Number).join(', ') as Sql;
}

// The unit is the one we hold or held; failing that, the one that the other own account holds.
const LINES_WITH_EVIDENCE = sql`
  SELECT line.*,
    COALESCE((
      SELECT local_id FROM item
      WHERE account_id = line.account_id AND local_id = line.local_id
    ), (
      SELECT local_id FROM item
      WHERE account_id = line.account_id
        AND asset_id = IIF(line.side = 'GIVE', line.asset_id, line.new_asset_id)
    )) AS own_id,
    (
      SELECT local_id FROM item
      WHERE account_id = ? AND asset_id = IIF(line.side = 'GIVE', line.new_asset_id, line.asset_id)
    ) AS peer_id,
    COALESCE((
      SELECT MAX(trade_id) FROM csfloat_trade
      WHERE account_id = line.account_id AND asset_id = line.asset_id AND offer_id = line.offer_id
    ), (
      SELECT MAX(trade_id) FROM csfloat_trade
      WHERE account_id = line.account_id AND asset_id = line.asset_id
    )) AS sale_id
  FROM trade_line AS line
`;

// What CSFloat said of the item. It names no stickers, charms or kill counters, so the kinds that
// depend on them stay untold.
const KIND_TOLD = sql`(
  sale_def IS NOT NULL AND sale_paint IS NOT NULL AND sale_quality IS NOT NULL
  AND sale_quality NOT IN (${keysSql(QUALITY_ATTRIBUTES)})
  AND sale_def NOT IN (${keysSql(IDENTITY_ATTRIBUTES)})
)`;

const saleItem = (field: Sql) => sql`json_extract(sale.data_json, '$.listing.item.${field}')`;

/** What each line was: a unit of the record, else what CSFloat or Steam called it. */
export function tradeLineIdentities(scope: TradeLineScope): Query {
  const lines = tradeEntryScopeSql(scope);
  return {
    sql: sql`
      SELECT named.*, CASE
        WHEN matchKey <> '' THEN 'key:' || matchKey
        WHEN hashName IS NOT NULL THEN 'name:' || hashName
        ELSE 'line:' || lineKey
      END AS groupKey
      FROM (
        SELECT account_id AS accountId, line_key AS lineKey, side, asset_id AS assetId,
          new_asset_id AS newAssetId, class_id AS classId, instance_id AS instanceId, quantity,
          missing,
          CASE
            WHEN own_id IS NOT NULL THEN 'holding'
            WHEN peer_id IS NOT NULL THEN 'peer-holding'
            WHEN ${KIND_TOLD} THEN 'csfloat-listing'
            WHEN market_hash_name IS NOT NULL THEN 'market-name'
            ELSE 'none'
          END AS identitySource,
          unit_id AS localId, holder AS holderAccountId, location, casket_id AS casketId,
          end_reason AS endReason, trade_protected_until AS tradeProtectedUntil,
          tradable_after AS tradableAfter,
          CASE
            WHEN unit_id IS NOT NULL THEN identity
            WHEN ${KIND_TOLD} THEN sale_def || ':' || sale_paint || ':' || sale_quality || ':'
            ELSE ''
          END AS matchKey,
          CASE WHEN unit_id IS NOT NULL THEN def_index WHEN ${KIND_TOLD} THEN sale_def END
            AS defIndex,
          CASE WHEN unit_id IS NOT NULL THEN paint_index WHEN ${KIND_TOLD} THEN sale_paint END
            AS paintIndex,
          CASE WHEN unit_id IS NOT NULL THEN quality WHEN ${KIND_TOLD} THEN sale_quality END
            AS quality,
          COALESCE(paint_wear, sale_wear) AS paintWear,
          COALESCE(paint_seed, sale_seed) AS paintSeed,
          COALESCE(market_hash_name, sale_name) AS hashName,
          sale_id AS csfloatTradeId, sale_price AS csfloatPriceCents
        FROM (
          SELECT line.*, json_type(line.attributes_json, '$.missing') IS 'true' AS missing,
            unit.local_id AS unit_id, unit.account_id AS holder, unit.location, unit.casket_id,
            unit.end_reason, unit.trade_protected_until, unit.tradable_after, unit.def_index,
            unit.paint_index, unit.quality, unit.paint_wear, unit.paint_seed,
            ${itemIdentitySql} AS identity,
            ${saleItem(sql`defIndex`)} AS sale_def, ${saleItem(sql`paintIndex`)} AS sale_paint,
            ${saleItem(sql`quality`)} AS sale_quality, ${saleItem(sql`floatValue`)} AS sale_wear,
            ${saleItem(sql`paintSeed`)} AS sale_seed,
            ${saleItem(sql`marketHashName`)} AS sale_name,
            json_extract(sale.data_json, '$.listing.priceCents') AS sale_price
          FROM (${LINES_WITH_EVIDENCE} WHERE ${lines.sql}) AS line
          LEFT JOIN item AS unit ON unit.local_id = COALESCE(line.own_id, line.peer_id)
          LEFT JOIN csfloat_trade AS sale
            ON sale.account_id = line.account_id AND sale.trade_id = line.sale_id
        )
      ) AS named
    `,
    params: [scope.peerAccountId, ...lines.params],
  };
}
