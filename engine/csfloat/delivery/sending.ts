import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { parseJsonObject } from '#engine/db/stored-json.ts';
import type { TradeOfferRow } from '#engine/db/trades/offers.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { wouldShowChange } from '#engine/db/work/evidence.ts';
import { BUYER_LEAVES_REASON } from '#shared/answers/work.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import { nowMsOf } from '../context.ts';
import type { Delivery } from './hops.ts';
import {
  csfloatOfferMessage,
  isDead,
  lookForOffer,
  matchesOffer,
  noOfferText,
  type OfferLook,
  offersShown,
  otherSalesIn,
  readOffers,
} from './offers.ts';
import {
  isCancelAsked,
  requireOpenSale,
  requireSameConnection,
  type Sale,
  SELLER_SIGNED_OUT,
  validateOwnership,
} from './sale.ts';

const SEND = 'CSFLOAT_SEND';
const NOTIFY = 'CSFLOAT_NOTIFY';

/** Steam's states of an offer that is on its way to the buyer, or has reached him. */
const DELIVERING_STATES = [2, 3, 9, 11];

/** How an offer can end that is to bring an item to its buyer. */
const ENDINGS: Partial<Record<TradeOfferRow['status'], string>> = {
  DECLINED: 'The buyer declined the Steam offer',
  COUNTERED: 'The buyer answered the Steam offer with one of his own',
  CANCELLED: 'The Steam offer was cancelled',
  CANCELLED_BY_SECOND_FACTOR: 'The Steam offer was declined on the phone',
  EXPIRED: 'The Steam offer expired',
  INVALID_ITEMS: 'Steam ended the offer, as its item was not there any more',
};

/** What became of the offer, and what its seller can still do about the sale. */
function endedOfferText(delivery: Delivery, offer: TradeOfferRow): string {
  const ended = ENDINGS[offer.status] ?? 'The Steam offer ended';
  if (hasEndedForAnother(delivery, offer)) return toSendAgain(delivery, ended);
  if (offer.escrow_until !== null) {
    return `${ended}. Steam would hold the next one as well, so cancel the sale on CSFloat, or let it fail.`;
  }
  const until = untilDeadline(delivery);
  return `${ended}. Send the item from CSFloat's page of the sale${until}, or the sale fails.`;
}

const toSendAgain = (delivery: Delivery, why: string): string =>
  `${why}. Send this item to its buyer once more${untilDeadline(delivery)}, or the sale fails.`;

function untilDeadline({ context, accountId, terms }: Delivery): string {
  const sale = context.ledger.trade(accountId, terms.tradeId);
  const { deadlineAt } = parseJsonObject(sale?.data_json);
  return typeof deadlineAt === 'string' ? ` until ${deadlineAt}` : '';
}

const toBeSentText = 'The sale is accepted. Send its item to the buyer, or the sale fails.';

/** The sale was accepted, here or on CSFloat. Its item goes out with the seller's next press. */
export function awaitSeller(delivery: Delivery, read: ObservationRow): void {
  const { id } = delivery.ensureHop(SEND);
  delivery.finish('CSFLOAT_ACCEPT', read);
  delivery.context.steps.update(id, { reason: toBeSentText }, delivery.context.now());
}

/** A press found the seller signed out. Once he is back, nobody should ask him to sign in. */
export async function followSignIn(delivery: Delivery): Promise<void> {
  const { context, accountId } = delivery;
  const hop = delivery.openHop('CSFLOAT_ACCEPT') ?? delivery.openHop(SEND);
  if (hop?.reason !== SELLER_SIGNED_OUT) return;
  if ((await context.ports.auth.status(accountId)).kind !== 'authenticated') return;
  const toDo = hop.kind === SEND ? toBeSentText : 'Accept this sale, or CSFloat cancels it.';
  // What CSFloat or Steam had put off goes on by itself.
  const reason = hop.state === 'QUEUED' ? toDo : null;
  context.steps.update(hop.id, { reason }, context.now());
}

