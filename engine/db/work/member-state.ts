import { listingWorkErrors } from '#engine/db/orders/price-changes.ts';
import { openStepStatesSql, sqlList } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import {
  AWAIT_VENUE_REASON,
  BUYER_LEAVES_REASON,
  OFFER_LEAVES_REASON,
  SUPERSEDED_REASON,
} from '#shared/answers/work.ts';

// What a member of a command is doing is never stored. These pieces of SQL read it from its hops,
// their actions and what the venues show. They share their aliases: `m` is the member, `c` its
// command, `s` the hop it is at, `own` that hop's action.

const isOpen = (hop: Sql): Sql => sql`${hop}.state IN ${openStepStatesSql}`;

/**
 * Of several hops the one with the lowest such number tells where the work stands: the first that is
 * open, else the last that failed, else the last.
 */
export function currentHopOrderSql(hop: Sql): Sql {
  return sql`
    CASE
      WHEN ${isOpen(hop)} THEN ${hop}.ordinal
      WHEN ${hop}.state = 'FAILED' THEN 1000000000 - ${hop}.ordinal
      ELSE 2000000000 - ${hop}.ordinal
    END
  `;
}

/**
 * The hops about a member `m` of a command `c`. Those that send a transfer's offer are about no single
 * item, so they speak for all; the one that cancels it is no step of the way.
 */
export const hopsOfMemberSql = sql`
  SELECT id, state, ordinal FROM work_step INDEXED BY work_step_account_local
  WHERE account_id = m.account_id AND local_id = m.local_id AND command_id = m.command_id
  UNION ALL
  SELECT id, state, ordinal FROM work_step INDEXED BY work_step_command
  WHERE c.kind = 'ACCOUNT_TRANSFER' AND command_id = m.command_id
    AND account_id = m.account_id AND local_id IS NULL AND kind <> 'CANCEL'
`;

const CURRENT_HOP_OF_MEMBER = sql`
  SELECT hop.id
  FROM (${hopsOfMemberSql}) AS hop
  ORDER BY ${currentHopOrderSql(sql`hop`)}
  LIMIT 1
`;

/** Joins `s` and `own` to a query over members `m` and their commands `c`. */
export const currentHopJoinsSql = sql`
  LEFT JOIN work_step AS s ON s.id = (${CURRENT_HOP_OF_MEMBER})
  LEFT JOIN action AS own ON own.id = s.action_id
`;

/** The id of the action that carries `s`: its own, else that of the nearest earlier hop with one. */
export const carryingActionIdSql = sql`
  COALESCE(s.action_id, (
    SELECT earlier.action_id
    FROM (
      SELECT action_id, ordinal FROM work_step INDEXED BY work_step_account_local
      WHERE account_id = s.account_id AND local_id = s.local_id AND command_id = s.command_id
      UNION ALL
      SELECT action_id, ordinal FROM work_step
      WHERE s.local_id IS NULL AND command_id = s.command_id
        AND account_id = s.account_id AND local_id IS NULL
    ) AS earlier
    WHERE earlier.ordinal < s.ordinal AND earlier.action_id IS NOT NULL
    ORDER BY earlier.ordinal DESC
    LIMIT 1
  ))
`;

// A hop says QUEUED or RETRYING until the answer to its change has come.
const EFFECTIVE = sql`
  CASE
    WHEN s.state IN ('QUEUED', 'RETRYING') AND own.state = 'RUNNING' THEN 'SENT'
    WHEN s.state IN ('QUEUED', 'RETRYING') AND own.state = 'AWAITING_OBSERVATION' THEN own.state
    ELSE s.state
  END
`;

const HAS_LATER_HOP = sql`
  (c.kind = 'ACCOUNT_TRANSFER' OR EXISTS (
    SELECT 1 FROM work_step AS later INDEXED BY work_step_account_local
    WHERE later.command_id = s.command_id AND later.account_id = s.account_id
      AND later.local_id = s.local_id AND later.ordinal > s.ordinal
  ))
`;

