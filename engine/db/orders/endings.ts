import type { RecordConnection } from '#engine/db/connection.ts';
import { settleBuyOrderReservation } from '#engine/db/ledger/buy-orders.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderConfidence, OrderState } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { hasEnded, order, unendedSql, type VenueOrderRow } from './orders.ts';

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
  RETURNING *
`;

/** Writes what became of an order. Money held for one that has ended is free again. */
export function endOrder(
  record: RecordConnection,
  accountId: string,
  decision: OrderDecision,
  now: string,
): void {
  record.transaction(() => {
    const decided = record
      .statement<[object], VenueOrderRow>(DECIDE)
      .get({ accountId, now, ...decision });
    if (decided !== undefined && hasEnded(decided)) freeMoneyOf(record, decided);
    touch(record, accountId, 'venue_order');
  });
}

/** By these words the lists know a sale that is none any more. */
export const SALE_REVERSED = 'Steam reversed the sale';

const NOTE_REVERSAL = sql`
  UPDATE venue_order SET end_reason = @reason
  WHERE account_id = @accountId AND venue = 'steam' AND venue_order_id = @listingId
    AND side = 'SELL' AND state = 'ENDED_FILLED' AND end_reason IS NOT @reason
`;

/** To all work the listing stays sold, since its item comes back as another. */
export function noteReversal(record: RecordConnection, accountId: string, listingId: string): void {
  const reversed = { accountId, listingId, reason: SALE_REVERSED };
  const { changes } = record.statement<[object]>(NOTE_REVERSAL).run(reversed);
  if (changes > 0) touch(record, accountId, 'venue_order');
}

const RELEASE_REQUEST_MONEY = sql`
  UPDATE reservation SET state = 'RELEASED'
  WHERE account_id = ? AND ref_kind = 'BUY_ORDER_ACTION' AND ref_id = ?
    AND state IN ('ACTIVE', 'SUBMITTED_UNOBSERVED')
`;

/** Frees the money of a request that no order has taken over. */
function releaseRequestMoney(
  record: RecordConnection,
  accountId: string,
  actionId: string | null,
): void {
  record.statement(RELEASE_REQUEST_MONEY).run(accountId, actionId);
}

/**
 * Frees what an ended Steam buy order still holds. Money is reserved under the request and handed
 * to the order in a later transaction, so after a kill it may lie under either.
 */
function freeMoneyOf(record: RecordConnection, ended: VenueOrderRow): void {
  if (ended.venue !== 'steam' || ended.side !== 'BUY') return;
  releaseRequestMoney(record, ended.account_id, ended.action_id);
  if (ended.venue_order_id !== null) {
    settleBuyOrderReservation(record, ended.account_id, ended.venue_order_id);
  }
}

const END_UNSEEN = sql`
  UPDATE venue_order SET
    state = 'ENDED_NOT_APPLIED', confidence = 'proven', ended_at = @now,
    end_evidence = @observationId, end_reason = 'Complete observation proved request absent'
  WHERE account_id = @accountId AND action_id = @actionId AND first_seen_obs IS NULL
    AND ${unendedSql(sql`venue_order`)}
  RETURNING *
`;

/** Ends our own order that no walk ever showed, now that one proved the request absent. */
export function endNotApplied(
  record: RecordConnection,
  { account_id: accountId, id: actionId }: Pick<ActionRow, 'account_id' | 'id'>,
  observationId: number | null,
  now: string,
): void {
  record.transaction(() => {
    const ended = record
      .statement<[object], VenueOrderRow>(END_UNSEEN)
      .get({ accountId, actionId, observationId, now });
    if (ended !== undefined) freeMoneyOf(record, ended);
    touch(record, accountId, 'venue_order');
  });
}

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
    // One that has left holds its item for as long as the evidence contradicts itself.
    const isStranded =
      standing.state === 'QUARANTINED' && standing.side === 'SELL' && standing.gone_obs !== null;
    if (standing.state !== 'UNEXPLAINED' && !isStranded) {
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
    freeMoneyOf(record, closed);
    touch(record, accountId, 'venue_order');
    return closed;
  });
}
