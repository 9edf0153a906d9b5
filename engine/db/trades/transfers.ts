import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { endedOfferStateCodes, type TradeOfferRow } from './offers.ts';

export type TransferState =
  | 'DONE'
  | 'ENDED'
  | 'FAILED'
  | 'RETRIEVING'
  | 'READY'
  | 'CANCELLING'
  | 'CANCEL_BLOCKED'
  | 'AWAITING_OBSERVATION'
  | 'NEEDS_CONFIRMATION'
  | 'ESCROW'
  | 'AWAITING_DELIVERY'
  | 'ACCEPT_BLOCKED'
  | 'ACCEPT_CONFIRMATION'
  | 'ACCEPTING'
  | 'ACTIVE';

export function isBatchEnded(batch: { state: TransferState }): boolean {
  return batch.state === 'DONE' || batch.state === 'ENDED' || batch.state === 'FAILED';
}

/** The hops by which one account's part of a transfer goes, and what Steam shows of its offer. */
interface TransferHops {
  /** In the order they were planned. */
  retrieves: readonly StepRow[];
  send: StepRow;
  accept: StepRow | undefined;
  cancel: StepRow | undefined;
  offer: TradeOfferRow | undefined;
  /** Steam has sent the link that confirms the offer by e-mail, and does not ask the phone. */
  isConfirmedByEmail: boolean;
  /** Steam answered the accept by asking for a confirmation. */
  acceptNeedsConfirmation: boolean;
}

export function confirmOffer(byEmail: boolean): string {
  return byEmail
    ? 'Confirm this offer with the link that Steam e-mailed its sender'
    : 'Confirm this offer on the sender’s phone';
}

/** Where a transfer stands, and why, in words for a person. The first that fits is told. */
export function transferWords(hops: TransferHops): {
  state: TransferState;
  reason: string | null;
} {
  const { retrieves, send, accept, cancel, offer } = hops;
  const told = (state: TransferState, otherwise: string | null = null) => ({
    state,
    reason: send.reason ?? otherwise,
  });

  if (send.state === 'DONE') return { state: 'DONE', reason: null };
  if (isFinalStep(send) && offer && endedOfferStateCodes.includes(offer.state_code)) {
    return told('ENDED', `Offer ${offer.status.toLowerCase()}`);
  }
  const failed = [...retrieves, send].find((hop) => hop.state === 'FAILED');
  if (failed) return { state: 'FAILED', reason: failed.reason };
  if (send.state === 'STOPPED') return told('FAILED');
  if (retrieves.some((hop) => !isFinalStep(hop))) {
    return told('RETRIEVING', 'Waiting for Steam to show the retrieved item in the inventory');
  }
  if (send.state === 'QUEUED' || send.state === 'RETRYING') return told('READY');
  if (cancel && !isFinalStep(cancel)) {
    const reason = cancel.reason ?? 'Waiting for Steam to show the offer as cancelled';
    return { state: 'CANCELLING', reason };
  }
  if (cancel?.state === 'FAILED') return { state: 'CANCEL_BLOCKED', reason: cancel.reason };
  if (!offer) return told('AWAITING_OBSERVATION', 'Waiting for Steam to show the offer');
  if (offer.status === 'PENDING_CONFIRMATION') {
    return told('NEEDS_CONFIRMATION', confirmOffer(hops.isConfirmedByEmail));
  }
  if (offer.status === 'ESCROW') return told('ESCROW');
  if (offer.status === 'ACCEPTED') {
    return told('AWAITING_DELIVERY', 'Waiting for complete inventories on both accounts');
  }
  if (accept?.state === 'FAILED') return { state: 'ACCEPT_BLOCKED', reason: accept.reason };
  if (accept && !isFinalStep(accept)) {
    if (hops.acceptNeedsConfirmation) {
      return {
        state: 'ACCEPT_CONFIRMATION',
        reason: 'Confirm acceptance on the destination account',
      };
    }
    const otherwise =
      accept.state === 'QUEUED'
        ? 'Accepting on the destination account'
        : 'Waiting for Steam to show the offer as accepted';
    return { state: 'ACCEPTING', reason: accept.reason ?? otherwise };
  }
  return told('ACTIVE');
}
