/*
 * Ends a purchase as rejected, cancelled or completed. Each end runs in one transaction that first
 * settles the hops and their actions, then the reservation and the command, and last adds an
 * event. Completion also posts every line to the ledger and consumes the reserved money, while the
 * other two release it. Two helpers carry the difference between hops that took effect and hops
 * that did not.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { postEconomicEvent } from '#engine/db/ledger/postings.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { actionOfHop, setActionState } from '#engine/db/work/actions.ts';
import { settleCommand } from '#engine/db/work/commands.ts';
import { endHop } from '#engine/db/work/hop-ends.ts';
import { resolveAction } from '#engine/db/work/resolution.ts';
import { type StepRow, settleStep } from '#engine/db/work/steps.ts';
import { setObservedQuantity } from '#engine/db/work/store-lines.ts';
import { openHop } from './hops.ts';
import { hopsOfPurchase, type StorePurchaseRow } from './purchases.ts';

// The three ends of a purchase. Each ends its hops, its actions and its command, and settles its money.

/** Nothing was bought, and Steam has no transaction to cancel. */
export function rejectPurchase(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  reason: string,
  now: string,
  observationId: number | null = null,
): void {
  const { id: purchaseId, accountId, init } = purchase;
  record.transaction(() => {
    // Only the first hop is ended, as a rejected purchase never got as far as a transaction. The
    // observation is null when the rejection rests on Steam's answer alone.
    endActionUnapplied(record, init, reason, observationId, now);
    endHop(record, init, { state: 'FAILED', reason, observationId }, now);
    close(record, purchase, 'RELEASED');
    addEvent(record, accountId, 'store-purchase-rejected', { purchaseId, reason }, now);
  });
}

/**
 * Needs an observation as proof, since an accepted cancel by itself releases nothing. The cancel
 * is the one hop that took effect, and all others are stopped.
 */
export function endCancelled(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  observationId: number,
  now: string,
): void {
  const { id: purchaseId, accountId, txnId } = purchase;
  record.transaction(() => {
    for (const hop of hopsOfPurchase(purchase)) {
      if (hop.kind === 'STORE_CANCEL') endDone(record, hop, observationId, now);
      else endStopped(record, hop, 'Transaction cancelled', observationId, now);
    }
    close(record, purchase, 'RELEASED');
    addEvent(record, accountId, 'store-purchase-cancelled', { purchaseId, txnId }, now);
  });
}

export function endCompleted(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  observationId: number,
  now: string,
): void {
  const { id: purchaseId, accountId, txnId, init, approve, cancel } = purchase;
  // Without an answer to the first request there is no transaction id, yet the items may still
  // arrive, so the purchase id stands in.
  const orderId = txnId ?? purchaseId;
  record.transaction(() => {
    for (const { line_index, quantity, unit_price_cents } of purchase.lines) {
      // The key is built from order and line, so two lines of one order never share it. For order
      // 77 the first line gets store:77:0, and 3 units at 249 are posted as 747.
      const posting = {
        accountId,
        sourceKey: `store:${orderId}:${line_index}`,
        kind: 'STORE_PURCHASE',
        occurredAt: now,
        quantity,
        amountCents: unit_price_cents * quantity,
        currency: purchase.terms.currency,
        orderId,
        observationId,
      } as const;
      postEconomicEvent(record, posting, now);
      setObservedQuantity(record, init.id, line_index, quantity);
    }
    // The approval hop may be missing, and a hop that has already ended keeps its end.
    for (const hop of [init, approve]) {
      if (hop && !isFinalStep(hop)) endDone(record, hop, observationId, now);
    }
    // Asks openHop instead of reading purchase.finalize, which can be missing when the items turn
    // up before a finalize was recorded.
    endDone(record, openHop(record, purchase, 'STORE_FINALIZE', now), observationId, now);
    const arrived = 'The items arrived: the purchase went through';
    // Delivery overtakes a cancel that was under way, so the cancel is what did not take effect.
    if (cancel) endStopped(record, cancel, arrived, observationId, now);
    close(record, purchase, 'CONSUMED');
    const payload = { purchaseId, txnId, observationId };
    addEvent(record, accountId, 'store-purchase-completed', payload, now);
  });
}

/**
 * Confirms the action only if it was awaiting observation. The step is settled in any case, even
 * when it has no action.
 */
function endDone(record: RecordConnection, hop: StepRow, observationId: number, now: string): void {
  const action = actionOfHop(record, hop);
  if (action?.state === 'AWAITING_OBSERVATION') {
    resolveAction(record, action, observationId, true, now);
  }
  settleStep(record, hop.id, 'DONE', observationId, now);
}

/**
 * The observation goes to the action as proof that nothing was applied. The step gets only the
 * reason, and one that is already final is not touched.
 */
function endStopped(
  record: RecordConnection,
  hop: StepRow,
  reason: string,
  observationId: number,
  now: string,
): void {
  endActionUnapplied(record, hop, reason, observationId, now);
  if (!isFinalStep(hop)) settleStep(record, hop.id, 'STOPPED', null, now, reason);
}

/** What is proven not to have taken effect would be READY again, but no step is ever sent twice. */
function endActionUnapplied(
  record: RecordConnection,
  hop: StepRow,
  reason: string,
  observationId: number | null,
  now: string,
): void {
  const action = actionOfHop(record, hop);
  // An action that has ended keeps its result, so a request that did take effect is not rewritten
  // as failed.
  if (action === undefined || action.state === 'DONE' || action.state === 'FAILED') return;
  if (action.state === 'AWAITING_OBSERVATION') {
    resolveAction(record, action, observationId, false, now);
  }
  // Has to follow the resolution above, which would otherwise leave the action ready to be sent.
  // Actions in other open states come straight here.
  setActionState(record, action.id, 'FAILED', now, reason);
}

const SET_RESERVATION = sql`
  UPDATE reservation SET state = ?
  WHERE account_id = ? AND ref_kind = 'STORE_PURCHASE' AND ref_id = ?
`;

/**
 * Called after the hops have been ended. The update matches on account, kind and purchase id, so
 * the reservations of other purchases are left alone.
 */
function close(
  record: RecordConnection,
  { id, accountId }: StorePurchaseRow,
  money: 'CONSUMED' | 'RELEASED',
): void {
  record.statement(SET_RESERVATION).run(money, accountId, id);
  settleCommand(record, id);
}
