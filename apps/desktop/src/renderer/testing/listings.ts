import type { ItemWatchAnswer, StoredCurve } from '#shared/answers/market-data.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { buyerPaysFor } from '#shared/money/fees.ts';
import type { CurvePoint } from '#shared/money/prices.ts';
import type { HoldingRow } from '../inventory/holding.ts';
import { holding } from '../inventory/testing.ts';
import { grouped } from '../lib/grouped.ts';
import { feeTermsNow } from '../lib/money/fee-terms.ts';
import type { ListingRow } from '../markets/listings/listing.ts';
import { pageOf } from './holdings.ts';
import type { StandInAnswers } from './stand-in.ts';

const SEEN_AT = new Date(Date.now() - 3 * 3_600_000).toISOString();

/** A live Steam listing of an item, which pays its seller 10.00. */
export function listing(changes: Partial<ListingRow> = {}, item = holding()): ListingRow {
  const onCsfloat = changes.venue === 'CSFLOAT';
  return {
    ...item,
    venue: 'STEAM',
    listingId: `listing-${item.localId}`,
    hashName: item.marketHashName,
    state: onCsfloat ? 'listed' : 'ACTIVE',
    buyerPriceCents: 1150,
    receiveCents: onCsfloat ? null : 1000,
    currency: 1,
    holdUntil: null,
    awaitingConfirmation: 0,
    isItemGone: 0,
    isAuction: 0,
    createdAt: onCsfloat ? SEEN_AT : null,
    firstSeenAt: SEEN_AT,
    observedAt: SEEN_AT,
    observationComplete: 1,
    lastPriceChangeAt: null,
    nextPriceChangeAt: null,
    repriceReadyAt: null,
    authority: 'HUMAN',
    pendingPriceChange: null,
    ...changes,
  };
}

/** Listings of these items, in every state that a tile tells apart. */
export function listingsOfAllKinds(items: readonly HoldingRow[]): ListingRow[] {
  const pending = { receiveCents: 900, buyerCents: 1035, askedAt: SEEN_AT };
  const kinds: Partial<ListingRow>[] = [
    {},
    { venue: 'CSFLOAT', receiveCents: null },
    { state: 'PENDING_CONFIRMATION', awaitingConfirmation: 1 },
    { repriceReadyAt: new Date(Date.now() + 245_000).toISOString() },
    { pendingPriceChange: { ...pending, confirmBy: 'phone' } },
    { localId: null },
  ];
  return items.map((item, index) => {
    const receiveCents = 1000 + index * 3733;
    const buyerPriceCents = buyerPaysFor('steam', receiveCents, feeTermsNow(1));
    return listing({ receiveCents, buyerPriceCents, ...kinds[index % kinds.length] }, item);
  });
}

/** What an engine with these listings answers; of the chips it knows the listing's id alone. */
export function engineListing(rows: readonly ListingRow[]): StandInAnswers {
  const matching = (accountIds: readonly string[], filter: ListingFilter = {}) =>
    rows.filter(
      (row) =>
        accountIds.includes(row.accountId) &&
        (filter.venue ?? row.venue) === row.venue &&
        (filter.state ?? row.state) === row.state &&
        (filter.search?.includes(row.listingId) ?? true) &&
        (filter.holdings?.some(({ localId }) => localId === row.localId) ?? true),
    );
  return {
    'listings.page': ({ accountIds, filter, pageSize = 100, cursor }) =>
      pageOf(matching(accountIds, filter), pageSize, cursor),
    'listings.summary': ({ accountIds, filter }) => ({
      accountIds,
      money: [],
      states: grouped(
        matching(accountIds, { search: filter?.search }),
        ({ venue, state }) => `${venue} ${state}`,
      ).flatMap(([, [first, ...others]]) =>
        first ? { venue: first.venue, state: first.state, listings: others.length + 1 } : [],
      ),
      coverage: [],
    }),
  };
}

/** A book that was just read, with its bids as pairs of a price and a quantity. */
export function bookQuote(
  bids: readonly (readonly [number, number])[],
  lowestAskCents: number | null,
  currency = 1,
): ItemWatchAnswer {
  return {
    book: {
      name: '',
      observedAt: new Date().toISOString(),
      currency,
      highestBidCents: bids[0]?.[0] ?? null,
      lowestAskCents,
      bidUnits: bids.length,
      askUnits: 1,
      bids: bids.map(([priceCents, quantity]) => ({ priceCents, quantity })),
      asks: [],
      etag: null,
    },
    status: null,
    own: true,
    converted: { bid: null, mid: null, ask: null },
  };
}

export function fairCurve(vertices: CurvePoint[]): StoredCurve {
  const doc = {
    venue: 'csfloat' as const,
    marketHashName: '',
    currency: 'USD',
    floatRange: null,
    computedAt: null,
    fairPrice: { vertices, asOf: null },
    lowestAsk: null,
    highestBid: null,
    listings: [],
    listingsAsOf: null,
  };
  return { venue: 'csfloat', name: '', fetchedAt: SEEN_AT, etag: null, doc };
}
