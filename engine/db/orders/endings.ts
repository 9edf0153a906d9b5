import type { RecordConnection } from '#engine/db/connection.ts';
import { settleBuyOrderReservation } from '#engine/db/ledger/buy-orders.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderConfidence, OrderState } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { order, type VenueOrderRow } from './orders.ts';

/** What the evidence says of an order, in a sentence and a state. */
export interface OrderDecision {
  orderId: string;
  state: OrderState;
  confidence: OrderConfidence;
  reason: string | null;
  /** The observation that showed it. */
  evidence: number | null;
}

const DECIDE = sql`
  UPDATE venue_order SET
    state = @state, confidence = @confidence, end_reason = @reason, end_evidence = @evidence,
    ended_at = CASE WHEN @state GLOB 'ENDED_*' THEN @now END
  WHERE account_id = @accountId AND order_id = @orderId
`;

export function endOrder(
  record: RecordConnection,
  accountId: string,
  decision: OrderDecision,
  now: string,
): void {
  record.transaction(() => {
    record.statement<[object]>(DECIDE).run({ accountId, now, ...decision });
    touch(record, accountId, 'venue_order');
  });
}

/** Begins the ending of requests that became no order, now that a walk proved them absent. */
export const endUnseenRequestsSql = sql`
  UPDATE venue_order SET
    state = 'ENDED_NOT_APPLIED', confidence = 'proven', ended_at = @now,
    end_evidence = @observationId, end_reason = 'Complete observation proved request absent'
  WHERE account_id = @accountId AND first_seen_obs IS NULL
`;

const CLOSE = sql`
  UPDATE venue_order SET
    state = @state, confidence = 'asserted', end_reason = @reason, ended_at = @now
  WHERE account_id = @accountId AND order_id = @orderId
  RETURNING *
`;

/** A person's word on an order that nothing explained. Money held for it is free again. */
export function closeOrder(
  record: RecordConnection,
  accountId: string,
  orderId: string,
  as: 'sold' | 'cancelled',
  now: string,
): VenueOrderRow {
  return record.transaction(() => {
    const standing = order(record, accountId, orderId);
    if (standing === undefined) throw new Error(`Unknown order ${orderId}`);
    if (standing.state !== 'UNEXPLAINED') {
      throw new Error(
        `Only an unexplained order can be closed by hand; this one is ${standing.state}`,
      );
    }
    const closed = record.statement<[object], VenueOrderRow>(CLOSE).get({
      accountId,
      orderId,
      state: as === 'sold' ? 'ENDED_FILLED' : 'ENDED_CANCELLED_EXTERNALLY',
      reason: `Closed by a person as ${as}`,
      now,
    }) as VenueOrderRow;
    if (closed.side === 'BUY' && closed.venue_order_id !== null) {
      settleBuyOrderReservation(record, accountId, closed.venue_order_id);
    }
    touch(record, accountId, 'venue_order');
    return closed;
  });
}
