import type { TradingDatabase } from '#engine/db/database.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { attemptCount } from '#engine/db/work/attempts.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import { BUYER_LEAVES_REASON, OFFER_LEAVES_REASON } from '#shared/answers/work.ts';
import { type CsfloatContext, nowMsOf } from '../context.ts';
import { adopt, followOffer, isOfferHeld, isPartlyUnpaid, settleSend } from './following.ts';
import type { Delivery } from './hops.ts';
import { followedOffer, isCancellable, isDead, lookForOffer, otherSalesIn } from './offers.ts';
import { endOfSale, isCancelAsked } from './sale.ts';

const SEND = 'CSFLOAT_SEND';
const CANCEL_AGAIN_AFTER_MS = 60_000;
const lostSaleText = 'The sale failed: CSFloat refunded the buyer before the item was delivered';
const keptText =
  "the Steam offer also gives the buyer's other items, so cancel it yourself and send those anew";
const REFUSAL_BELIEVED_FROM_ATTEMPT = 3;

/** Ends the hops of a sale that has ended. The send stays open while its offer can still be accepted. */
export async function conclude(
  delivery: Delivery,
  { word, read }: { word: string; read: ObservationRow },
): Promise<void> {
  const isPaid = word === 'verified';
  const reason = `CSFloat trade ${word}`;
  for (const hop of delivery.hops().filter((one) => !isFinalStep(one))) {
    const wasForThis = (hop.kind === 'CSFLOAT_CANNOT_DELIVER') !== isPaid;
    if (wasForThis) delivery.finish(hop.kind, read);
    else if (hop.kind !== SEND) delivery.endHop(hop, read, 'STOPPED', reason);
  }
  const send = delivery.openHop(SEND);
  if (send === undefined) return;
  const whyStanding = await takeOffersBack(delivery, send, () => true);
  if (isOfferHeld(delivery)) {
    followOffer(delivery);
  } else if (whyStanding === null) {
    // Who lost a sale hears of it, unless CSFloat has let him off. What reached its buyer was taken
    // too late or is on its way back, which Steam's history tells.
    const isLetOff = delivery.hop('CSFLOAT_CANNOT_DELIVER')?.state === 'DONE';
    const isTaken = followedOffer(delivery)?.status === 'ACCEPTED';
    const isLost = word === 'failed' && !isLetOff && !isTaken;
    if (isLost) delivery.endHop(send, read, 'FAILED', lostSaleText);
    else delivery.endHop(send, read, 'STOPPED', reason);
  } else delivery.block(`${reason}; ${whyStanding}`);
}

/** How an offer is taken back by which the buyer would get what he does not pay for, or keeps a sale open. */
export function wayBack(delivery: Delivery): (() => Promise<void>) | null {
  // The desk can do nothing about a held trade.
  if (delivery.hops().every(isFinalStep) || isOfferHeld(delivery)) return null;
  const end = endOfSale(delivery);
  if (end) return () => conclude(delivery, end);
  if (isPartlyUnpaid(delivery)) return () => withdrawPartlyUnpaid(delivery);
  const isLeft = isCancelAsked(delivery) && isOfferOut(delivery) && !isOfferKept(delivery);
  return isLeft ? () => letBuyerGo(delivery) : null;
}

/** The buyer of an open sale wants out, and CSFloat lets him go only when no offer stands. */
async function letBuyerGo(delivery: Delivery): Promise<void> {
  const send = delivery.openHop(SEND);
  if (send === undefined) return;
  const isUnwanted = (offerId: string) => !isPaidForToo(delivery, offerId);
  const whyStanding = await takeOffersBack(delivery, send, isUnwanted);
  if (whyStanding !== null) {
    delivery.block(`${BUYER_LEAVES_REASON}; ${whyStanding}`);
    return;
  }
  const look = await settleSend(delivery);
  // He may have accepted it all the same.
  if (look.kind !== 'found' || isDead(look.offers[0])) delivery.block(BUYER_LEAVES_REASON);
}

/** With what the buyer pays for, the offer would give him an item for which he was refunded. */
async function withdrawPartlyUnpaid(delivery: Delivery): Promise<void> {
  const send = delivery.openHop(SEND);
  if (send === undefined) return;
  await takeOffersBack(delivery, send, (offerId) =>
    otherSalesIn(delivery, offerId).includes('refunded'),
  );
  followOffer(delivery);
}