/**
 * The sale is still open and CSFloat's deadline runs. Where its offer has ended, nobody should wait for the
 * buyer, and where the seller has sent him one himself, nobody should send another.
 */
export function followOffer(delivery: Delivery): void {
  const { context, accountId } = delivery;
  const send = delivery.openHop(SEND);
  if (!send) return;
  const tell = (reason: string | null) => {
    if (send.reason !== reason) context.steps.update(send.id, { reason }, context.now());
  };
  const offer = followedOffer(delivery);
  // What came of a send that is out is found with more care.
  if (!offer && (send.state !== 'QUEUED' || delivery.action(SEND)?.state === 'RUNNING')) return;
  if (offer && !isDead(offer)) {
    const trouble = troubleWith(delivery, offer);
    // A hold may be over before the sale is.
    const isPast =
      [partlyUnpaidText, unreadText].includes(send.reason ?? '') || offer.status === 'ACCEPTED';
    if (trouble !== null || isPast) tell(trouble);
    return;
  }
  if (isCancelAsked(delivery)) {
    tell(BUYER_LEAVES_REASON);
    return;
  }
  const read = context.database.latestCompleteObservation(accountId, 'steam-trade-offers');
  const alive = read ? offersShown(delivery, read).filter((one) => !isDead(one)) : [];
  if (read && alive[0] && alive.length === 1) adopt(delivery, send.id, alive[0], read);
  else if (offer) tell(endedOfferText(delivery, offer));
}

/** One step for a sale that was accepted: find the offer and tell CSFloat of it, or send one. */
export async function deliverPending(
  delivery: Delivery,
  sale: Sale,
  readAgain: () => Promise<Sale>,
): Promise<void> {
  delivery.finish('CSFLOAT_ACCEPT', sale.read);
  if (delivery.isWaitingOut(SEND)) return;
  // An offer that the seller has made elsewhere is followed by this hop too.
  if (!delivery.isStopped()) delivery.ensureHop(SEND);
  const look = await settleSend(delivery);
  if (look.kind === 'unsent' || look.kind === 'absent') {
    return sendOffer(delivery, sale, readAgain);
  }
  if (look.kind !== 'found' || look.offers.length > 1) return;
  const [offer] = look.offers;
  if (!DELIVERING_STATES.includes(offer.state_code)) {
    requireWanted(delivery, sale);
    if (hasEndedForAnother(delivery, offer)) return sendOffer(delivery, sale, readAgain, true);
    throw new Error(endedOfferText(delivery, offer));
  }
  if (sale.trade.offerId === offer.offer_id) delivery.finish(NOTIFY, sale.read);
  else await notify(delivery, sale, offer.offer_id);
}

/** The seller waits for his buyer, and may have sent him nothing. It goes out again with his next press. */
export async function followUnheardSend(delivery: Delivery): Promise<void> {
  const look = await settleSend(delivery);
  const hop = delivery.openHop(SEND);
  if (look.kind !== 'absent' || hop?.state !== 'RETRYING' || delivery.isStopped()) return;
  const { steps, now } = delivery.context;
  steps.setState(hop.id, 'QUEUED', now(), toSendAgain(delivery, noOfferText));
}

/** Brings the send hop to what Steam's offers show of it. */
export async function settleSend(delivery: Delivery): Promise<OfferLook> {
  const { steps, now } = delivery.context;
  const look = await lookForOffer(delivery);
  const hop = look.kind === 'found' ? delivery.hop(SEND) : delivery.openHop(SEND);
  // What Steam had refused to the desk, the seller may have sent by himself.
  if (hop === undefined || hop.state === 'DONE' || hop.state === 'STOPPED') return look;
  const wait = (reason: string) => steps.setState(hop.id, 'AWAITING_OBSERVATION', now(), reason);
  switch (look.kind) {
    case 'unsent':
      break;
    case 'unread':
      wait(unreadText);
      break;
    case 'unresolved':
      wait('Send outcome is unresolved; no second offer will be sent');
      break;
    case 'absent':
      delivery.provedAbsent(SEND, look.read, noOfferText);
      break;
    case 'found':
      if (look.offers.length === 1) adopt(delivery, hop.id, look.offers[0], look.read);
      else
        wait('More than one Steam offer matches this sale; review before anything is sent again');
  }
  return look;
}

