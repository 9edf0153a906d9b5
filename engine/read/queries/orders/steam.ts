import type { RecordConnection } from '#engine/db/connection.ts';
import { unendedSql } from '#engine/db/orders/orders.ts';
import { sql } from '#engine/db/sql.ts';
import type { BookRow } from '#shared/answers/orders.ts';
import { firstSeenAtSql, lastSeenSql } from '../seen.ts';

/** An order by its account and its id in the record. */
export type OrderKey = readonly [accountId: string, orderId: string];

const IS_OPEN = unendedSql(sql`placed`);

// A cancel that Steam is proven not to have taken is READY to be sent again.
const CANCEL_SENT = sql`
  SELECT MIN(action.created_at)
  FROM work_step AS cancel INDEXED BY work_step_target
  JOIN action ON action.id = cancel.action_id
  WHERE cancel.account_id = placed.account_id AND cancel.kind = 'BUY_ORDER_CANCEL'
    AND cancel.target_id = placed.venue_order_id AND (
      action.state IN ('RUNNING', 'AWAITING_OBSERVATION')
      OR (action.state = 'READY' AND action.resolution = 'OBSERVED_NOT_APPLIED')
    )
`;

const CANCEL_FAILURE = sql`
  SELECT IIF(action.state = 'FAILED', COALESCE(action.error, 'refused'), NULL)
  FROM work_step AS cancel INDEXED BY work_step_target
  JOIN action ON action.id = cancel.action_id
  WHERE cancel.account_id = placed.account_id AND cancel.kind = 'BUY_ORDER_CANCEL'
    AND cancel.target_id = placed.venue_order_id AND action.state <> 'READY'
  ORDER BY action.updated_at DESC, action.id DESC LIMIT 1
`;

const STEAM_ORDERS = sql`
  SELECT
    placed.account_id AS accountId,
    placed.venue_order_id AS buyOrderId,
    placed.hash_name AS hashName,
    placed.price_cents AS priceCents,
    placed.quantity AS quantity,
    placed.filled AS purchased,
    placed.filled AS filled,
    IIF(${IS_OPEN}, placed.quantity - placed.filled, 0) AS quantityRemaining,
    IIF(${IS_OPEN}, placed.price_cents * (placed.quantity - placed.filled), 0) AS openCents,
    (SELECT command_id FROM work_step WHERE action_id = placed.action_id) AS commandId,
    placed.state AS state,
    placed.ended_at AS endedAt,
    (
      SELECT currency FROM wallet_snapshot
      WHERE wallet_snapshot.account_id = placed.account_id ORDER BY id DESC LIMIT 1
    ) AS currency,
    (${CANCEL_SENT}) AS cancelSentAt,
    (${CANCEL_FAILURE}) AS cancelFailure,
    ${firstSeenAtSql(sql`placed`)} AS firstSeenAt,
    ${lastSeenSql(sql`placed`)}
  FROM json_each(?) AS asked CROSS JOIN venue_order AS placed
    ON placed.account_id = asked.value ->> 0 AND placed.order_id = asked.value ->> 1
`;

/** Only these have constraints, and only they are edited in place. */
type CsfloatOnly = 'constraints' | 'filters' | 'editable' | 'editPending' | 'editFailure';
type SteamOrder = Omit<BookRow, CsfloatOnly | 'venue'>;

/** Adds to the row in place: to copy hundreds of rows takes as long as to read them. */
function steamBookRow(order: SteamOrder): BookRow {
  return Object.assign(order, {
    venue: 'STEAM' as const,
    constraints: null,
    filters: [],
    editable: false,
    editPending: null,
    editFailure: null,
  });
}

/** What Steam and the record say of those buy orders. */
export function steamBuyOrders(record: RecordConnection, keys: readonly OrderKey[]): BookRow[] {
  return record
    .statement<[string], SteamOrder>(STEAM_ORDERS)
    .all(JSON.stringify(keys))
    .map(steamBookRow);
}
