import { later } from '#engine/db/instants.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { accountRef } from '#engine/db/reads/surfaces.ts';
import { endedOfferStateCodes, type TradeOfferRow } from '#engine/db/trades/offers.ts';
import {
  actionAnsweredAt,
  mayShowChange,
  observationWatermark,
  offerShownBy,
} from '#engine/db/work/evidence.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import type { Delivery } from './hops.ts';
import { standingOf } from './sale.ts';

/** Presses on many deliveries, close upon one another, share a read. */
const LOOK_HOLDS_MS = 15_000;

export const noOfferText = 'Steam shows no offer for this sale';

/** By these words CSFloat and the buyer know what an offer is for. */
export const csfloatOfferMessage = (tradeId: string): string =>
  `CSFloat Trade Offer Ref #${tradeId}`;

/** What became of the delivery's latest send, or of an offer that the seller made elsewhere. */
export type OfferLook =
  | { kind: 'unsent' }
  | { kind: 'unread' }
  | { kind: 'unresolved'; read: ObservationRow }
  | { kind: 'absent'; read: ObservationRow }
  | { kind: 'found'; read: ObservationRow; offers: [TradeOfferRow, ...TradeOfferRow[]] };

/** Reads Steam's offers, unless that was done just now and since then. */
export async function readOffers({ context, accountId }: Delivery, since = ''): Promise<void> {
  const { reads, now } = context;
  const lately = later(now(), -LOOK_HOLDS_MS);
  const startedAfter = since > lately ? since : lately;
  const ref = accountRef('steam-trade-offers');
  await reads.need(accountId, { ref, startedAfter, priority: 'work' });
}

/** Looks for the sale's offer among those that Steam shows. Its seller may have sent it by hand. */
export async function lookForOffer(delivery: Delivery): Promise<OfferLook> {
  const { context, accountId, terms } = delivery;
  const { database, ledger, steamTrades, now } = context;
  const sent = lastSend(delivery);
  const offerId = delivery.hop('CSFLOAT_SEND')?.offer_id ?? null;
  const toldId = ledger.trade(accountId, terms.tradeId)?.offer_id ?? null;

  await readOffers(delivery, sent && (sent.showsBy <= now() ? sent.showsBy : sent.answeredAt));
  const read = steamTrades.fresh(accountId, 'steam-trade-offers', now());
  if (read === null || (sent && !mayShowChange(database, sent.action, read))) {
    const isKnown = sent !== undefined || offerId !== null || toldId !== null;
    return { kind: isKnown ? 'unread' : 'unsent' };
  }

  const message = csfloatOfferMessage(terms.tradeId);
  const isOurs = (one: TradeOfferRow) =>
    one.offer_id === offerId ||
    // One that was known before the send cannot be what the send made.
    (sent && one.message === message && one.first_seen_obs > sent.watermark);
  const matching = offersShown(delivery, read);
  const alive = matching.filter((one) => !isDead(one));
  // A seller whose offer has ended may have made the next one elsewhere, and only the last tells how that went.
  const [offer, ...others] = alive.length > 0 ? alive : matching.filter(isOurs).slice(-1);
  if (offer) return { kind: 'found', read, offers: [offer, ...others] };
  if (!sent) return offerId === null ? { kind: 'unsent' } : { kind: 'unresolved', read };
  // An offer to which Steam gave a number exists, whatever an old page shows.
  const isNumbered = offerId !== null;
  const isAbsent = !isNumbered && sent.action.state !== 'DONE' && read.started_at >= sent.showsBy;
  return { kind: isAbsent ? 'absent' : 'unresolved', read };
}

/** The offers of the sale that a read showed, whoever made them. */
export function offersShown(delivery: Delivery, read: ObservationRow): TradeOfferRow[] {
  const { context, accountId, terms } = delivery;
  const offerId = delivery.hop('CSFLOAT_SEND')?.offer_id ?? null;
  const message = csfloatOfferMessage(terms.tradeId);
  const messageOfAny = csfloatOfferMessage('*');
  const shown = { observationId: read.id, offerId, message, messageOfAny };
  return context.ledger
    .offersOfSale(accountId, terms.tradeId, shown)
    .filter((one) => matchesOffer(delivery, one.offer_id));
}

/** Whether the desk follows an offer, or may have made one that Steam is still to show. */
export function mayBeOut(delivery: Delivery): boolean {
  return delivery.openHop('CSFLOAT_SEND')?.offer_id != null || lastSend(delivery) !== undefined;
}

/** The last attempt to send an offer, unless Steam refused it. */
function lastSend(delivery: Delivery) {
  const { database } = delivery.context;
  const action = delivery.action('CSFLOAT_SEND');
  const attempt = action && database.latestAttempt(action.id);
  if (!action || !attempt || attempt.outcome === 'DEFINITIVELY_REJECTED') return undefined;
  const answeredAt = actionAnsweredAt(database, action);
  const showsBy = offerShownBy(database, action);
  return { action, answeredAt, showsBy, watermark: observationWatermark(attempt) };
}

/**
 * The offer gives the sold item and asks for nothing. What else it gives was sold to the same buyer:
 * CSFloat's own app sends several sales in one offer.
 */
export function matchesOffer(delivery: Delivery, offerId: string): boolean {
  const { context, accountId } = delivery;
  const given = context.steamTrades.offerLines(accountId, offerId, 'GIVE');
  const asked = context.steamTrades.offerLines(accountId, offerId, 'RECEIVE');
  const isUnit = given.every(
    ({ app_id, context_id, quantity }) => app_id === CS2 && context_id === '2' && quantity === 1,
  );
  const others = otherSalesIn(delivery, offerId);
  return (
    isUnit &&
    asked.length === 0 &&
    given.length === others.length + 1 &&
    !others.includes(undefined)
  );
}

/** How the sale of all else that an offer gives stands, as far as it was sold to the same buyer. */
export function otherSalesIn(
  { context, accountId, terms, assetIds }: Delivery,
  offerId: string,
): (ReturnType<typeof standingOf> | undefined)[] {
  return context.steamTrades
    .offerLines(accountId, offerId, 'GIVE')
    .filter(({ asset_id }) => !assetIds.includes(asset_id))
    .map(({ asset_id }) => {
      const sale = context.ledger.saleToSameBuyer(accountId, terms.tradeId, asset_id);
      return sale && standingOf(sale);
    });
}

/** The offer that the open send follows, once Steam has shown it. */
export function followedOffer(delivery: Delivery): TradeOfferRow | undefined {
  const { context, accountId } = delivery;
  return context.steamTrades.offer(accountId, delivery.openHop('CSFLOAT_SEND')?.offer_id ?? '');
}

/** The buyer can take it, now or once its seller has confirmed it. */
export function isCancellable({ status }: TradeOfferRow): boolean {
  return status === 'ACTIVE' || status === 'PENDING_CONFIRMATION';
}

/** It can never move the item. */
export function isDead(offer: TradeOfferRow | undefined): boolean {
  return offer !== undefined && endedOfferStateCodes.includes(offer.state_code);
}