/** The hop stays open: that the offer was made does not say that the sale is paid. */
export function adopt(
  delivery: Delivery,
  hopId: string,
  offer: TradeOfferRow,
  read: ObservationRow,
): void {
  const { database, steps, now } = delivery.context;
  const action = delivery.action(SEND);
  const isUnconfirmed = offer.status === 'PENDING_CONFIRMATION';
  const toConfirm = isUnconfirmed ? 'Confirm the outgoing offer' : null;
  const reason = troubleWith(delivery, offer) ?? toConfirm;
  // Without an attempt of its own the action stands for nothing: the seller has sent the offer himself.
  const isOwn = action?.state !== 'FAILED' && action && database.latestAttempt(action.id);
  database.transaction(() => {
    if (!isOwn) delivery.dropAction(action, 'superseded');
    else if (action.state !== 'DONE') database.resolveAction(action, read.id, true, now());
    steps.update(hopId, { state: 'AWAITING_OBSERVATION', offer_id: offer.offer_id, reason }, now());
  });
}

const unreadText = 'Waiting for Steam to show its trade offers';
const partlyUnpaidText =
  'The Steam offer also gives an item that the buyer does not pay for, and is being cancelled. Then send the sold item once more';

/** How an offer that stands would cost its seller an item. */
function troubleWith(delivery: Delivery, offer: TradeOfferRow): string | null {
  if (isHeld(offer)) {
    const until = offer.escrow_until === null ? '' : ` until ${offer.escrow_until}`;
    return `Steam holds this trade${until}, and CSFloat refunds the buyer before that. Cancel the held trade on Steam, or he gets the item all the same`;
  }
  return isPartlyUnpaid(delivery, offer) ? partlyUnpaidText : null;
}

/** The buyer has accepted it, and Steam keeps the item from him for some days. */
const isHeld = (offer: TradeOfferRow | undefined): boolean => offer?.status === 'ESCROW';

export const isOfferHeld = (delivery: Delivery): boolean => isHeld(followedOffer(delivery));

/** The buyer can take an item with this one for which he was refunded. */
export function isPartlyUnpaid(delivery: Delivery, offer = followedOffer(delivery)): boolean {
  const isOut = offer?.status === 'ACTIVE' || offer?.status === 'PENDING_CONFIRMATION';
  return isOut && otherSalesIn(delivery, offer.offer_id).includes('refunded');
}

const followedOffer = (delivery: Delivery): TradeOfferRow | undefined =>
  delivery.context.steamTrades.offer(delivery.accountId, delivery.openHop(SEND)?.offer_id ?? '');

/** It had to end for another sale that it carried, so that this one is still to be delivered. */
function hasEndedForAnother(delivery: Delivery, offer: TradeOfferRow): boolean {
  const others = otherSalesIn(delivery, offer.offer_id);
  return isDead(offer) && (others.includes('refunded') || others.includes('left'));
}

function requireWanted(delivery: Delivery, sale: Sale): void {
  // Another read may have seen it since.
  if (sale.trade.isCancelAsked || isCancelAsked(delivery)) throw new Error(BUYER_LEAVES_REASON);
}

/** Whether the item may go to the buyer now. Asked again just before it does. */
function requireSendable(delivery: Delivery, sale: Sale): void {
  const { context, accountId } = delivery;
  requireWanted(delivery, sale);
  const { offerId } = sale.trade;
  if (offerId !== null && !isDead(context.steamTrades.offer(accountId, offerId))) {
    throw new Error(
      `CSFloat names Steam offer ${offerId} for this sale; review it before another one is sent`,
    );
  }
  validateOwnership(delivery, sale);
}

const assetIdSentBy = ({ context }: Delivery, send: ActionRow): string | undefined =>
  context.database.actionParams<{ assetId?: string }>(send).assetId;

