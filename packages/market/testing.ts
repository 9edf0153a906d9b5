/*
 * Builds small market documents for tests from the few values a test cares about. `bookOf` derives
 * the totals and best prices from its levels, and `priceRowOf` reuses it so that rows and books
 * agree; the times are fixed, which keeps comparisons exact.
 */
import type { CurveDocument } from '#shared/answers/market-data.ts';
import type { CurvePoint } from '#shared/money/prices.ts';
import type { OrderBook } from '#shared/venues/order-book.ts';
import type { PriceRow, PriceSnapshot } from './source/price-snapshot.ts';

type Bids = [priceCents: number, quantity: number][];

/** A book of one listing, or none, and these buy orders. */
export function bookOf(askCents: number | null, levels: Bids = [], currency = 1): OrderBook {
  // The first level is taken as the highest bid without sorting, so list the best price first:
  // [[90, 2], [80, 1]] gives a highest bid of 90 and 3 bid units.
  const bids = levels.map(([priceCents, quantity]) => ({ priceCents, quantity }));
  const asks = askCents === null ? [] : [{ priceCents: askCents, quantity: 1 }];
  return {
    currency,
    highestBidCents: bids[0]?.priceCents ?? null,
    lowestAskCents: askCents,
    bidUnits: bids.reduce((units, { quantity }) => units + quantity, 0),
    askUnits: asks.length,
    bids,
    asks,
    etag: null,
  };
}

export function priceRowOf(name: string, askCents: number | null, levels: Bids = []): PriceRow {
  // `currency`, `asks` and `etag` are taken out so that they do not end up in the row.
  const { currency, asks, etag, ...top } = bookOf(askCents, levels);
  const medians = { median7dCents: null, median30dCents: null, volume30d: null };
  return { name, ...top, asOf: '2026-03-02T11:30:00.000Z', absent: false, ...medians };
}

export function snapshotOf(
  rows: PriceRow[],
  generatedAt = '2026-03-02T12:00:00.000Z',
): PriceSnapshot {
  const times = { generatedAt, exportedAt: generatedAt, fxAsOf: generatedAt.slice(0, 10) };
  return { venue: 'steam', currency: 'USD', schema: 1, ...times, rows };
}

export function curveOf(name: string, vertices: CurvePoint[], currency = 'USD'): CurveDocument {
  return {
    venue: 'steam',
    marketHashName: name,
    currency,
    floatRange: null,
    computedAt: '2026-03-01T00:00:00.000Z',
    fairPrice: { vertices, asOf: null },
    lowestAsk: null,
    highestBid: null,
    listings: [],
    listingsAsOf: null,
  };
}
