import type { RecordConnection } from '#engine/db/connection.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { TradePhase, TradeStage } from '#shared/answers/trades.ts';
import { saleSays } from './lines.ts';

// The words that a trade is filtered and counted by: its phase, stage, flow and origin. The pieces of
// SQL read them from an `entry`, and ask the cheap questions first since a list asks every trade.

export const CURRENT_STAGES: readonly TradeStage[] = ['to-be-confirmed', 'reversal-period'];

export function phaseOf(stage: TradeStage): TradePhase {
  return CURRENT_STAGES.includes(stage) ? 'current' : 'past';
}

// The other side of a transfer is always an account of the record: it is found by that account, and
// no hop is looked for behind the many trades with strangers.
export const WITH_PEER = sql`entry.peerAccountId IS NOT NULL`;

export const TRANSFER_STATE = sql`
  COALESCE((
    SELECT send.state FROM work_step AS send
    WHERE send.account_id = entry.accountId AND send.offer_id = entry.offerId
      AND send.kind = 'SEND'
  ), IIF(${WITH_PEER}, (
    SELECT send.state FROM work_step AS send
    JOIN transfer_detail AS detail ON detail.step_id = send.id
    WHERE send.account_id = entry.peerAccountId AND send.offer_id = entry.offerId
      AND detail.destination_account_id = entry.accountId
  ), NULL))
`;

export const STAGE = sql`
  CASE
    WHEN entry.tradeStatus IN ('ROLLED_BACK', 'REVERSED') THEN 'reversed'
    WHEN (entry.tradeStatus = 'COMPLETE' OR entry.offerStatus = 'ACCEPTED')
      AND entry.settlesAt > entry.now THEN 'reversal-period'
    WHEN ${WITH_PEER} AND ${TRANSFER_STATE} IN ${openStepStatesSql} THEN 'to-be-confirmed'
    WHEN entry.tradeStatus = 'COMPLETE' THEN 'finalized'
    WHEN entry.tradeStatus = 'FAILED' THEN 'ended'
    WHEN entry.tradeStatus IS NOT NULL OR entry.offerStatus = 'ACCEPTED' THEN 'to-be-confirmed'
    WHEN entry.listed
      AND entry.offerStatus IN ('ACTIVE', 'PENDING_CONFIRMATION', 'ESCROW', 'UNKNOWN')
      THEN 'to-be-confirmed'
    ELSE 'ended'
  END
`;

// The lines of an entry are those of its trade, and those of its offer that no trade has taken over.
const OF_TRADE = sql`line.account_id = entry.accountId AND line.trade_id = entry.tradeId`;
const OF_OFFER = sql`
  line.account_id = entry.accountId AND line.offer_id = entry.offerId AND +line.trade_id IS NULL
`;

const tradeHas = (condition: Sql, joined = sql``): Sql => sql`
  entry.tradeId IS NOT NULL
  AND EXISTS (SELECT 1 FROM trade_line AS line ${joined} WHERE ${OF_TRADE} AND ${condition})
`;
const offerHas = (condition: Sql, joined = sql``): Sql => sql`
  entry.offerId IS NOT NULL
  AND EXISTS (SELECT 1 FROM trade_line AS line ${joined} WHERE ${OF_OFFER} AND ${condition})
`;

function anyLine(condition: Sql, joined = sql``): Sql {
  return sql`(${tradeHas(condition, joined)} OR ${offerHas(condition, joined)})`;
}

const GIVE = sql`line.side = 'GIVE'`;
const RECEIVE = sql`line.side = 'RECEIVE'`;

export const GIVES = anyLine(GIVE);
export const RECEIVES = anyLine(RECEIVE);

// One look at the trade's lines tells most; the offer's are asked only for a side that is missing.
export const FLOW = sql`
  CASE IIF(entry.tradeId IS NULL, NULL, (
    SELECT 2 * MAX(${GIVE}) + MAX(${RECEIVE}) FROM trade_line AS line WHERE ${OF_TRADE}
  ))
    WHEN 3 THEN 'both'
    WHEN 2 THEN IIF(${offerHas(RECEIVE)}, 'both', 'out')
    WHEN 1 THEN IIF(${offerHas(GIVE)}, 'both', 'in')
    ELSE IIF(
      ${offerHas(GIVE)}, IIF(${offerHas(RECEIVE)}, 'both', 'out'),
      IIF(${offerHas(RECEIVE)}, 'in', 'none')
    )
  END
`;

