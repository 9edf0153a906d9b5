import type { RecordConnection } from '#engine/db/connection.ts';
import { hasEnded, orderByAction, orderByVenueId, steamListing } from '#engine/db/orders/orders.ts';
import { readPriceChangeAnswer } from '#engine/db/orders/price-changes.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import type { OfferStatus } from '#engine/db/schema/alphabets.ts';
import { tradeOffer } from '#engine/db/trades/offers.ts';
import { type ActionRow, action } from '#engine/db/work/actions.ts';
import { latestAttempt } from '#engine/db/work/attempts.ts';
import { step, stepParams } from '#engine/db/work/steps.ts';
import { parseJson } from '#shared/json.ts';
import type { ConfirmParams } from './owed.ts';
import { isOrderOnPhone, requestedConfirmation } from './waits.ts';

/** What the record shows of one confirmation. */
type ConfirmationSighting =
  | { state: 'confirmed' | 'waiting'; observationId: number }
  | { state: 'ended'; observationId: number | null; words: string }
  /** Steam wants another confirmation for the buy order, or still the same one after a press. */
  | { state: 'asked-anew' | 'asked-again' };

type Sighting = ConfirmationSighting | undefined;

/** Nothing while the record shows nothing decisive. `press` is the CONFIRM hop's own action. */
export function sighting(
  record: RecordConnection,
  accountId: string,
  { target, stepId }: ConfirmParams,
  press: ActionRow | undefined,
): Sighting {
  switch (target.kind) {
    case 'SELL_LISTING':
      return listingSighting(record, accountId, target.id);
    case 'TRADE_OFFER':
      return offerSighting(record, accountId, target.id);
    case 'LISTING_PRICE_CHANGE':
      return priceChangeSighting(record, accountId, target.id, stepId);
    case 'BUY_ORDER':
      return buyOrderSighting(record, accountId, target.id, stepId, press);
  }
}

const confirmed = (observationId: number | null): Sighting =>
  observationId === null ? undefined : { state: 'confirmed', observationId };

const ended = (observationId: number | null, words: string): Sighting => ({
  state: 'ended',
  observationId,
  words,
});

/** Only the latest complete walk can say that something still waits. */
function waiting(
  record: RecordConnection,
  accountId: string,
  surface: string,
  lastSeen: number | null,
): Sighting {
  const latest = latestCompleteObservation(record, accountId, surface);
  return latest?.id === lastSeen ? { state: 'waiting', observationId: lastSeen } : undefined;
}

function listingSighting(record: RecordConnection, accountId: string, listingId: string): Sighting {
  const listing = orderByVenueId(record, accountId, 'steam', listingId);
  if (listing?.last_seen_obs == null) return undefined;
  const { state, gone_obs: gone, last_seen_obs: lastSeen } = listing;
  if (state === 'ENDED_FILLED') return confirmed(lastSeen);
  if (hasEnded(listing)) {
    return ended(gone ?? lastSeen, 'The listing ended before it was confirmed');
  }
  if (gone !== null) return undefined;
  if (state === 'OPEN' || state === 'OPEN_UNTRANSACTABLE') return confirmed(lastSeen);
  if (state !== 'PENDING_EXTERNAL') return undefined;
  return waiting(record, accountId, 'steam-market', lastSeen);
}

/** The other side has, or had, the offer before it. */
const REACHED_PARTNER: readonly OfferStatus[] = [
  'ACTIVE',
  'ACCEPTED',
  'DECLINED',
  'COUNTERED',
  'ESCROW',
];

function offerSighting(record: RecordConnection, accountId: string, offerId: string): Sighting {
  const offer = tradeOffer(record, accountId, offerId);
  if (offer === undefined || offer.status === 'UNKNOWN') return undefined;
  const { status, last_seen_obs: lastSeen } = offer;
  if (REACHED_PARTNER.includes(status)) return confirmed(lastSeen);
  if (status === 'PENDING_CONFIRMATION') {
    return waiting(record, accountId, 'steam-trade-offers', lastSeen);
  }
  const how = status.toLowerCase().replaceAll('_', ' ');
  return ended(lastSeen, `The offer ended (${how}) before it was confirmed`);
}

function owedWork(record: RecordConnection, stepId: string) {
  const hop = step(record, stepId);
  const sent = hop?.action_id == null ? undefined : action(record, hop.action_id);
  return hop && sent && { hop, sent };
}

function priceChangeSighting(
  record: RecordConnection,
  accountId: string,
  listingId: string,
  stepId: string,
): Sighting {
  const walk = latestCompleteObservation(record, accountId, 'steam-market');
  const work = owedWork(record, stepId);
  if (work === undefined) return walk && ended(walk.id, 'The price change it confirms is gone');
  const { hop, sent: change } = work;
  const decidedBy = change.resolved_by_obs ?? hop.observation_id;
  if (change.state === 'DONE') return confirmed(decidedBy);
  if (change.state === 'FAILED' || hop.state === 'FAILED' || hop.state === 'STOPPED') {
    const observationId = decidedBy ?? walk?.id;
    const words = hop.reason ?? change.error ?? 'The price change ended before it was confirmed';
    return observationId === undefined ? undefined : ended(observationId, words);
  }
  const answer = readPriceChangeAnswer(parseJson(latestAttempt(record, change.id)?.response_ref));
  const oldCents = answer.priceReceiveCents ?? stepParams(hop)?.fromPriceCents;
  const listing = steamListing(record, accountId, listingId);
  if (listing?.gone_obs !== null || listing.price_cents !== oldCents) return undefined;
  return waiting(record, accountId, 'steam-market', listing.last_seen_obs);
}

function buyOrderSighting(
  record: RecordConnection,
  accountId: string,
  confirmationId: string,
  stepId: string,
  press: ActionRow | undefined,
): Sighting {
  const create = owedWork(record, stepId)?.sent;
  if (create === undefined) return ended(null, 'The buy order it confirms is gone');
  // An order that was bought up before any walk saw it was confirmed all the same.
  const boughtUp = create.state === 'DONE' ? create.resolved_by_obs : null;
  const shown = orderByAction(record, accountId, create.id)?.first_seen_obs ?? boughtUp;
  if (shown !== null) return confirmed(shown);
  if (create.state === 'DONE' || create.state === 'FAILED') {
    const words = create.error ?? 'The buy order ended before it was confirmed';
    return ended(create.resolved_by_obs, words);
  }
  if (!isOrderOnPhone(create)) return undefined;
  if ((requestedConfirmation(record, create.id) ?? confirmationId) !== confirmationId) {
    return { state: 'asked-anew' };
  }
  const pressedAt = press && latestAttempt(record, press.id)?.finished_at;
  const postedAt = latestAttempt(record, create.id)?.started_at;
  return pressedAt && postedAt && postedAt >= pressedAt ? { state: 'asked-again' } : undefined;
}
