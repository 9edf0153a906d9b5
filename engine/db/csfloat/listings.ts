import type { RecordConnection } from '#engine/db/connection.ts';
import { liveOrderSql, ordersOfItemSql, unendedSellSql } from '#engine/db/orders/orders.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderConfidence } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import {
  csfloatItemHandedOverSql,
  csfloatItemJustLeftSql,
  csfloatOpenSaleSql,
  csfloatSettledSaleWordsSql,
  csfloatTradeSettledSql,
  csfloatUnclosedSql,
  csfloatUntoldSaleSql,
} from './words.ts';

export interface ContractRow {
  account_id: string;
  order_id: string;
  listing_id: string;
  asset_id: string | null;
  local_id: string | null;
  /** CSFloat's own word. */
  state: string;
  confidence: OrderConfidence;
  price_cents: number;
  item_json: string;
  type: string;
  observation_id: number;
  opened_at: string;
  first_seen_obs: number | null;
  /** The look at the stall that first lacked it. */
  gone_obs: number | null;
}

const CONTRACTS = sql`
  SELECT o.account_id, o.order_id, o.venue_order_id AS listing_id, o.asset_id, o.local_id,
    told.state_word AS state, o.confidence, o.price_cents, told.item_json, told.type,
    told.observation_id, o.opened_at, o.first_seen_obs, o.gone_obs
  FROM venue_order AS o
  JOIN csfloat_order AS told ON told.account_id = o.account_id AND told.order_id = o.order_id
  WHERE o.venue = 'csfloat' AND o.side = 'SELL'
`;

const CONTRACT = sql`${CONTRACTS} AND o.account_id = ? AND o.venue_order_id = ?`;

/** The listing in whatever state it is. */
export function contract(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): ContractRow | undefined {
  return record.statement<[string, string], ContractRow>(CONTRACT).get(accountId, listingId);
}

/** Leaves out what was known or opened before an attempt that looks for its own listing. */
export interface ContractWindow {
  createdAfter: string;
  /** An observation: what a read up to it had shown is older than the attempt. */
  knownBefore: number;
}

const CONTRACTS_OF_ITEM = sql`
  ${CONTRACTS} AND o.rowid IN (${ordersOfItemSql}) ORDER BY o.opened_at, o.order_id
`;

export function contractsFor(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
  window?: ContractWindow,
): ContractRow[] {
  const rows = record
    .statement<[object], ContractRow>(CONTRACTS_OF_ITEM)
    .all({ accountId, localId, assetId });
  if (!window) return rows;
  const createdAfter = Date.parse(window.createdAfter);
  return rows.filter(
    (row) =>
      (row.first_seen_obs === null || row.first_seen_obs > window.knownBefore) &&
      !(Date.parse(row.opened_at) < createdAfter),
  );
}

const SALE_IS_OVER = sql`
  told.state_word = 'sold' AND EXISTS (
    SELECT 1 FROM csfloat_trade AS sale
    WHERE sale.account_id = o.account_id AND sale.listing_id = o.venue_order_id AND (
      sale.state_word IN ${csfloatSettledSaleWordsSql}
      OR (
        sale.state_word = 'pending' AND (
          (o.local_id IS NULL AND ${csfloatItemHandedOverSql})
          OR (o.asset_id IS NOT @assetId AND ${csfloatTradeSettledSql})
        )
      )
    )
  )
`;

const SOLD_UNTOLD = sql`
  SELECT rowid FROM venue_order INDEXED BY order_sale_untold
  WHERE account_id = @accountId AND ${csfloatUntoldSaleSql}
`;

/** The listings whose item the desk has not found. */
export const unidentifiedListingsSql = sql`
  SELECT rowid FROM venue_order INDEXED BY order_resource
  WHERE account_id = @accountId AND local_id IS NULL AND ${unendedSellSql(sql`venue_order`)}
  UNION ALL
  ${SOLD_UNTOLD} AND local_id IS NULL
  UNION ALL
  SELECT sold.rowid FROM csfloat_trade AS sale INDEXED BY csfloat_trade_open
  CROSS JOIN venue_order AS sold INDEXED BY order_venue_id
    ON sold.account_id = sale.account_id AND sold.venue = 'csfloat'
      AND sold.venue_order_id = sale.listing_id
  WHERE sale.account_id = @accountId AND ${csfloatOpenSaleSql} AND sold.local_id IS NULL
`;

