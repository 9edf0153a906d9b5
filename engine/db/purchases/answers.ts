/*
 * Turns an answer from Steam, or a person's choice at the checkout, into new states for the hops
 * of a purchase. An accepted request leads to the approval hop, an approval to the finalize, and a
 * declined or closed checkout to a cancel. An accepted hop is left awaiting observation, since an
 * answer alone doesn't prove what arrived or was charged. Of all these paths only a refused first
 * request ends the purchase and releases its money here.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { endHop } from '#engine/db/work/hop-ends.ts';
import { setStepState, settleStep, updateStep } from '#engine/db/work/steps.ts';
import type { CheckoutOutcome } from '#shared/engine-process.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { StoreAnswer } from '#shared/venues/steam-store.ts';
import { rejectPurchase } from './endings.ts';
import { openCancel, openHop, type SentHopKind } from './hops.ts';
import { type StorePurchaseRow, storeHopId } from './purchases.ts';

// What Steam's answers and a person's decision do to a purchase. None of them completes it.

const UNANSWERED: Record<SentHopKind, string> = {
  STORE_INIT:
    'Steam did not answer the purchase request. The reserved funds stay reserved until later inventory and wallet observations explain it',
  STORE_FINALIZE:
    'Steam did not answer the finalize. Waiting for inventory and wallet evidence; the reserved funds stay reserved',
  STORE_CANCEL: 'Steam did not answer the cancel; waiting for wallet and inventory evidence',
};

/** The step went out, and no answer came or will come. */
export function noteUnanswered(
  record: RecordConnection,
  { id }: StorePurchaseRow,
  kind: SentHopKind,
  now: string,
): void {
  setStepState(record, storeHopId(id, kind), 'AWAITING_OBSERVATION', now, UNANSWERED[kind]);
}

/**
 * Every answer goes one of three ways: no clear answer, accepted, or refused with a reason. The
 * transaction keeps the hop that was answered in step with any hop opened because of it.
 */
export function noteAnswer(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  kind: SentHopKind,
  answer: MutationAnswer,
  now: string,
): void {
  record.transaction(() => {
    if (answer.kind === 'AMBIGUOUS') noteUnanswered(record, purchase, kind, now);
    else if (answer.kind === 'SUBMITTED') {
      noteAccepted(record, purchase, kind, answer.raw as StoreAnswer, now);
    } else noteRefused(record, purchase, kind, answer.reason, now);
  });
}

function noteAccepted(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  kind: SentHopKind,
  said: StoreAnswer,
  now: string,
): void {
  const hopId = storeHopId(purchase.id, kind);
  const txnId = said.txnId ?? null;
  // Clears the reason too, so that a text from an earlier state doesn't linger on an accepted
  // step.
  const waiting = { state: 'AWAITING_OBSERVATION', reason: null } as const;
  if (kind === 'STORE_INIT') {
    updateStep(record, hopId, { ...waiting, target_id: txnId }, now);
    // The row in hand was read before this answer, so the new transaction id is laid over it for
    // the next hop.
    awaitPerson(record, { ...purchase, txnId }, now);
  } else if (kind === 'STORE_FINALIZE') {
    // Replaces the step's params with the item ids Steam named, by which deliveries are later
    // recognised. If Steam named none, other purchases treat this finalize as possibly having
    // brought everything it asked for.
    updateStep(
      record,
      hopId,
      { ...waiting, params_json: JSON.stringify({ itemIds: said.itemIds }) },
      now,
    );
  } else {
    const reason =
      'Cancel accepted; the reserved funds return once the wallet and inventory have been observed';
    updateStep(record, hopId, { ...waiting, reason }, now);
  }
}

function noteRefused(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  kind: SentHopKind,
  reason: string,
  now: string,
): void {
  const hop = openHop(record, purchase, kind, now);
  if (kind === 'STORE_INIT') {
    // No transaction came about, so the whole purchase can end and its money be released.
    rejectPurchase(record, purchase, `Steam refused the purchase (${reason})`, now);
  } else if (kind === 'STORE_FINALIZE') {
    const warning = `Steam refused to finalise (${reason}). The approved transaction may still be charged: cancel it, or refresh once the inventory and wallet have been observed`;
    // Ends only this hop and not the purchase, because the money must stay reserved while a charge
    // is still possible.
    endHop(record, hop, { state: 'FAILED', reason: warning }, now);
  } else {
    const text = `Steam refused the cancel (${reason}); waiting for inventory evidence of what was delivered`;
    settleStep(record, hop.id, 'STOPPED', null, now, text);
    // With the cancel refused, the purchase depends again on the last request that went out: the
    // finalize if there is one, otherwise the first request. A step that has already ended is left
    // as it is.
    const waiting = purchase.finalize ?? purchase.init;
    if (!isFinalStep(waiting)) setStepState(record, waiting.id, 'AWAITING_OBSERVATION', now, text);
  }
}

/** The checkout is shown, for the first time or again. */
export function awaitPerson(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  now: string,
): void {
  const hop = openHop(record, purchase, 'STORE_APPROVE', now);
  // This also brings back a hop that a timeout had put in QUEUED.
  setStepState(record, hop.id, 'AWAITING_OBSERVATION', now);
}

const NOT_APPROVED = {
  declined: 'The checkout was declined',
  closed: 'The checkout was closed before approval',
  timeout:
    'No approval within 10 minutes. Open the Store to continue the checkout, or cancel the purchase',
};

/**
 * Records the outcome as an event in each case, then moves the approval hop. Only an approval
 * opens the finalize.
 */
export function noteCheckout(
  record: RecordConnection,
  purchase: StorePurchaseRow,
  { kind: outcome }: CheckoutOutcome,
  now: string,
): void {
  const { id: purchaseId, accountId, txnId } = purchase;
  record.transaction(() => {
    addEvent(record, accountId, 'store-checkout', { purchaseId, txnId, outcome }, now);
    const hop = openHop(record, purchase, 'STORE_APPROVE', now);
    if (outcome === 'approved') {
      settleStep(record, hop.id, 'DONE', null, now);
      openHop(record, purchase, 'STORE_FINALIZE', now);
    } else if (outcome === 'timeout') {
      // A timeout is not a refusal: the hop is queued rather than ended and no cancel is opened,
      // so the same checkout can be shown again.
      setStepState(record, hop.id, 'QUEUED', now, NOT_APPROVED[outcome]);
    } else {
      endHop(record, hop, { state: 'FAILED', reason: NOT_APPROVED[outcome] }, now);
      // Steam already has a transaction at this point, so the money is not released here but waits
      // for the cancel.
      openCancel(record, purchase, now);
    }
  });
}