/** A delivery with a reason wants its seller to act, but for one whose buyer steps back. */
const DELIVERY_HELD = sql`
  IIF(s.reason = ${sqlList([BUYER_LEAVES_REASON])}, 'AWAITING_CANCEL', 'BLOCKED')
`;

/** Whether the desk is taking back the offer by which `s` was to deliver a sale. */
const IS_DELIVERY_TAKEN_BACK = sql`s.reason LIKE '%; ' || ${sqlList([OFFER_LEAVES_REASON])}`;

/** What the hop's offer waits for. Steam numbers the states of an offer. */
const offerSays = (active: Sql, accepted: Sql, inEscrow: Sql): Sql => sql`(
  SELECT CASE
    WHEN offer.status = 'PENDING_CONFIRMATION' THEN 'AWAITING_CONFIRMATION'
    WHEN offer.state_code = 2 THEN ${active}
    WHEN offer.state_code = 3 THEN ${accepted}
    WHEN offer.state_code = 11 THEN ${inEscrow}
    WHEN s.kind = 'CSFLOAT_SEND' AND s.reason IS NOT NULL THEN ${DELIVERY_HELD}
  END
  FROM trade_offer AS offer
  WHERE offer.account_id = s.account_id AND offer.offer_id = s.offer_id
)`;

/** What was done to take a `listing` off the market, but for what its seller has taken back or replaced. */
const DELISTS = sql`
  SELECT 1 FROM work_step AS delist INDEXED BY work_step_account_local
  WHERE delist.account_id = listing.account_id
    AND delist.local_id = COALESCE(listing.local_id, listing.venue_order_id)
    AND delist.kind = 'DELIST' AND delist.state <> 'STOPPED'
    AND delist.reason IS NOT ${sqlList([SUPERSEDED_REASON])}
    AND delist.params_json ->> '$.listingId' = listing.venue_order_id
`;

/** Whether its seller wants a `listing` off the market again. Steam may not have heard so. */
export const isTakenOffSql = sql`EXISTS (${DELISTS})`;

/** What the listing of an item waits for that is to be confirmed on the phone, or has just left it. */
const LISTING_ON_PHONE = sql`(
  SELECT CASE
    WHEN EXISTS (${DELISTS} AND delist.state <> 'FAILED') THEN 'WITHDRAWING'
    WHEN listing.gone_obs IS NOT NULL THEN 'AWAITING_ENDING'
    WHEN ${isTakenOffSql} THEN 'BLOCKED'
    ELSE 'AWAITING_CONFIRMATION'
  END
  FROM venue_order AS listing
  WHERE listing.account_id = s.account_id AND listing.local_id = s.local_id
    AND listing.venue = 'steam' AND listing.side = 'SELL' AND listing.state = 'PENDING_EXTERNAL'
    AND (listing.gone_obs IS NULL OR listing.action_id = s.action_id)
  ORDER BY listing.gone_obs IS NOT NULL LIMIT 1
)`;

const NOT_TAKEN_BACK =
  'Steam did not take this listing back; decline it in the Steam app, or ignore the e-mail';

/** Why only its seller can still keep a listing from the market. */
const LISTING_WAITS_BY = sql`
  IIF(
    s.kind = 'LIST' AND s.state = 'AWAITING_OBSERVATION' AND ${LISTING_ON_PHONE} = 'BLOCKED',
    ${sqlList([NOT_TAKEN_BACK])}, NULL
  )
`;

/** Whether the trader has taken the transfer back whose offer `s` sends. */
const IS_BEING_CANCELLED = sql`
  EXISTS (
    SELECT 1 FROM work_step AS cancel
    WHERE cancel.command_id = s.command_id AND cancel.account_id = s.account_id
      AND cancel.kind = 'CANCEL' AND ${isOpen(sql`cancel`)}
  )
`;