async function sendOffer(
  delivery: Delivery,
  sale: Sale,
  readAgain: () => Promise<Sale>,
  isAnew = false,
): Promise<void> {
  const { context, accountId, terms } = delivery;
  const [assetId] = delivery.assetIds;
  const { auth, trade: steam } = context.ports;
  const { buyerSteamId, sellerSteamId, tradeToken: token } = sale.trade;
  if (delivery.isStopped()) return;
  // Steam turned down what the item no longer is, which says nothing of what it is now.
  const last = delivery.action(SEND);
  const isChanged = last !== undefined && assetIdSentBy(delivery, last) !== assetId;
  if (delivery.ensureHop(SEND).state === 'FAILED' && !isChanged) {
    if (last?.resolution === 'OBSERVED_NOT_APPLIED') throw new Error(last.error ?? noOfferText);
    throw new Error('Steam rejected this send; review the sale before another action');
  }
  // Until then nobody can look at the item, and to ask for a look would lead nowhere.
  const signedIn = await auth.status(accountId);
  if (signedIn.kind !== 'authenticated' || signedIn.steamId64 !== sellerSteamId) {
    throw new Error(SELLER_SIGNED_OUT);
  }
  requireSendable(delivery, sale);
  if (token === null) throw new Error('CSFloat has not provided a valid buyer trade token');
  const holds = await steam.getHoldDurations(accountId, buyerSteamId, token);
  context.ledger.noteOwnHold(accountId, holds.mySeconds, context.now(), terms.tradeId);
  if (holds.mySeconds !== 0 || holds.theirSeconds !== 0) {
    throw new Error('A Steam trade hold prevents delivery');
  }
  // The buyer may leave while the offer waits for its turn.
  const { steamRests } = context.governors;
  const { bucket } = context.governors.forMutation(accountId, SEND);
  await context.ports.clock.sleep(Math.max(0, bucket.nextTokenAtMs() - nowMsOf(context)));
  let latest: Sale;
  do {
    await steamRests.changesOpen();
    // An offer may have come to light since, or the seller has sent one himself: it holds the item.
    await readOffers(delivery);
    latest = await readAgain();
  } while (steamRests.changesRestUntilMs() !== null);
  if (delivery.isStopped()) return;
  const action = delivery.hopAction(SEND, isChanged || isAnew);
  if (action === undefined) {
    throw new Error(`The send is ${delivery.action(SEND)?.state.toLowerCase()}; review the sale`);
  }
  const offer = {
    partnerSteamId64: buyerSteamId,
    token,
    message: csfloatOfferMessage(terms.tradeId),
    give: [{ appId: CS2, contextId: '2', assetId, quantity: 1 }],
  };
  await delivery.attempt(
    action,
    () => steam.sendOffer(accountId, offer),
    () => {
      if (delivery.assetIds[0] !== assetId) throw new Error('The item has changed; press again');
      requireSendable(delivery, latest);
    },
  );
}

/** Telling CSFloat twice does no harm, so it is told on every press until its trade names the offer. */
async function notify(delivery: Delivery, sale: Sale, offerId: string): Promise<void> {
  const { context, accountId } = delivery;
  const { database, ports, now } = context;
  const told = delivery.action(NOTIFY);
  if (told?.state === 'AWAITING_OBSERVATION' && wouldShowChange(database, told, sale.read)) {
    database.resolveAction(told, sale.read.id, false, now());
  }
  const action = delivery.hopAction(NOTIFY, true);
  if (action === undefined) return;
  const { credential_ref } = sale.connection;
  await delivery.attempt(
    action,
    () =>
      ports.csfloat.trades.notifyOffer(accountId, credential_ref, offerId, [delivery.assetIds[0]]),
    () => {
      requireSameConnection(delivery, sale);
      requireOpenSale(delivery);
      if (!matchesOffer(delivery, offerId)) {
        throw new Error('Steam offer changed before CSFloat notification');
      }
    },
  );
}
