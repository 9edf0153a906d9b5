import { DAY_MS, isoTime } from '#market/clock.ts';
import { PRICE_ROW_MAX_BIDS } from '#market/source/price-snapshot.ts';
import { inCurrency, type SimulatedPrices } from './prices.ts';
import { type Ladder, type Level, MOST_CENTS, priceAt, salesUntil } from './trading.ts';
import { allWares, luck, seedOf, type Ware, wearFactor } from './wares.ts';

const unitsOf = (levels: Level[]) => levels.reduce((units, [, quantity]) => units + quantity, 0);

export function orderBookDocument(book: Ladder | null, currency: number): object {
  if (!book) return { data: { success: false } };
  const data = {
    amtMaxBuyOrder: book.bids[0]?.[0] ?? null,
    amtMinSellOrder: book.asks[0]?.[0] ?? null,
    eCurrency: currency,
    cBuyOrders: unitsOf(book.bids),
    cSellOrders: unitsOf(book.asks),
    rgCompactBuyOrders: book.bids.flat(),
    rgCompactSellOrders: book.asks.flat(),
  };
  return { data: { success: true, data } };
}

export function historyDocument(ware: Ware | undefined, currency: number, nowMs: number): object {
  const prices = (ware ? salesUntil(ware, nowMs) : []).map(({ time, medianCents, purchases }) => ({
    time,
    price_median: inCurrency(medianCents, currency) / 100,
    purchases,
  }));
  return { data: { ecurrency: currency, prices } };
}

export function ratesDocument({ clock, state }: SimulatedPrices): object {
  return { base: 'USD', as_of: clock.now().toISOString().slice(0, 10), rates: state.rates };
}

/** The maker misses one name in a hundred, so that every desk has some books to read by itself. */
function isInSnapshot(name: string): boolean {
  return luck(seedOf(name), 4) >= 0.01;
}

export function snapshotDocument(prices: SimulatedPrices, atMs: number): object {
  const asOf = isoTime(prices.hourMs());
  const items = [...allWares().values()]
    .filter(({ name }) => isInSnapshot(name))
    .map((ware) => {
      const ladder = prices.ladder(ware.name, atMs, PRICE_ROW_MAX_BIDS);
      const { bids = [], asks = [] } = ladder ?? {};
      return {
        name: ware.name,
        lowest_ask: asks[0]?.[0] ?? null,
        highest_bid: bids[0]?.[0] ?? null,
        ask_units: unitsOf(asks),
        bid_units: unitsOf(bids),
        bids: bids.slice(0, PRICE_ROW_MAX_BIDS),
        as_of: asOf,
        absent: ladder === null,
        median_7d: Math.round(priceAt(ware, atMs - 3 * DAY_MS)),
        median_30d: Math.round(priceAt(ware, atMs - 15 * DAY_MS)),
        volume_30d: null,
      };
    });
  return {
    venue: 'steam',
    currency: 'USD',
    schema: 1,
    generated_at: asOf,
    exported_at: asOf,
    fx_as_of: asOf.slice(0, 10),
    count: items.length,
    items,
  };
}

const VERTICES = 16;
const LISTINGS = 40;
/** Money on CSFloat can be taken out, so things cost less there. */
const VENUE_FACTORS: Record<string, number> = { steam: 1, csfloat: 0.75 };

/** What a thing of this float is worth on a venue, in US cents with a fraction. */
export function fairCents(ware: Ware, venue: string, atMs: number, float?: number): number {
  const cents = priceAt(ware, atMs) * (VENUE_FACTORS[venue] ?? 1);
  if (!ware.floats || float === undefined) return cents;
  // The ware's own price is that of its middle.
  return (cents * wearFactor(float)) / wearFactor((ware.floats.from + ware.floats.to) / 2);
}

/** None for what has no float. */
export function curveDocument(ware: Ware, venue: string, atMs: number): object | null {
  if (!ware.floats) return null;
  const { min, max, from, to } = ware.floats;
  const asOf = isoTime(atMs);
  const pointAt = (share: number, factor: number) => {
    const float = Number((from + (to - from) * share).toFixed(6));
    return [float, Number(((fairCents(ware, venue, atMs, float) * factor) / 100).toFixed(2))];
  };
  const line = (factor: number) =>
    Array.from({ length: VERTICES + 1 }, (_, vertex) => pointAt(vertex / VERTICES, factor));
  const mostPrice = venue === 'steam' ? MOST_CENTS / 100 : Number.POSITIVE_INFINITY;
  // A buy order pays one price up to some float.
  const bids = [0, 1, 2].map((third) => {
    const [end, fairBid] = pointAt((third + 1) / 3, 0.94);
    const price = Math.min(Number(fairBid), mostPrice);
    return [
      [pointAt(third / 3, 1)[0], price],
      [end, price],
    ];
  });
  const seed = seedOf(ware.name + venue);
  const entries = Array.from({ length: LISTINGS }, (_, listing) => {
    const [float, price] = pointAt(luck(seed, listing), 1.04 + 0.5 * luck(seed + 1, listing) ** 2);
    return { id: `${seed >>> 0}${listing}`, float, price };
  }).filter(({ price }) => Number(price) <= mostPrice);
  return {
    venue,
    market_hash_name: ware.name,
    currency: 'USD',
    float_range: { min, max },
    computed_at: asOf,
    fair_price: { vertices: line(1), as_of: asOf },
    lowest_ask: entries.length > 0 ? { vertices: line(1.04), as_of: asOf } : null,
    highest_bid: { segments: bids, as_of: asOf },
    listings: { entries, as_of: asOf },
  };
}
