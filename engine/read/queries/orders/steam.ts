import type { RecordConnection } from '#engine/db/connection.ts';
import { walletCurrencySql } from '#engine/db/ledger/wallet-terms.ts';
import { unendedSql } from '#engine/db/orders/orders.ts';
import { sql } from '#engine/db/sql.ts';
import type { BookRow } from '#shared/answers/orders.ts';
import { rowsOf } from '../query.ts';
import { placedColumns, placedOrders } from './placed.ts';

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
  SELECT ${placedColumns},
    placed.filled AS purchased,
    IIF(${IS_OPEN}, placed.quantity - placed.filled, 0) AS quantityRemaining,
    IIF(${IS_OPEN}, placed.price_cents * (placed.quantity - placed.filled), 0) AS openCents,
    COALESCE(placed.currency, ${walletCurrencySql(sql`placed`)}) AS currency,
    (${CANCEL_SENT}) AS cancelSentAt,
    (${CANCEL_FAILURE}) AS cancelFailure
  FROM ${placedOrders}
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

/** What Steam and the record say of the buy orders with those row numbers. */
export function steamBuyOrders(record: RecordConnection, numbers: readonly number[]): BookRow[] {
  const query = { sql: STEAM_ORDERS, params: [JSON.stringify(numbers)] };
  return rowsOf<SteamOrder>(record, query).map(steamBookRow);
}
