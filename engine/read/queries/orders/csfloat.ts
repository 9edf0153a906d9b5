import type { RecordConnection } from '#engine/db/connection.ts';
import {
  constraintFilters,
  constraintsEqual,
  constraintsSummary,
  constraintsWire,
  isPlainOrder,
  preservableConstraints,
} from '#engine/db/csfloat/constraints.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { BookRow } from '#shared/answers/orders.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';
import { rowsOf } from '../query.ts';
import { placedColumns, placedOrders } from './placed.ts';

const hopsAbout = (kind: Sql): Sql => sql`
  FROM work_step AS hop INDEXED BY work_step_target
  WHERE hop.account_id = placed.account_id AND hop.kind = ${kind}
    AND hop.target_id = placed.venue_order_id
`;
const EDITS = hopsAbout(sql`'CSFLOAT_BUY_ORDER_EDIT'`);
const CANCELS = hopsAbout(sql`'CSFLOAT_BUY_ORDER_CANCEL'`);

const lastFailure = (hops: Sql): Sql => sql`(
  SELECT IIF(hop.state = 'FAILED', COALESCE(hop.reason, 'refused'), NULL)
  ${hops} ORDER BY hop.updated_at DESC, hop.id DESC LIMIT 1
)`;

const CSFLOAT_ORDERS = sql`
  SELECT ${placedColumns},
    (
      SELECT MIN(hop.created_at) ${CANCELS} AND hop.state IN ${openStepStatesSql}
    ) AS cancelSentAt,
    ${lastFailure(CANCELS)} AS cancelFailure,
    ${lastFailure(EDITS)} AS editFailure,
    told.properties_json AS properties,
    edit.created_at AS editSentAt,
    edit.params_json ->> '$.maxPriceCents' AS editPriceCents,
    edit.params_json ->> '$.quantity' AS editQuantity,
    (
      SELECT action.params_json -> '$.constraints' FROM action WHERE action.id = edit.action_id
    ) AS editConstraints
  FROM ${placedOrders}
  JOIN csfloat_order AS told
    ON told.account_id = placed.account_id AND told.order_id = placed.order_id
  LEFT JOIN work_step AS edit ON edit.id = (
    SELECT hop.id ${EDITS} AND hop.state IN ${openStepStatesSql}
    ORDER BY hop.created_at, hop.id LIMIT 1
  )
`;

/** A buy order on CSFloat as the record tells it, with the edit that is under way. */
type CsfloatOrder = Pick<
  BookRow,
  | 'accountId'
  | 'buyOrderId'
  | 'hashName'
  | 'quantity'
  | 'filled'
  | 'commandId'
  | 'state'
  | 'endedAt'
  | 'cancelSentAt'
  | 'cancelFailure'
  | 'editFailure'
  | 'firstSeenAt'
  | 'observedAt'
  | 'observationComplete'
> & {
  priceCents: number;
  properties: string | null;
  editSentAt: string | null;
  editPriceCents: number | null;
  editQuantity: number | null;
  editConstraints: string | null;
};

function csfloatBuyOrderRow(order: CsfloatOrder): BookRow {
  const {
    properties: told,
    editSentAt: _sentAt,
    editPriceCents: _priceCents,
    editQuantity: _quantity,
    editConstraints: _constraints,
    ...row
  } = order;
  const properties: Record<string, unknown> | null = told === null ? null : JSON.parse(told);
  const ended = order.state.startsWith('ENDED_');
  const quantityRemaining = ended ? 0 : Math.max(0, order.quantity - (order.filled ?? 0));
  const constraints = preservableConstraints(properties);
  return {
    ...row,
    venue: 'CSFLOAT',
    purchased: order.filled,
    quantityRemaining,
    openCents: order.priceCents * quantityRemaining,
    endedAt: ended ? order.endedAt : null,
    currency: CSFLOAT_CURRENCY,
    constraints: constraintsSummary(properties),
    filters: constraintFilters(properties),
    editable: constraints !== null || isPlainOrder(order.hashName, told),
    editPending: editOf(order, constraints),
  };
}

function editOf(
  { editSentAt, editPriceCents, editQuantity, editConstraints }: CsfloatOrder,
  present: CsfloatConstraints | null,
): BookRow['editPending'] {
  if (editSentAt === null || editPriceCents === null || editQuantity === null) return null;
  const wanted: CsfloatConstraints | null = editConstraints && JSON.parse(editConstraints);
  const kept = !wanted || (present !== null && constraintsEqual(wanted, present));
  return {
    sentAt: editSentAt,
    priceCents: editPriceCents,
    quantity: editQuantity,
    filters: kept ? null : constraintFilters(constraintsWire(wanted)),
  };
}

/** What CSFloat and the record say of the buy orders with those row numbers. */
export function csfloatBuyOrders(record: RecordConnection, numbers: readonly number[]): BookRow[] {
  const query = { sql: CSFLOAT_ORDERS, params: [JSON.stringify(numbers)] };
  return rowsOf<CsfloatOrder>(record, query).map(csfloatBuyOrderRow);
}
