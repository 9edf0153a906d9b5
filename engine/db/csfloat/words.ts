import { type Sql, sql } from '#engine/db/sql.ts';

// CSFloat calls a listing a contract. A sold one still binds its item until the sale is settled,
// so "sold" is not among the words that end it.
const csfloatEndedWordsSql = sql`('delisted', 'cancelled', 'refunded')`;

/**
 * A listing `o`, of which CSFloat has `told`, that neither CSFloat nor a person has closed. One that
 * has left the stall and that CSFloat does not know any more can bind nothing: its sale would.
 */
export const csfloatUnclosedSql = sql`(
  told.state_word NOT IN ${csfloatEndedWordsSql} AND o.confidence <> 'asserted'
  AND NOT (o.state = 'UNEXPLAINED' AND told.state_word = 'listed')
)`;

/**
 * The item of a listing `o` has left since CSFloat last showed the listing. It may have been sold
 * there: only the next look tells whether CSFloat still offers what is gone.
 */
export function csfloatItemJustLeftSql(o: Sql): Sql {
  return sql`(item.location = 'MISSING' AND ${o}.last_seen_obs < item.location_obs) IS TRUE`;
}

/** The words after which a sale changes no more. */
export const csfloatSettledSaleWordsSql = sql`('verified', 'failed', 'cancelled')`;

/** The item of a sale has left, or CSFloat has named the day on which the sale is safe. */
export const csfloatTradeSettledSql = sql`(
  json_extract(data_json, '$.offerState') IS 3
  OR json_extract(data_json, '$.verifySaleAt') IS NOT NULL
)`;

/** What a sale is about lies in no inventory of the seller's: it has left, or Steam holds it for its buyer. */
export const csfloatItemHandedOverSql = sql`(
  json_extract(data_json, '$.offerState') IS 11 OR ${csfloatTradeSettledSql}
)`;

// Sales and orders pile up for years. An index holds the few of each of these kinds, and SQLite takes it
// only for a query that asks in the same words.

/** A sale that may still change. */
export const csfloatOpenSaleSql = sql`state_word NOT IN ${csfloatSettledSaleWordsSql}`;

/** A listing that CSFloat calls sold, and whose sale no read has shown yet. */
export const csfloatUntoldSaleSql = sql`
  venue = 'csfloat' AND side = 'SELL' AND state = 'ENDED_FILLED' AND filled IS NULL
`;

/** A buy order that has left the book, and of which the purchases are still to tell how it ended. */
export const csfloatUntoldOrderSql = sql`
  venue = 'csfloat' AND side = 'BUY' AND state = 'ENDED_CANCELLED_EXTERNALLY'
  AND confidence = 'unknown'
`;