const UNSETTLED = sql`
  ${CONTRACTS}
    AND o.rowid IN (
      ${ordersOfItemSql}
      UNION ALL
      SELECT * FROM (${unidentifiedListingsSql}) WHERE @orUnidentified
    )
    AND ${csfloatUnclosedSql} AND NOT (${SALE_IS_OVER})
  ORDER BY o.opened_at, o.order_id
`;

/**
 * The listings that still bind an item. With `orUnidentified` also those whose item we could not
 * tell, since any of them may be this one.
 */
export function unsettledContracts(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
  orUnidentified: boolean,
): ContractRow[] {
  return record
    .statement<[object], ContractRow>(UNSETTLED)
    .all({ accountId, localId, assetId, orUnidentified: orUnidentified ? 1 : 0 });
}

const IN_STALL = sql`
  SELECT 1 FROM venue_order
  WHERE account_id = ? AND venue = 'csfloat' AND venue_order_id = ?
    AND ${liveOrderSql(sql`venue_order`)}
`;

export function inStall(record: RecordConnection, accountId: string, listingId: string): boolean {
  return record.statement(IN_STALL).get(accountId, listingId) !== undefined;
}

const UNEXPLAINED = sql`
  SELECT o.venue_order_id
  FROM venue_order AS o
  JOIN csfloat_order AS told ON told.account_id = o.account_id AND told.order_id = o.order_id
  WHERE o.venue = 'csfloat' AND o.rowid IN (
      SELECT rowid FROM venue_order INDEXED BY order_state_page
      WHERE account_id = @accountId AND ${unendedSellSql(sql`venue_order`)}
      UNION ALL
      ${SOLD_UNTOLD}
    )
    AND ${csfloatUnclosedSql}
    AND NOT (${liveOrderSql(sql`o`)} AND o.last_seen_obs >= @shownBy)
    AND NOT (told.state_word = 'sold' AND EXISTS (
      SELECT 1 FROM csfloat_trade AS sale
      WHERE sale.account_id = o.account_id AND sale.listing_id = o.venue_order_id
    ))
  ORDER BY told.observation_id, o.order_id
`;

/**
 * Listings that the stall does not show and nothing explained: each needs a read of its own, first the
 * one that was told of longest ago. Those of a hidden stall are among them.
 */
export function unexplainedListings(record: RecordConnection, accountId: string): string[] {
  const shownBy = latestCompleteObservation(record, accountId, 'csfloat-stall')?.id ?? 0;
  return record.statement<[object], string>(UNEXPLAINED).pluck().all({ accountId, shownBy });
}

// Before a record has statistics, SQLite would go through all open orders for each item there is.
const LAST_LEFT = sql`
  SELECT MAX(gone.finished_at)
  FROM venue_order AS o INDEXED BY order_state_page
  CROSS JOIN item ON item.account_id = o.account_id AND item.local_id = o.local_id
  CROSS JOIN observation AS gone ON gone.id = item.location_obs
  WHERE o.account_id = ? AND o.state = 'OPEN' AND o.venue = 'csfloat' AND o.side = 'SELL'
    AND ${csfloatItemJustLeftSql(sql`o`)}
`;

/** When the last item left of which CSFloat has not said since whether it still offers it. */
export function lastListedItemLeftAt(record: RecordConnection, accountId: string): string | null {
  return record.statement<[string], string | null>(LAST_LEFT).pluck().get(accountId) ?? null;
}

const DISOWN = sql`
  UPDATE venue_order SET state = 'UNEXPLAINED', confidence = 'unknown'
  WHERE account_id = ? AND venue = 'csfloat' AND side = 'SELL' AND venue_order_id = ?
    AND state = 'OPEN' AND gone_obs IS NOT NULL
`;

/** CSFloat no longer knows a listing that left the stall, so only a person can say how it ended. */
export function disownListing(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): void {
  if (record.statement(DISOWN).run(accountId, listingId).changes > 0)
    touch(record, accountId, 'venue_order');
}
