// The barest SQL that says of held units what the desk's lists do.

export const KIND = `(def_index || ':' || COALESCE(paint_index, '') || ':' || quality || ':' || kit)`;
/**
 * An individual row counts as one whatever its quantity says; any other kind counts its quantity.
 */
export const UNITS = `IIF(unit_kind = 'individual', 1, quantity)`;
/**
 * An order counts while it has been seen and is not yet gone. A NULL id equals nothing, so an item
 * lacking it matches no order. INDEXED BY makes SQLite refuse the statement rather than scan
 * without that index.
 */
const listedBy = (venue: string, column: string, index: string) => `EXISTS (
  SELECT 1 FROM venue_order AS o INDEXED BY ${index}
  WHERE o.account_id = item.account_id AND o.${column} = item.${column} AND o.venue = '${venue}'
    AND o.side = 'SELL' AND o.first_seen_obs IS NOT NULL AND o.gone_obs IS NULL)`;
/**
 * Two lookups instead of one OR inside, so that each id is searched through its own index.
 */
const listed = (venue: string) =>
  `(${listedBy(venue, 'local_id', 'order_resource')} OR ${listedBy(venue, 'asset_id', 'order_asset')})`;
const CANNOT_TRADE = `(quality = 14 OR COALESCE(json_extract(attributes_json, '$."2"'), 0) <> 0)`;
const MARKETABLE = `(SELECT marketable FROM asset_evidence AS e
  WHERE e.account_id = item.account_id AND e.asset_id = item.asset_id AND source = 'community')`;
export const ROW = `account_id, local_id, unit_kind, location, casket_id, ${UNITS}, def_index, quality,
  paint_index, paint_wear, paint_seed, tradable_after, trade_protected_until, ${KIND}, asset_id,
  ${listed('steam')}, ${listed('csfloat')}, ${MARKETABLE}, ${CANNOT_TRADE}`;

/**
 * MIN over the trade flag is 1 only if no row of the group has 0.
 */
export const SUMS = `account_id, SUM(${UNITS}), COUNT(*), SUM(IIF(location = 'MAIN', ${UNITS}, 0)),
  SUM(IIF(${listed('steam')}, ${UNITS}, 0)), MIN(paint_wear), MAX(paint_wear), MIN(${CANNOT_TRADE}),
  MAX(${MARKETABLE})`;

/**
 * Each bound belongs to the band above it: 0.07 gives 1, and 0.45 gives 4. A NULL wear passes no
 * test and stays NULL.
 */
const BAND = `CASE WHEN paint_wear < 0.07 THEN 0 WHEN paint_wear < 0.15 THEN 1
  WHEN paint_wear < 0.38 THEN 2 WHEN paint_wear < 0.45 THEN 3 WHEN paint_wear THEN 4 END`;
export const POSITIONS = `
  SELECT ${KIND}, ${BAND}, JSON_GROUP_ARRAY(paint_wear), ${SUMS} FROM item
  WHERE location <> 'MISSING' GROUP BY account_id, ${KIND}, ${BAND}
`;
