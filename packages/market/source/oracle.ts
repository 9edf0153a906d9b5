/*
 * Stands in for the live market with answers from a seed, so that a desk can run without a
 * network. `MarketOracle` turns the seed into entries that say how a read should end: with a
 * value, as absent, with a status or with a failed transport. `MarketOracleSource` looks the entry
 * up at each call and shapes it like a real client's answer, so a change to the oracle shows in
 * the next read. Books and histories without an entry are made up, unless the seed is strict.
 */
import { readFileSync } from 'node:fs';
import type { CurveDocument, CurveVenue, PriceHistory } from '#shared/answers/market-data.ts';
import { isObject } from '#shared/json.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import { type OrderBook, unknown } from '#shared/venues/order-book.ts';
import type { PriceSnapshot } from './price-snapshot.ts';
import type { MarketAnswer, MarketSource } from './source.ts';

/** A made-up market, for a desk without a network. Its values are taken as they are. */
export interface MarketSeed {
  /** A name without an entry has no market, in place of a made-up one. */
  strict?: boolean;
  currency?: number;
  books?: Record<string, OrderBook>;
  /** Books that are answered in turn. */
  cycles?: Record<string, OrderBook[]>;
  histories?: Record<string, PriceHistory>;
  /** By venue and name, joined by a colon. */
  curves?: Record<string, CurveDocument>;
  /**
   * Wins over an entry in `books` for the same name, but not over one in `cycles`.
   */
  absent?: string[];
  /**
   * Null means that there are no rates; left out, the default ones apply.
   */
  fx?: FxRates | null;
  prices?: PriceSnapshot;
  /**
   * Counts only when `prices` is left out.
   */
  pricesStatus?: number;
  /** By account and name. */
  accountBooks?: Record<string, Record<string, OrderBook>>;
}

/**
 * Null covers a file that cannot be read, text that is not JSON and JSON that is no object. The
 * fields themselves are not checked.
 */
export function readSeed(file: string): MarketSeed | null {
  try {
    const seed: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isObject(seed) ? seed : null;
  } catch {
    return null;
  }
}

type OracleEntry<Value> =
  | { kind: 'value'; value: Value }
  | { kind: 'absent' }
  | { kind: 'status'; status: number }
  | { kind: 'transport' };

/**
 * Has the shape of both an entry and a parsed result, so `#answer` can pass it on as it is.
 */
const ABSENT = { kind: 'absent' } as const;

const DEFAULT_FX: FxRates = {
  base: 'USD',
  asOf: '2026-10-13',
  stale: false,
  rates: { USD: 1, AUD: 1.5, EUR: 0.9, GBP: 0.8, JPY: 150 },
};

function entryOf<Value>(value: Value): OracleEntry<Value> {
  return { kind: 'value', value };
}

function entriesOf<Value>(values: Record<string, Value> | undefined) {
  return new Map(Object.entries(values ?? {}).map(([key, value]) => [key, entryOf(value)]));
}

/** What the made-up market holds. */
export class MarketOracle {
  readonly books: Map<string, OracleEntry<OrderBook>>;
  /**
   * `next` counts the reads so far and is never reset.
   */
  readonly cycles = new Map<string, { books: OrderBook[]; next: number }>();
  readonly histories: Map<string, OracleEntry<PriceHistory>>;
  readonly curves: Map<string, OracleEntry<CurveDocument>>;
  readonly defaultCurrency: number;
  readonly strict: boolean;
  fx: OracleEntry<FxRates>;
  prices: OracleEntry<PriceSnapshot> | null = null;
  /**
   * Only reported in the answers; no read waits for it.
   */
  latencyMs = 5;

  constructor(seed: MarketSeed) {
    this.strict = seed.strict === true;
    this.defaultCurrency = seed.currency ?? 21;
    this.books = entriesOf(seed.books);
    for (const [name, books] of Object.entries(seed.cycles ?? {})) {
      // With no books the remainder in `book` would be NaN, and the name would quietly fall
      // through to its other entries.
      if (books.length === 0) throw new Error('a cycle needs at least one book');
      this.cycles.set(name, { books, next: 0 });
    }
    this.histories = entriesOf(seed.histories);
    this.curves = entriesOf(seed.curves);
    // After the books are filled in, so that absence replaces a book of the same name.
    for (const name of seed.absent ?? []) this.books.set(name, ABSENT);
    // Null has to be told apart first, because `??` would give it the default rates as well.
    this.fx = seed.fx === null ? ABSENT : entryOf(seed.fx ?? DEFAULT_FX);
    if (seed.prices) this.prices = entryOf(seed.prices);
    else if (seed.pricesStatus) this.prices = { kind: 'status', status: seed.pricesStatus };
  }