const TO_APPROVE = 'Approve the checkout in the Store, or cancel the purchase';

/** The steps that follow after `s` has begun a purchase. */
const LATER_IN_PURCHASE = sql`
  FROM work_step AS later
  WHERE s.kind = 'STORE_INIT' AND later.id IN (
    s.command_id || ':STORE_APPROVE',
    s.command_id || ':STORE_FINALIZE',
    s.command_id || ':STORE_CANCEL'
  )
`;

const IS_UNAPPROVED = sql`(later.kind = 'STORE_APPROVE' AND later.state = 'AWAITING_OBSERVATION')`;

/** What a purchase that `s` began waits for, as far as a later step tells. */
const PURCHASE_WAITS_BY = sql`(
  SELECT COALESCE(later.reason, ${sqlList([TO_APPROVE])}) ${LATER_IN_PURCHASE}
    AND later.state <> 'STOPPED' AND (later.reason IS NOT NULL OR ${IS_UNAPPROVED})
  ORDER BY later.ordinal DESC LIMIT 1
)`;

const PURCHASE_STATE = sql`
  CASE
    WHEN EXISTS (
      SELECT 1 ${LATER_IN_PURCHASE} AND later.kind = 'STORE_CANCEL' AND ${isOpen(sql`later`)}
    ) THEN 'WITHDRAWING'
    WHEN EXISTS (
      SELECT 1 ${LATER_IN_PURCHASE} AND (
        later.state = 'FAILED' OR ${IS_UNAPPROVED}
        OR (later.state = 'QUEUED' AND later.reason IS NOT NULL)
      )
    ) THEN 'BLOCKED'
  END
`;

/** What a change waits for that was sent and is not proven yet; null when only for a look. */
const WAITS_FOR = sql`
  CASE s.kind
    WHEN 'RETRIEVE' THEN IIF(${HAS_LATER_HOP}, 'RETRIEVING', NULL)
    WHEN 'CSFLOAT_AWAIT_VENUE' THEN 'AWAITING_VENUE'
    WHEN 'SEND' THEN IIF(
      ${IS_BEING_CANCELLED}, 'WITHDRAWING',
      ${offerSays(sql`'ACTIVE'`, sql`'AWAITING_DELIVERY'`, sql`'ESCROW'`)}
    )
    WHEN 'CSFLOAT_SEND' THEN IIF(
      ${IS_DELIVERY_TAKEN_BACK}, 'WITHDRAWING',
      ${offerSays(sql`'AWAITING_BUYER'`, sql`'AWAITING_VERIFICATION'`, sql`'BLOCKED'`)}
    )
    WHEN 'LIST' THEN ${LISTING_ON_PHONE}
    WHEN 'STORE_INIT' THEN ${PURCHASE_STATE}
    WHEN 'EDIT_PRICE' THEN CASE own.resolution
      WHEN 'AWAITING_CONFIRMATION' THEN 'AWAITING_CONFIRMATION'
      WHEN 'DISCARD_SENT' THEN 'WITHDRAWING'
    END
  END
`;

/**
 * The word a window shows for a hop `s` of a command `c`, with its action `own`. What waits goes on by
 * itself, whatever it waits for. Only a delivery that something holds wants its seller to act, and a
 * purchase that has come to a stop its buyer.
 */
