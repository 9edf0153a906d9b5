import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { type TradeSide, tradedNameSql } from '#engine/db/trades/lines.ts';
import type { TradeEntry } from '#shared/answers/trades.ts';
import { IDENTITY_ATTRIBUTES, QUALITY_ATTRIBUTES } from '#shared/items/keys.ts';
import { type Query, rowsOf } from '../query.ts';

/** Which lines belong to an entry: those of its trade, or those of an offer that moved nothing yet. */
export interface TradeLineScope {
  accountId: string;
  source: 'trade' | 'offer';
  id: string;
  peerAccountId: string | null;
  /** What they come to, RECEIVE first. */
  sides: Side[];
}

type LineSource = TradeLineScope['source'];

/**
 * One text for each source of lines, made once: a list asks for hundreds of entries, and to put long
 * texts together anew takes longer than to answer them.
 */
export function forEachSource(
  build: (source: LineSource) => Sql,
): Readonly<Record<LineSource, Sql>> {
  return { trade: build('trade'), offer: build('offer') };
}

/**
 * The condition on `line` that picks the lines of a scope, for its account and its id. The plus keeps
 * SQLite to the few lines of the offer, away from all that never became a trade.
 */
export const tradeEntryScopeSql: Readonly<Record<LineSource, Sql>> = {
  trade: sql`line.account_id = ? AND line.trade_id = ?`,
  offer: sql`line.account_id = ? AND line.offer_id = ? AND +line.trade_id IS NULL`,
};

/** What moved on one side of a trade. */
export interface Side {
  side: TradeSide;
  quantity: number;
  lines: number;
  /** The row number of the line with the first key. */
  firstLine: number;
}

// SQLite takes the row number from the line that has the lowest key.
const SIDES = forEachSource(
  (source) => sql`
    SELECT side, SUM(quantity) AS quantity, COUNT(*) AS lines, rowid AS firstLine, MIN(line_key)
    FROM trade_line AS line WHERE ${tradeEntryScopeSql[source]} GROUP BY side ORDER BY side DESC
  `,
);

export function tradeLineScope(record: RecordConnection, entry: TradeEntry): TradeLineScope | null {
  const { accountId, offerId, tradeId, peerAccountId } = entry;
  const scope = (source: LineSource, id: string) => {
    const sides = rowsOf<Side>(record, { sql: SIDES[source], params: [accountId, id] });
    return { accountId, source, id, peerAccountId, sides };
  };
  const ofTrade = tradeId === null ? null : scope('trade', tradeId);
  return offerId === null || ofTrade?.sides.length ? ofTrade : scope('offer', offerId);
}

function keysSql(table: Readonly<Record<number, unknown>>): Sql {
  return Object.keys(table).map(Number).join(', ') as Sql;
}

/** A field of what CSFloat said of a `sale`. SQLite would fail the whole list over one broken text. */
export function saleSays(path: Sql): Sql {
  return sql`CASE WHEN json_valid(sale.data_json) THEN sale.data_json ->> '$.${path}' END`;
}

const saleItem = (field: Sql) => saleSays(sql`listing.item.${field}`);

// Steam no longer tells the new id, nor whether there is one.
const ID_AFTER = sql`COALESCE(line.new_asset_id, line.asset_id)`;

// The unit is the one we hold or held, which for a purchase on CSFloat is known by its looks; failing that,
// the one that the other own account holds.
// These are joins and not subqueries, because SQLite looks a subquery up again at each mention.
const withEvidence = (lines: Sql, peerAccountId: Sql): Sql => sql`
  SELECT line.rowid AS number, line.account_id AS accountId, line.line_key AS lineKey, line.side,
    line.asset_id AS assetId, line.new_asset_id AS newAssetId, line.class_id AS classId,
    line.instance_id AS instanceId, line.quantity,
    json_type(line.attributes_json, '$.missing') IS 'true' AS missing,
    COALESCE(named.local_id, owned.local_id, sale.local_id) AS own_id, unit.local_id AS unit_id,
    unit.account_id AS holderAccountId, unit.location, unit.casket_id AS casketId,
    unit.end_reason AS endReason, unit.trade_protected_until AS tradeProtectedUntil,
    unit.tradable_after AS tradableAfter, unit.def_index, unit.paint_index, unit.quality,
    unit.kit, unit.paint_wear, unit.paint_seed, ${tradedNameSql} AS traded_name,
    sale.trade_id AS csfloatTradeId,
    ${saleSays(sql`listing.priceCents`)} AS csfloatPriceCents,
    ${saleItem(sql`defIndex`)} AS sale_def, ${saleItem(sql`paintIndex`)} AS sale_paint,
    ${saleItem(sql`quality`)} AS sale_quality, ${saleItem(sql`floatValue`)} AS sale_wear,
    ${saleItem(sql`paintSeed`)} AS sale_seed, ${saleItem(sql`marketHashName`)} AS sale_name
  FROM ${lines}
  LEFT JOIN item AS named
    ON named.local_id = line.local_id AND named.account_id = line.account_id
  LEFT JOIN item AS owned
    ON named.local_id IS NULL AND owned.account_id = line.account_id
      AND owned.asset_id = IIF(line.side = 'GIVE', line.asset_id, ${ID_AFTER})
  LEFT JOIN item AS theirs
    ON theirs.account_id = ${peerAccountId}
      AND theirs.asset_id = IIF(line.side = 'GIVE', ${ID_AFTER}, line.asset_id)
  LEFT JOIN csfloat_trade AS sale
    ON sale.account_id = line.account_id AND sale.trade_id = COALESCE((
      SELECT MAX(trade_id) FROM csfloat_trade INDEXED BY csfloat_trade_asset
      WHERE account_id = line.account_id AND asset_id = line.asset_id
        AND offer_id = line.offer_id
    ), (
      SELECT MAX(trade_id) FROM csfloat_trade INDEXED BY csfloat_trade_asset
      WHERE account_id = line.account_id AND asset_id = line.asset_id
    ))
  LEFT JOIN item AS unit ON unit.local_id
    = COALESCE(named.local_id, owned.local_id, sale.local_id, theirs.local_id)
`;

