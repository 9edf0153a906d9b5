import { sql } from '#engine/db/sql.ts';

// CSFloat calls a listing a contract. A sold one still binds its item until the sale is settled,
// so "sold" is not among the words that end it.
export const csfloatEndedWordsSql = sql`('delisted', 'cancelled', 'refunded')`;

/** The words after which a sale changes no more. */
export const csfloatSettledSaleWordsSql = sql`('verified', 'failed', 'cancelled')`;

/** The item of a sale has left, or CSFloat has named the day on which the sale is safe. */
export const csfloatTradeSettledSql = sql`(
  json_extract(data_json, '$.offerState') IS 3
  OR json_extract(data_json, '$.verifySaleAt') IS NOT NULL
)`;