function transferSendSql(accountId: Sql, condition: Sql): Sql {
  return sql`
    SELECT send.command_id, send.account_id
    FROM work_step AS send JOIN transfer_detail AS detail ON detail.step_id = send.id
    WHERE ${condition} AND ${accountId} IN (detail.account_id, detail.destination_account_id)
  `;
}

/** The hop that sent an offer between own accounts. */
export const sendOfOfferSql = (accountId: Sql, peerAccountId: Sql, offerId: Sql): Sql =>
  transferSendSql(
    accountId,
    sql`send.account_id IN (${accountId}, ${peerAccountId}) AND send.offer_id = ${offerId}`,
  );

/** The same by the command that the offer's message names, until the hop knows the offer. */
export const sendOfMessageSql = (accountId: Sql, commandId: Sql): Sql =>
  transferSendSql(accountId, sql`send.command_id = ${commandId} AND send.offer_id IS NULL`);

const IS_TRANSFER = sql`(
  ${WITH_PEER} AND EXISTS (
    ${sendOfOfferSql(sql`entry.accountId`, sql`entry.peerAccountId`, sql`entry.offerId`)}
  )
  OR entry.message LIKE 'Kestrova transfer %' AND EXISTS (
    ${sendOfMessageSql(sql`entry.accountId`, sql`substr(entry.message, 19)`)}
  )
)`;

// The offers that CSFloat names for its trades, and those that the desk sent for them.
const CSFLOAT_OFFERS = sql`
  SELECT account_id, offer_id FROM csfloat_trade
  UNION ALL
  SELECT send.account_id, send.offer_id FROM work_step AS send INDEXED BY work_step_offer
  CROSS JOIN csfloat_trade AS sale
    ON sale.account_id = send.account_id AND sale.trade_id = send.target_id
  WHERE send.offer_id IS NOT NULL AND send.kind = 'CSFLOAT_SEND'
`;

/**
 * Whether a `line` with the other party carried the item of a `sale` on CSFloat: of one of ours it went
 * to the buyer, of a purchase it came from the seller.
 */
export const carriedSaleSql = (ownSteamId: Sql, counterparty: Sql): Sql => sql`
  ${counterparty} = IIF(
    sale.seller_steam_id = ${ownSteamId},
    IIF(${GIVE}, ${saleSays(sql`buyerSteamId`)}, NULL),
    IIF(${RECEIVE}, sale.seller_steam_id, NULL)
  )
`;

const MOVED_CSFLOAT_ITEM = anyLine(
  carriedSaleSql(sql`entry.ownSteamId64`, sql`entry.counterpartySteamId64`),
  sql`
    CROSS JOIN csfloat_trade AS sale
      ON sale.account_id = line.account_id AND sale.asset_id = line.asset_id
  `,
);

const IS_MARKETPLACE = sql`
  EXISTS (
    SELECT 1 FROM (${CSFLOAT_OFFERS})
    WHERE account_id = entry.accountId AND offer_id = entry.offerId
  ) OR ${MOVED_CSFLOAT_ITEM}
`;

// No index leads from an item to its lines. To read them all in a row is still quicker than to look
// at those of each entry.
const SUSPECTS = sql`
  SELECT account_id AS accountId, JSON_GROUP_ARRAY(id) AS ids
  FROM (
    SELECT line.account_id, COALESCE(offer.offer_id, line.trade_id, line.offer_id) AS id
    FROM trade_line AS line NOT INDEXED
    LEFT JOIN trade_offer AS offer
      ON offer.account_id = line.account_id AND offer.trade_id = line.trade_id
    WHERE line.asset_id IN (SELECT asset_id FROM csfloat_trade)
    UNION ALL
    SELECT * FROM (${CSFLOAT_OFFERS}) WHERE offer_id IS NOT NULL
  )
  GROUP BY account_id
`;

/** By account, the entries that CSFloat may lie behind: a JSON list of offer ids, else trade ids. */
export function csfloatSuspects(record: RecordConnection): Map<string, string> {
  const found = record.statement<[], { accountId: string; ids: string }>(SUSPECTS).all();
  return new Map(found.map(({ accountId, ids }) => [accountId, ids]));
}

/** CSFloat is looked for only behind the entries that meet the condition. */
export function originClassSql(isSuspect: Sql): Sql {
  return sql`
    CASE
      WHEN ${IS_TRANSFER} THEN 'transfers'
      WHEN ${isSuspect} AND (${IS_MARKETPLACE}) THEN 'marketplace'
      WHEN ${WITH_PEER} THEN 'transfers'
      ELSE 'other'
    END
  `;
}
