import { asksToConfirm } from '../accounts.ts';
import { isFreeItem } from '../items.ts';
import { RESULT } from '../results.ts';
import type { SimulatedMarket } from './market.ts';
import {
  type BuyRequest,
  type BuyTerms,
  type MarketAccount,
  priceStepsOf,
  unitsLeft,
} from './state.ts';

// What Steam does with each change that an account asks for, and what it answers.

export interface Reply {
  status: number;
  body: unknown;
}

/** Buy orders together may ask for so many times the wallet. */
const ORDERS_PER_WALLET = 10;
const CONFIRMED_BY = { email: 1, phone: 2 };
/** So many purchases may be tried in five minutes without confirming one. */
const UNCONFIRMED_PURCHASES = 5;
const PURCHASES_REST_MS = 5 * 60_000;

/** A refused sale comes with any of these, whatever the reason. */
const REFUSED_WITH = [502, 200, 400];

/** Of every so many changes that an account asks for, Steam puts a few in a row off. */
const ROUND = 25;
const PUT_OFF_FROM = 16;
const PUT_OFF_SALES = [
  'You cannot sell any items until your previous action completes.',
  'There was a problem listing your item. Refresh the page and try again.',
  "We were unable to contact the game's item server. The game's item server may be down or Steam may be experiencing temporary connectivity issues. Your listing has not been created. Refresh the page and try again.",
];
const PUT_OFF_PRICES = [RESULT.busy, RESULT.blocked, RESULT.readOnly];

/** The answer to the next change of a kind, where it is one that Steam puts off. */
function putOff<Answer>(
  { asked, isGoodDay }: MarketAccount,
  kind: keyof MarketAccount['asked'],
  answers: readonly Answer[],
): Answer | undefined {
  asked[kind] += 1;
  return isGoodDay ? undefined : answers[(asked[kind] % ROUND) - PUT_OFF_FROM];
}

const ok = (body: unknown): Reply => ({ status: 200, body });
const refusal = (success: number, message: string) => ok({ success, message });

export function sellItem(
  market: SimulatedMarket,
  accountName: string,
  assetId: string,
  priceCents: number,
): Reply {
  const status = REFUSED_WITH[Number(assetId) % REFUSED_WITH.length] ?? 502;
  const notListed = (message: string): Reply => ({ status, body: { success: false, message } });
  const account = market.account(accountName);
  const { wallet, confirms } = account;
  const { items } = market.steam.account(accountName);
  const item = items.find(({ id, casketId }) => id === assetId && casketId === null);
  if (!item || !isFreeItem(item, market.nowMs())) {
    return notListed(
      'The item specified is no longer in your inventory or is not allowed to be traded on the Community Market.',
    );
  }
  if (market.listings(accountName).some((listing) => listing.assetId === assetId)) {
    return notListed(
      'You already have a listing for this item pending confirmation. Please confirm or cancel the existing listing.',
    );
  }
  const later = putOff(account, 'sales', PUT_OFF_SALES);
  if (later !== undefined) return notListed(later);
  const waiting = market.listings(accountName).filter(({ state }) => state === 'to-confirm');
  if (waiting.length >= account.mostToConfirm) {
    return notListed(
      'You have too many listings pending confirmation. Please confirm or cancel some before attempting to list more.',
    );
  }
  if (!(priceCents >= priceStepsOf(wallet).leastCents)) {
    return notListed('There was a problem listing your item. Refresh the page and try again.');
  }
  if (wallet.balanceCents + priceCents > wallet.maxBalanceCents) {
    return notListed(
      'The price entered plus the sum of outstanding listings would exceed the maximum wallet balance.',
    );
  }
  const waits = confirms.listings;
  market.list(accountName, { assetId, priceCents, state: waits ? 'to-confirm' : 'active' });
  return ok({
    success: true,
    requires_confirmation: Number(waits),
    ...(waits && asksToConfirm(market.steam.account(accountName))),
  });
}

/** Steam says the same whether or not there was such a listing. */
export function removeListing(
  market: SimulatedMarket,
  accountName: string,
  listingId: string,
): Reply {
  if (market.listings(accountName).some(({ id }) => id === listingId)) {
    market.delist(accountName, listingId);
  }
  return ok([]);
}

