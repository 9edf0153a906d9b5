import type { CollectionTile, SkinTile } from '#shared/answers/catalogue.ts';
import type {
  CurveDocument,
  HistoryPoint,
  ItemPageAnswer,
  ItemWatchAnswer,
  ObservedBook,
} from '#shared/answers/market-data.ts';
import type { CurvePoint } from '#shared/money/prices.ts';
import { WEAR_BANDS, wearOfName } from '../items/charts/wears.ts';
import { withoutWear } from '../lib/words/items.ts';
import { picture } from './item-fixtures.ts';
import type { StandInAnswers } from './stand-in.ts';

const CLASSIFIED = { id: 'classified', name: 'Classified', colour: '#d32ce6' };
const imageUrl = picture(CLASSIFIED.colour);

type Level = [priceCents: number, quantity: number];

export function orderBook(
  asks: Level[],
  bids: Level[],
  changes: Partial<ObservedBook> = {},
): ObservedBook {
  const levels = (side: Level[]) =>
    side.map(([priceCents, quantity]) => ({ priceCents, quantity }));
  const units = (side: Level[]) => side.reduce((sum, [, quantity]) => sum + quantity, 0);
  return {
    name: 'AK-47 | Redline (Field-Tested)',
    observedAt: new Date().toISOString(),
    currency: 1,
    lowestAskCents: asks[0]?.[0] ?? null,
    highestBidCents: bids[0]?.[0] ?? null,
    askUnits: units(asks),
    bidUnits: units(bids),
    asks: levels(asks),
    bids: levels(bids),
    etag: null,
    ...changes,
  };
}

export function quoteOf(
  book: ObservedBook | null,
  kind: 'ok' | 'absent' | 'unknown' = 'ok',
): ItemWatchAnswer {
  return {
    book,
    status: { name: '', kind, lastAttempt: '', attempts: 0, notBefore: null, detail: null },
    own: false,
    converted: { mid: null, ask: null, bid: null },
  };
}

export function itemPageOf(
  book: ObservedBook | null,
  changes: Partial<ItemPageAnswer> = {},
): ItemPageAnswer {
  return {
    ...quoteOf(book),
    name: book?.name ?? '',
    holdings: [],
    daily: [],
    base: 'USD',
    ...changes,
  };
}

/** Between 0 and 1, and the same for the same number. */
const scatter = (seed: number) => (Math.abs(Math.sin(seed * 12.9898)) * 43_758.5453) % 1;

/** Sales up to the last full hour, this many seconds apart. */
export function sales(count: number, stepS: number): HistoryPoint[] {
  const end = Math.floor(Date.now() / 3_600_000) * 3600;
  return Array.from({ length: count }, (_, index) => ({
    time: end - (count - 1 - index) * stepS,
    medianCents: Math.round(2400 + 600 * Math.sin((9 * index) / count) + 90 * scatter(index)),
    purchases: 5 + Math.round(40 * scatter(index + 0.5)),
  }));
}

/** The curve of one wear of a skin whose price falls with its float. */
export function curveOf(name: string, listings = 40): CurveDocument {
  const { lo = 0, hi = 1 } = WEAR_BANDS.find(({ code }) => code === wearOfName(name)) ?? {};
  const fairAt = (float: number) => 12 + 3 / (float + 0.02);
  const line = (factor: number) =>
    Array.from({ length: 21 }, (_, step): CurvePoint => {
      const float = lo + ((hi - lo) * step) / 20;
      return [float, fairAt(float) * factor];
    });
  return {
    venue: 'steam',
    marketHashName: name,
    currency: 'USD',
    floatRange: { min: 0, max: 1 },
    computedAt: new Date().toISOString(),
    fairPrice: { vertices: line(1), asOf: null },
    lowestAsk: { vertices: line(1.06), asOf: null },
    highestBid: { segments: [line(0.9).slice(0, 8), line(0.9).slice(12)], asOf: null },
    listings: Array.from({ length: listings }, (_, index) => {
      const float = lo + (hi - lo) * scatter(index + lo);
      return { id: String(index), float, price: fairAt(float) * (1.06 + scatter(index + 7) ** 3) };
    }),
    listingsAsOf: null,
  };
}

export function collectionTile(
  name: string,
  changes: Partial<CollectionTile> = {},
): CollectionTile {
  return {
    id: name,
    name,
    imageUrl,
    skins: 180,
    releaseDate: '2024-03-05',
    kind: 'collection',
    ...changes,
  };
}

/** A shell whose every collection holds the same 180 skins, each with a market and five curves. */
export function itemMarket(history = sales(900, 86_400), listings = 40): StandInAnswers {
  const collection = collectionTile('The Phoenix Collection');
  const skins: SkinTile[] = Array.from({ length: collection.skins }, (_, index) => ({
    name: `AK-47 | Finish ${index + 1}`,
    category: 'Rifle',
    rarity: CLASSIFIED,
    imageUrl,
  }));
  const side = (best: number, step: number) =>
    Array.from({ length: 14 }, (_, at): Level => [best + at * step, 1 + ((at * 7) % 23)]);
  const book = (name: string) => orderBook(side(2690, 7), side(2610, -9), { name });
  const fetchedAt = new Date().toISOString();
  return {
    'catalogue.collections': () => [collectionTile('Dreams Case', { kind: 'case' }), collection],
    'catalogue.skins': ({ offset = 0, limit = 50 }) => ({
      total: skins.length,
      skins: skins.slice(offset, offset + limit),
      next: offset + limit < skins.length ? offset + limit : null,
    }),
    'item.page': ({ name }) => itemPageOf(book(name)),
    'item.watch': ({ name }) => quoteOf(book(name)),
    'item.prices': ({ names }) =>
      Object.fromEntries(
        names.map((name) => [
          name,
          { cents: 2650, currency: 1, basis: 'mid', observedAt: new Date().toISOString() },
        ]),
      ),
    'item.history': ({ name }) => ({ name, fetchedAt, currency: 1, points: history }),
    'item.curve': ({ name, venue = 'steam' }) => ({
      venue,
      name,
      fetchedAt,
      etag: null,
      doc: { ...curveOf(name, listings), venue },
    }),
    'item.variants': ({ name }) => ({
      base: withoutWear(name),
      skin: withoutWear(name),
      known: true,
      category: 'Rifle',
      rarity: CLASSIFIED,
      imageUrl,
      marketable: true,
      minFloat: 0,
      maxFloat: 1,
      collection,
      qualities: [],
      variants: WEAR_BANDS.map(({ code, label }) => ({
        name: `${withoutWear(name)} (${label})`,
        tier: code,
        label,
        held: 0,
      })),
    }),
  };
}