  /**
   * Derived from the name alone, so a name has the same book at every read and in every run. For
   * 'A', with code 65, the hash is 7 * 31 + 65 = 282, the ask 100 + 282 = 382 and the bid 382 - 1
   * - 2 = 379.
   */
  syntheticBook(name: string): OrderBook {
    let hash = 7;
    // The remainder at each step keeps the hash under 100,000, so long names stay within exact
    // whole numbers.
    for (const character of name) hash = (hash * 31 + character.charCodeAt(0)) % 100_000;
    const ask = 100 + (hash % 5000);
    // The bid is 1 to 40 cents under the ask, so the book never crosses. It cannot fall below 99
    // either, since 5000 is a multiple of 40.
    const bid = ask - 1 - (hash % 40);
    // The totals must agree with the levels listed: 10 + 20 bid units are 30, and 2 + 10 ask units
    // are 12.
    return {
      currency: this.defaultCurrency,
      highestBidCents: bid,
      lowestAskCents: ask,
      bidUnits: 30,
      askUnits: 12,
      bids: [
        { priceCents: bid, quantity: 10 },
        { priceCents: bid - 1, quantity: 20 },
      ],
      asks: [
        { priceCents: ask, quantity: 2 },
        { priceCents: ask + 1, quantity: 10 },
      ],
      etag: `oracle-${hash}`,
    };
  }

  /**
   * The same for every name: 30 points, a day apart in seconds, whose median climbs from 1000 to
   * 1290 cents.
   */
  syntheticHistory(): PriceHistory {
    const points = Array.from({ length: 30 }, (_, day) => ({
      time: 1_760_000_000 + day * 86_400,
      medianCents: 1000 + 10 * day,
      purchases: 5,
    }));
    return { currency: this.defaultCurrency, points };
  }
}

/** Answers every market read from the made-up market. */
export class MarketOracleSource implements MarketSource {
  readonly #world: MarketOracle;

  constructor(world: MarketOracle) {
    this.#world = world;
  }

  async book(name: string) {
    const { cycles, books, strict } = this.#world;
    const cycle = cycles.get(name);
    // The count goes up with each read and the remainder wraps it: two books are answered as
    // first, second, first.
    const inTurn = cycle?.books[cycle.next++ % cycle.books.length];
    if (inTurn) return this.#answer(entryOf(inTurn));
    return this.#answer(
      books.get(name) ?? (strict ? ABSENT : entryOf(this.#world.syntheticBook(name))),
    );
  }

  async history(name: string) {
    const { histories, strict } = this.#world;
    return this.#answer(
      histories.get(name) ?? (strict ? ABSENT : entryOf(this.#world.syntheticHistory())),
    );
  }

  async fx() {
    return this.#answer(this.#world.fx);
  }

  async curve(venue: CurveVenue, name: string, bearer: string, etag: string | null) {
    if (bearer === '') return this.#answer<CurveDocument>({ kind: 'status', status: 401 });
    // Curves are not made up: one without an entry is absent even when the seed is not strict.
    const entry = this.#world.curves.get(`${venue}:${name}`) ?? ABSENT;
    return this.#tagged(entry, ({ computedAt }) => `"oracle-curve-${computedAt ?? ''}"`, etag);
  }

  async prices({ etag }: { etag: string | null }) {
    const { prices } = this.#world;
    // `#answer` gives an absent entry the status 200, so the 404 is laid over it here.
    if (!prices) return { ...this.#answer<PriceSnapshot>(ABSENT), status: 404 };
    return this.#tagged(prices, ({ generatedAt }) => `"oracle-prices-${generatedAt}"`, etag);
  }

  /**
   * Plays the server's part in a conditional read: a caller that already knows the tag gets a 304
   * without the value. The tag comes from the document's own timestamp, so a value changed under
   * the same timestamp still counts as known. Entries without a value carry no tag.
   */
  #tagged<Value>(
    entry: OracleEntry<Value>,
    tagOf: (value: Value) => string,
    known: string | null,
  ): MarketAnswer<Value> {
    if (entry.kind !== 'value') return this.#answer(entry);
    const etag = tagOf(entry.value);
    return { ...this.#answer(etag === known ? { kind: 'status', status: 304 } : entry), etag };
  }

  #answer<Value>(entry: OracleEntry<Value>): MarketAnswer<Value> {
    const rest = { latencyMs: this.#world.latencyMs, etag: null, retryAfterSeconds: null };
    switch (entry.kind) {
      case 'value':
        return { parsed: { kind: 'ok', value: entry.value }, status: 200, ...rest };
      case 'absent':
        // The request itself succeeded; it is the item that has no market.
        return { parsed: ABSENT, status: 200, ...rest };
      case 'status':
        return { parsed: unknown(`HTTP ${entry.status}`), status: entry.status, ...rest };
      case 'transport':
        // A null status is also what the live client gives when no response could be read.
        return { parsed: unknown('transport: oracle'), status: null, ...rest };
    }
  }
}