// CSFloat names no stickers, charms or kill counters, so the kinds that depend on them stay untold.
const KIND_TOLD = sql`(
  sale_paint IS NOT NULL AND sale_quality NOT IN (${keysSql(QUALITY_ATTRIBUTES)})
  AND sale_def NOT IN (${keysSql(IDENTITY_ATTRIBUTES)})
)`;

const MATCH_KEY = sql`
  CASE
    WHEN unit_id IS NOT NULL THEN ${itemIdentitySql}
    WHEN ${KIND_TOLD} THEN sale_def || ':' || sale_paint || ':' || sale_quality || ':'
    ELSE ''
  END
`;

const HASH_NAME = sql`COALESCE(traded_name, sale_name)`;

// What each line was: a unit of the record, else what CSFloat or Steam called it.
const TRADED_ITEM = sql`
  CASE
    WHEN own_id IS NOT NULL THEN 'holding'
    WHEN unit_id IS NOT NULL THEN 'peer-holding'
    WHEN ${KIND_TOLD} THEN 'csfloat-listing'
    WHEN ${HASH_NAME} IS NOT NULL THEN 'market-name'
    ELSE 'none'
  END AS identitySource,
  ${MATCH_KEY} AS matchKey,
  CASE WHEN unit_id IS NOT NULL THEN def_index WHEN ${KIND_TOLD} THEN sale_def END AS defIndex,
  CASE WHEN unit_id IS NOT NULL THEN paint_index WHEN ${KIND_TOLD} THEN sale_paint END
    AS paintIndex,
  CASE WHEN unit_id IS NOT NULL THEN quality WHEN ${KIND_TOLD} THEN sale_quality END AS quality,
  COALESCE(paint_wear, sale_wear) AS paintWear, ${HASH_NAME} AS hashName,
  COALESCE('key:' || NULLIF(${MATCH_KEY}, ''), 'name:' || ${HASH_NAME}, 'line:' || lineKey)
    AS groupKey
`;

/** The lines of a scope with all that is known of them. It binds what `linesOf` answers. */
export const tradeLineIdentitiesSql = forEachSource(
  (source) => sql`
    SELECT accountId, lineKey, side, assetId, newAssetId, classId, instanceId, quantity, missing,
      unit_id AS localId, holderAccountId, location, casketId, endReason, tradeProtectedUntil,
      tradableAfter, ${TRADED_ITEM}, COALESCE(paint_seed, sale_seed) AS paintSeed, csfloatTradeId,
      csfloatPriceCents
    FROM (${withEvidence(sql`trade_line AS line`, sql`?`)} WHERE ${tradeEntryScopeSql[source]})
  `,
);

export function linesOf({ accountId, id, peerAccountId }: TradeLineScope): unknown[] {
  return [peerAccountId, accountId, id];
}

const NUMBERED_LINES = sql`
  SELECT number, side, lineKey, ${TRADED_ITEM}
  FROM (${withEvidence(
    sql`json_each(?) AS asked CROSS JOIN trade_line AS line ON line.rowid = asked.value ->> 0`,
    sql`asked.value ->> 1`,
  )})
`;

/** What was traded in the lines with those row numbers, each with the peer account of its entry. */
export function tradedItemsQuery(lines: readonly (readonly [number, string | null])[]): Query {
  return { sql: NUMBERED_LINES, params: [JSON.stringify(lines)] };
}