/** The first code says that the request was heard, the second what became of it. */
export function updatePrice(
  market: SimulatedMarket,
  accountName: string,
  [listingId, priceCents, currencyCode]: unknown[],
): Reply {
  const account = market.account(accountName);
  const { wallet, confirms } = account;
  const heard = (eUpdateResult: number, rest: object = {}) =>
    ok({ data: { eResult: RESULT.ok, eUpdateResult, ...rest } });
  const listing = market.listings(accountName).find(({ id }) => id === listingId);
  const { currency } = listing ?? wallet;
  if (typeof priceCents !== 'number' || currencyCode !== 2000 + currency) {
    return ok({ data: { eResult: RESULT.invalidParameter } });
  }
  if (!listing) return heard(RESULT.fail);
  if (listing.state !== 'active') return heard(RESULT.invalidState);
  if (account.pricesRefused !== undefined) return heard(account.pricesRefused);
  const later = putOff(account, 'prices', PUT_OFF_PRICES);
  if (later !== undefined) return heard(later);
  if (wallet.balanceCents + priceCents > wallet.maxBalanceCents) return heard(RESULT.walletLimit);
  if (priceCents < priceStepsOf(wallet).leastCents) return heard(RESULT.invalidParameter);
  const cooldownMs = listing.cooldownUntilMs - market.nowMs();
  if (cooldownMs > 0) {
    return heard(RESULT.rateLimited, { csecCooldown: Math.ceil(cooldownMs / 1000) });
  }
  if (priceCents >= listing.priceCents || confirms.lowerPrices === null) {
    market.reprice(accountName, listing.id, priceCents);
    return heard(RESULT.ok, { nPrice: listing.priceCents, bRequiresConfirmation: false });
  }
  const answer = heard(RESULT.ok, {
    // The price in effect, which is still the old one.
    nPrice: listing.priceCents,
    bRequiresConfirmation: true,
    eConfirmationMethod: CONFIRMED_BY[confirms.lowerPrices],
  });
  listing.pendingPriceCents = priceCents;
  market.startCooldown(listing);
  market.onWaiting(accountName, { kind: 'LISTING_PRICE_CHANGE', id: listing.id });
  return answer;
}

export function discardPriceChange(
  market: SimulatedMarket,
  accountName: string,
  [listingId]: unknown[],
): Reply {
  const listing = market.listings(accountName).find(({ id }) => id === listingId);
  if (listing?.pendingPriceCents == null) return ok({ data: RESULT.fail });
  listing.pendingPriceCents = null;
  return ok({ data: RESULT.ok });
}

export function createBuyOrder(
  market: SimulatedMarket,
  accountName: string,
  form: URLSearchParams,
): Reply {
  const { wallet, confirms, buyRequests } = market.account(accountName);
  const quantity = Number(form.get('quantity'));
  const totalCents = Number(form.get('price_total'));
  const hashName = form.get('market_hash_name') ?? '';
  const terms = { hashName, quantity, priceCents: Math.floor(totalCents / quantity) };
  const standing = market.buyOrders(accountName);
  const earlier = buyRequests.find(
    (request) => request.confirmationId === form.get('confirmation') && isFor(request, terms),
  );
  const { leastCents, stepCents } = priceStepsOf(wallet);
  const isPrice = terms.priceCents >= leastCents && terms.priceCents % stepCents === 0;
  if (!isPrice || Number(form.get('currency')) !== wallet.currency) {
    return refusal(
      RESULT.invalidParameter,
      'Sorry! We had trouble hearing back from the Steam servers about your order. Double check whether or not your order has actually been created or filled. If not, then please try again later.',
    );
  }
  if (earlier?.state === 'placed' || standing.some((order) => order.hashName === hashName)) {
    return refusal(RESULT.duplicateRequest, 'You already have an active buy order for this item.');
  }
  if (totalCents > wallet.balanceCents) {
    return refusal(RESULT.insufficientFunds, 'You do not have enough funds in your wallet.');
  }
  const askedCents = standing.reduce((sum, order) => sum + order.priceCents * unitsLeft(order), 0);
  if (askedCents + totalCents > ORDERS_PER_WALLET * wallet.balanceCents) {
    return refusal(RESULT.limitExceeded, 'Your buy orders would exceed ten times your wallet.');
  }
  if (earlier?.state === 'confirmed') earlier.state = 'placed';
  else if (earlier?.state === 'waiting') return askToConfirm(earlier);
  else if (confirms.buyOrders) {
    const askedMs = market.nowMs();
    const tried = buyRequests.filter(
      (one) => one.state === 'waiting' && one.askedMs > askedMs - PURCHASES_REST_MS,
    );
    if (tried.length >= UNCONFIRMED_PURCHASES) {
      return refusal(
        RESULT.rateLimited,
        'You have tried too many purchases without confirmation. Please wait a few minutes before trying again.',
      );
    }
    const confirmationId = market.nextId('confirmation');
    const request: BuyRequest = { ...terms, confirmationId, askedMs, state: 'waiting' };
    buyRequests.push(request);
    market.onWaiting(accountName, { kind: 'BUY_ORDER', id: confirmationId });
    return askToConfirm(request);
  }
  return ok({ success: RESULT.ok, buy_orderid: market.placeBuyOrder(accountName, terms).id });
}

function isFor(request: BuyRequest, { hashName, priceCents, quantity }: BuyTerms): boolean {
  return (
    request.hashName === hashName &&
    request.priceCents === priceCents &&
    request.quantity === quantity
  );
}

function askToConfirm({ confirmationId }: BuyRequest): Reply {
  const confirmation = { confirmation_id: confirmationId };
  return { status: 406, body: { need_confirmation: true, confirmation, success: RESULT.pending } };
}

export function cancelBuyOrder(
  market: SimulatedMarket,
  accountName: string,
  buyOrderId: string,
): Reply {
  if (!market.buyOrders(accountName).some(({ id }) => id === buyOrderId)) {
    return ok({ success: RESULT.duplicateRequest });
  }
  market.cancelBuyOrder(accountName, buyOrderId);
  return ok({ success: RESULT.ok });
}
