import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

// What a member of a command is doing is never stored. These pieces of SQL read it from its hops,
// their actions and what the venues show. They share their aliases: `m` is the member, `c` its
// command, `s` the hop it is at, `own` that hop's action.

const isOpen = (hop: Sql): Sql => sql`${hop}.state IN ${openStepStatesSql}`;

/**
 * Which of several hops tells where the work stands: the first that is open, else the last that
 * failed, else the last.
 */
export function currentHopOrderSql(hop: Sql): Sql {
  return sql`
    CASE WHEN ${isOpen(hop)} THEN 0 WHEN ${hop}.state = 'FAILED' THEN 1 ELSE 2 END,
    CASE WHEN ${isOpen(hop)} THEN ${hop}.ordinal ELSE -${hop}.ordinal END
  `;
}

// The hops that send a transfer's offer are about no single item, so they speak for all.
const CURRENT_HOP_OF_MEMBER = sql`
  SELECT hop.id
  FROM (
    SELECT id, state, ordinal FROM work_step INDEXED BY work_step_account_local
    WHERE account_id = m.account_id AND local_id = m.local_id AND command_id = m.command_id
    UNION ALL
    SELECT id, state, ordinal FROM work_step
    WHERE c.kind = 'ACCOUNT_TRANSFER' AND command_id = m.command_id
      AND account_id = m.account_id AND local_id IS NULL
  ) AS hop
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

// A hop that is sent again still says RETRYING until the answer comes.
const EFFECTIVE = sql`
  CASE
    WHEN s.state = 'RETRYING' AND own.state = 'RUNNING' THEN 'SENT'
    WHEN s.state = 'RETRYING' AND own.state = 'AWAITING_OBSERVATION' THEN 'AWAITING_OBSERVATION'
    ELSE s.state
  END
`;
const SENT = sql`(${EFFECTIVE}) = 'SENT'`;
const AWAITING = sql`(${EFFECTIVE}) = 'AWAITING_OBSERVATION'`;
const RETRYING = sql`(${EFFECTIVE}) = 'RETRYING'`;

const HAS_LATER_HOP = sql`
  EXISTS (
    SELECT 1 FROM work_step AS later INDEXED BY work_step_account_local
    WHERE later.command_id = s.command_id AND later.account_id = s.account_id
      AND later.local_id = s.local_id AND later.ordinal > s.ordinal
  )
`;

const offerIs = (condition: Sql): Sql => sql`
  EXISTS (
    SELECT 1 FROM trade_offer AS offer
    WHERE offer.account_id = s.account_id AND offer.offer_id = s.offer_id AND ${condition}
  )
`;
// Steam numbers the states of an offer.
const OFFER_ACTIVE = offerIs(sql`offer.state_code = 2`);
const OFFER_ACCEPTED = offerIs(sql`offer.state_code = 3`);
const OFFER_IN_ESCROW = offerIs(sql`offer.state_code = 11`);

const LISTING_WAITS_FOR_PHONE = sql`
  EXISTS (
    SELECT 1 FROM venue_order AS listing
    WHERE listing.account_id = s.account_id AND listing.local_id = s.local_id
      AND listing.venue = 'steam' AND listing.side = 'SELL'
      AND listing.state = 'PENDING_EXTERNAL' AND listing.gone_obs IS NULL
  )
`;

/** The word a window shows for a hop `s` with its action `own`. The first line that fits counts. */
export const hopStateSql = sql`
  CASE
    WHEN s.state = 'DONE' THEN 'COMPLETE'
    WHEN s.state IN ('FAILED', 'STOPPED') THEN s.state
    WHEN s.kind = 'CSFLOAT_CREATE' AND ${RETRYING}
      AND s.reason = 'Waiting for CSFloat to show the item in its inventory' THEN 'AWAITING_VENUE'
    WHEN ${RETRYING} THEN 'RETRYING'
    WHEN s.state = 'QUEUED' AND s.reason IS NOT NULL THEN 'BLOCKED'
    WHEN s.kind = 'RETRIEVE' AND (${SENT} OR ${AWAITING}) AND ${HAS_LATER_HOP} THEN 'RETRIEVING'
    WHEN s.kind = 'CSFLOAT_AWAIT_VENUE' THEN 'AWAITING_VENUE'
    WHEN ${AWAITING} AND s.kind IN ('SEND', 'CSFLOAT_SEND')
      AND ${offerIs(sql`offer.status = 'PENDING_CONFIRMATION'`)} THEN 'AWAITING_CONFIRMATION'
    WHEN ${AWAITING} AND s.kind = 'CSFLOAT_SEND'
      AND ${OFFER_ACCEPTED} THEN 'AWAITING_VERIFICATION'
    WHEN ${AWAITING} AND s.kind = 'CSFLOAT_SEND'
      AND (${OFFER_ACTIVE} OR ${OFFER_IN_ESCROW}) THEN 'AWAITING_BUYER'
    WHEN ${AWAITING} AND s.kind = 'SEND' AND ${OFFER_ACCEPTED} THEN 'AWAITING_DELIVERY'
    WHEN ${AWAITING} AND s.kind = 'SEND' AND ${OFFER_IN_ESCROW} THEN 'ESCROW'
    WHEN ${AWAITING} AND s.kind = 'SEND' AND ${OFFER_ACTIVE} THEN 'ACTIVE'
    WHEN ${AWAITING} AND s.kind = 'LIST' AND ${LISTING_WAITS_FOR_PHONE} THEN 'AWAITING_CONFIRMATION'
    WHEN ${AWAITING} AND s.kind = 'EDIT_PRICE'
      AND own.resolution = 'AWAITING_CONFIRMATION' THEN 'AWAITING_CONFIRMATION'
    WHEN ${SENT} THEN 'RUNNING'
    WHEN ${AWAITING} THEN 'AWAITING_OBSERVATION'
    ELSE 'QUEUED'
  END
`;

/** The word a window shows for a member `m`. */
export const commandMemberStateSql = sql`
  CASE
    WHEN m.state IN ('REJECTED', 'STOPPED', 'SOLD') THEN m.state
    WHEN s.id IS NULL THEN 'QUEUED'
    ELSE ${hopStateSql}
  END
`;

/** Why the hop `s` waits or failed, as far as anyone said. */
export const hopReasonSql = sql`
  CASE
    WHEN s.state = 'FAILED' THEN COALESCE(s.reason, own.error)
    WHEN ${isOpen(sql`s`)} THEN s.reason
  END
`;
