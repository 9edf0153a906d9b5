import type { RecordConnection } from '#engine/db/connection.ts';
import { unendedSql } from '#engine/db/orders/orders.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { sql } from '#engine/db/sql.ts';
import { postEconomicEvent } from './postings.ts';
import { ofWalletMoneySql } from './wallet-terms.ts';

// A reservation keeps money away from later orders until a walk has explained the request.
const HOLDS_MONEY = sql`state IN ('ACTIVE', 'SUBMITTED_UNOBSERVED')`;

interface BuyOrderFill {
  accountId: string;
  /** Steam's id of the order. */
  buyOrderId: string;
  hashName?: string | null;
  /** Units bought so far, as Steam says. */
  purchasedTotal: number;
  /** Units bought since the last recorded fill. */
  delta: number;
  /** The order's limit for one unit. */
  unitPriceCents: number;
  observationId: number;
  now: string;
  /** Bought before the desk first looked at the account: posted, but told to nobody. */
  isHistory?: boolean;
}

function buyOrderFillKey(buyOrderId: string, purchasedTotal: number): string {
  return `buy-order:${buyOrderId}:purchased:${purchasedTotal}`;
}

const SPEND_RESERVATION = sql`
  UPDATE reservation SET amount_cents = MAX(0, amount_cents - ?)
  WHERE account_id = ? AND ref_kind = 'BUY_ORDER' AND ref_id = ? AND ${HOLDS_MONEY}
`;

const COMMAND_OF_BUY_ORDER = sql`
  SELECT work_step.command_id
  FROM venue_order
  JOIN work_step ON work_step.action_id = venue_order.action_id
  WHERE venue_order.account_id = ? AND venue_order.venue = 'steam' AND venue_order.side = 'BUY'
    AND venue_order.venue_order_id = ?
  LIMIT 1
`;

/** Records units that an order bought. Seeing the same total again changes nothing. */
export function recordBuyOrderFill(record: RecordConnection, fill: BuyOrderFill): boolean {
  const { accountId, buyOrderId, purchasedTotal, delta, unitPriceCents, now } = fill;
  const sourceKey = buyOrderFillKey(buyOrderId, purchasedTotal);
  return record.transaction(() => {
    const posted = postEconomicEvent(
      record,
      {
        accountId,
        sourceKey,
        kind: 'BUY_ORDER_FILL',
        occurredAt: now,
        quantity: delta,
        // The limit is not what was paid. The market history tells that later.
        amountCents: null,
        orderId: buyOrderId,
        observationId: fill.observationId,
      },
      now,
    );
    if (!posted) return false;
    record.statement(SPEND_RESERVATION).run(delta * unitPriceCents, accountId, buyOrderId);
    if (fill.isHistory) return true;
    const command = record
      .statement<[string, string], { command_id: string }>(COMMAND_OF_BUY_ORDER)
      .get(accountId, buyOrderId);
    const payload = {
      buyOrderId,
      hashName: fill.hashName ?? null,
      purchasedTotal,
      delta,
      unitPriceCents,
      commandId: command?.command_id ?? null,
      sourceKey,
    };
    addEvent(record, accountId, 'BUY_ORDER_FILL', payload, now);
    return true;
  });
}

const SETTLE_RESERVATION = sql`
  UPDATE reservation SET state = CASE WHEN amount_cents > 0 THEN 'RELEASED' ELSE 'CONSUMED' END
  WHERE account_id = ? AND ref_kind = 'BUY_ORDER' AND ref_id = ? AND ${HOLDS_MONEY}
`;

/** Ends the reservation of an order that has ended: money left over is free again. */
export function settleBuyOrderReservation(
  record: RecordConnection,
  accountId: string,
  buyOrderId: string,
): void {
  record.statement(SETTLE_RESERVATION).run(accountId, buyOrderId);
}

const EXTERNAL_COMMITMENT = sql`
  SELECT COALESCE(SUM(price_cents * (quantity - COALESCE(filled, 0))), 0)
  FROM venue_order
  WHERE account_id = ? AND venue = 'steam' AND side = 'BUY' AND first_seen_obs IS NOT NULL
    AND ${unendedSql(sql`venue_order`)} AND ${ofWalletMoneySql(sql`venue_order`)}
    AND NOT EXISTS (
      SELECT 1 FROM reservation
      WHERE reservation.account_id = venue_order.account_id AND ref_kind = 'BUY_ORDER'
        AND ref_id = venue_order.venue_order_id AND reservation.${HOLDS_MONEY}
    )
`;

/** What Steam holds for standing buy orders that have no reservation here: mostly orders placed elsewhere. */
export function externalOrderCommitmentCents(record: RecordConnection, accountId: string): number {
  return record.statement<[string], number>(EXTERNAL_COMMITMENT).pluck().get(accountId) as number;
}

const RESERVED = sql`
  SELECT COALESCE(SUM(amount_cents), 0) FROM reservation
  WHERE account_id = ? AND ref_kind <> 'MAIN_SLOT' AND ${HOLDS_MONEY}
    AND NOT EXISTS (
      SELECT 1 FROM venue_order
      WHERE ref_kind = 'BUY_ORDER' AND venue_order.account_id = reservation.account_id
        AND venue = 'steam' AND venue_order_id = ref_id
        AND NOT ${ofWalletMoneySql(sql`venue_order`)}
    )
`;

export function reservedWalletCents(record: RecordConnection, accountId: string): number {
  return record.statement<[string], number>(RESERVED).pluck().get(accountId) as number;
}