/** Cancels the unwanted offers of a sale. Answers why the buyer can still accept one, if he can. */
async function takeOffersBack(
  delivery: Delivery,
  send: StepRow,
  isUnwanted: (offerId: string) => boolean,
): Promise<string | null> {
  const { context, accountId } = delivery;
  const look = await lookForOffer(delivery);
  if (look.kind === 'unsent') return null;
  if (look.kind === 'found') adopt(delivery, send.id, look.offers[0], look.read);
  const found = look.kind === 'found' ? look.offers : [];
  const standing = found.filter(isCancellable).map(({ offer_id }) => offer_id);
  const named = send.offer_id;
  if (named !== null && !found.some(({ offer_id }) => offer_id === named)) {
    // Steam named this offer itself: its cancel does not wait for a list that fails or lags.
    const known = context.steamTrades.offer(accountId, named);
    const isAnswered = isCancelAnswered(context.database, cancelIdOf(send, named));
    if ((!known || isCancellable(known)) && !isAnswered) standing.push(named);
  }
  const unwanted = standing.filter(isUnwanted);
  for (const offerId of unwanted) await cancelOffer(delivery, send, offerId);
  if (unwanted.length < standing.length) return keptText;
  if (standing.length > 0 || look.kind === 'unread') return OFFER_LEAVES_REASON;
  // An offer whose answer was lost may yet appear.
  if (look.kind === 'unresolved' && named === null) return OFFER_LEAVES_REASON;
  for (const offerId of new Set([named, ...found.map(({ offer_id }) => offer_id)])) {
    const cancel = context.database.action(cancelIdOf(send, offerId ?? ''));
    if (cancel) settleCancel(context, cancel, look.read);
  }
  return null;
}

/** The offer also brings the buyer what he pays for. */
const isPaidForToo = (delivery: Delivery, offerId: string): boolean =>
  otherSalesIn(delivery, offerId).includes('open');

/** The buyer wants out, and his offer stays, as he gets by it what he still pays for. */
function isOfferKept(delivery: Delivery): boolean {
  const offer = followedOffer(delivery);
  return offer !== undefined && isCancellable(offer) && isPaidForToo(delivery, offer.offer_id);
}

/** The buyer can take the item. An offer whose answer was lost may yet appear. */
export function isOfferOut(delivery: Delivery): boolean {
  const send = delivery.openHop(SEND);
  // Where the engine stopped while the request was out, only the action tells of it.
  const states = [send?.state, delivery.action(SEND)?.state];
  if (!send || !states.includes('AWAITING_OBSERVATION')) return false;
  const offer = followedOffer(delivery);
  return offer === undefined || isCancellable(offer);
}

const cancelIdOf = (send: StepRow, offerId: string) => `${send.id}:cancel:${offerId}`;

/** Steam refuses a cancel when the offer is gone, but also when it is merely busy. */
function isCancelAnswered(database: TradingDatabase, actionId: string): boolean {
  const outcome = database.latestAttempt(actionId)?.outcome;
  if (outcome !== 'DEFINITIVELY_REJECTED') return outcome === 'SUBMITTED';
  return attemptCount(database, actionId) >= REFUSAL_BELIEVED_FROM_ATTEMPT;
}

/** A cancel can do no harm twice, so it is sent for as long as the offer stands. */
async function cancelOffer(delivery: Delivery, send: StepRow, offerId: string): Promise<void> {
  const { context, accountId, localId, commandId, terms } = delivery;
  const { database, ports, now } = context;
  const id = cancelIdOf(send, offerId);
  // It goes out with a later pass. To wait for it here would keep the account from all else.
  if (context.governors.steamRests.changesRestUntilMs() !== null) return;
  const lastMs = Date.parse(database.latestAttempt(id)?.started_at ?? '');
  if (Math.abs(nowMsOf(context) - lastMs) < CANCEL_AGAIN_AFTER_MS) return;
  const action =
    database.action(id) ??
    database.enqueueAction({
      id,
      accountId,
      actionKind: 'CSFLOAT_CANCEL_OFFER',
      targetId: localId,
      resourceKey: `csfloat-delivery:${commandId}:cancel:${offerId}`,
      params: { operationId: commandId, tradeId: terms.tradeId, offerId },
      stepId: send.id,
      now: now(),
    });
  database.setActionState(id, 'READY', now());
  await runMutation(context, { ...action, state: 'READY' }, () =>
    ports.trade.cancelOffer(accountId, offerId),
  );
}

/**
 * Ends the cancels whose offer no longer stands. The sale may go on, as the offer was taken back for
 * another one that it carried.
 */
export function settleCancels(context: CsfloatContext, accountId: string): void {
  const { database } = context;
  const read = database.latestCompleteObservation(accountId, 'steam-trade-offers');
  if (!read) return;
  for (const cancel of database.awaitingActionsOfKinds(accountId, ['CSFLOAT_CANCEL_OFFER'])) {
    const offer = cancelledOffer(context, cancel);
    if (offer && !isCancellable(offer)) settleCancel(context, cancel, read);
  }
}

function cancelledOffer({ database, steamTrades }: CsfloatContext, cancel: ActionRow) {
  const { offerId } = database.actionParams<{ offerId: string }>(cancel);
  return steamTrades.offer(cancel.account_id, offerId);
}

function settleCancel(context: CsfloatContext, cancel: ActionRow, read: ObservationRow): void {
  if (cancel.state === 'DONE' || cancel.state === 'FAILED') return;
  const { database, now } = context;
  const status = cancelledOffer(context, cancel)?.status;
  if (status === 'CANCELLED' || status === 'CANCELLED_BY_SECOND_FACTOR') {
    database.resolveAction(cancel, read.id, true, now());
    return;
  }
  const reason = `The Steam offer was not cancelled: it is ${status?.toLowerCase() ?? 'unknown to Steam'}`;
  database.setActionState(cancel.id, 'FAILED', now(), reason);
}