const hopStateSql = sql`
  CASE ${EFFECTIVE}
    WHEN 'DONE' THEN 'COMPLETE'
    WHEN 'RETRYING' THEN IIF(
      s.kind = 'CSFLOAT_CREATE'
        AND s.reason = ${sqlList([AWAIT_VENUE_REASON])},
      'AWAITING_VENUE', 'RETRYING'
    )
    WHEN 'QUEUED' THEN CASE
      WHEN s.reason IS NOT NULL THEN IIF(c.kind = 'CSFLOAT_DELIVER', ${DELIVERY_HELD}, 'QUEUED')
      WHEN s.kind = 'CSFLOAT_AWAIT_VENUE' THEN 'AWAITING_VENUE'
      ELSE 'QUEUED'
    END
    WHEN 'SENT' THEN CASE
      WHEN own.resolution = 'AWAITING_CONFIRMATION' THEN own.resolution
      WHEN s.kind = 'RETRIEVE' AND ${HAS_LATER_HOP} THEN 'RETRIEVING'
      WHEN s.kind = 'CSFLOAT_AWAIT_VENUE' THEN 'AWAITING_VENUE'
      ELSE 'RUNNING'
    END
    WHEN 'AWAITING_OBSERVATION' THEN COALESCE(${WAITS_FOR}, 'AWAITING_OBSERVATION')
    ELSE s.state
  END
`;

/**
 * Whether a lower price was taken back in vain: Steam never said that it heard so, or it was confirmed
 * all the same, and the item may have sold at it.
 */
export const isWithdrawalLostSql = sql`
  IFNULL(s.reason IN (${sqlList([
    listingWorkErrors.withdrawalUnheard,
    listingWorkErrors.withdrawnTooLate,
    listingWorkErrors.soldAtWithdrawnPrice,
  ])}), FALSE)
`;

/** What failed because its trader wanted something else instead is no failure to him. */
export const isReplacedSql = sql`s.reason IS ${sqlList([SUPERSEDED_REASON])}`;

/** Nor is an item that he has taken out of a command so. */
export const isMemberReplacedSql = sql`
  (m.state = 'REJECTED' AND m.input_json ->> '$.refusal' IS ${sqlList([SUPERSEDED_REASON])})
`;

/**
 * Whether Steam tells of a sale at the price that the hop `s` asked for the item of a member `m`, and not at
 * the one before. What it brings differs by cents where the buyer pays in another currency.
 */
export const soldAtNewPriceSql = sql`
  (s.kind = 'EDIT_PRICE' AND EXISTS (
    SELECT 1 FROM market_history AS told
    JOIN economic_event AS sale
      ON sale.account_id = told.account_id AND sale.source_key = 'market-history:' || told.event_id
    WHERE told.account_id = m.account_id AND told.listing_id = s.target_id
      AND sale.kind = 'MARKET_SALE' AND ABS(sale.amount_cents - m.price_receive_cents)
        < ABS(sale.amount_cents - (s.params_json ->> '$.fromPriceCents'))
  ))
`;

/** Whether the item of a member `m` sold so before a look showed the new price. */
export const isSoldAtNewPriceSql = sql`(m.state = 'SOLD' AND ${soldAtNewPriceSql})`;

/** The word a window shows for a member `m`. */
export const commandMemberStateSql = sql`
  CASE
    WHEN ${isWithdrawalLostSql} THEN 'FAILED'
    WHEN ${isMemberReplacedSql} THEN 'STOPPED'
    WHEN ${isSoldAtNewPriceSql} THEN 'COMPLETE'
    WHEN m.state IN ('REJECTED', 'STOPPED', 'SOLD') THEN m.state
    WHEN s.id IS NULL THEN 'QUEUED'
    WHEN ${isReplacedSql} THEN 'STOPPED'
    ELSE ${hopStateSql}
  END
`;

/** Why the member `m` was refused, or its hop `s` waits or failed, as far as anyone said. */
export const workReasonSql = sql`
  CASE
    WHEN m.state = 'REJECTED'
    THEN COALESCE(m.input_json ->> '$.refusal', IIF(c.state = 'REJECTED', c.reject_reason, NULL))
    WHEN s.state = 'FAILED' OR ${isWithdrawalLostSql} THEN COALESCE(s.reason, own.error)
    WHEN ${isOpen(sql`s`)} THEN COALESCE(s.reason, ${PURCHASE_WAITS_BY}, ${LISTING_WAITS_BY})
  END
`;
