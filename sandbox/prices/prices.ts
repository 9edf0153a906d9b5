import type { Clock } from '#engine/kernel/clock.ts';
import { HOUR_MS } from '#market/clock.ts';
import { currencyById } from '#shared/money/currencies.ts';
import { type Ladder, type Level, ladderAt } from './trading.ts';
import { allWares } from './wares.ts';

const BOOK_DEPTH = 40;

/** What was arranged of the prices. Plain data, so that it outlives a restart. */
export interface PricesState {
  /** Books that stand as they are, in US cents. Null: Steam has no market for the name. */
  books: Record<string, Ladder | null>;
  /** All other books stay as they were at this moment. */
  heldAtMs: number | null;
  /** The moment whose books the last snapshot that somebody fetched has. */
  snapshotAtMs: number | null;
  /** The currency of the place that a visitor seems to be in. */
  visitorCurrency: number;
  /** Steam goes by that place for signed-in accounts too. */
  followsEgress: boolean;
  /** Units for one US dollar, as the maker publishes them. */
  rates: Record<string, number>;
}

/** What Steam converts by. */
// biome-ignore format: a table
const RATES: Readonly<Record<string, number>> = {
  USD: 1, GBP: 0.8, EUR: 0.9, CHF: 0.85, RUB: 90, PLN: 3.9, BRL: 5.5, JPY: 150, NOK: 10.6,
  IDR: 16_000, MYR: 4.4, PHP: 57, SGD: 1.3, THB: 34, VND: 25_000, KRW: 1380, TRY: 40, UAH: 41,
  MXN: 19, CAD: 1.4, AUD: 1.5, NZD: 1.7, CNY: 7.2, INR: 85, CLP: 950, PEN: 3.7, COP: 4100, ZAR: 18,
  HKD: 7.8, TWD: 32, SAR: 3.75, AED: 3.67, SEK: 10.4, ARS: 1200, ILS: 3.6, BYN: 3.3, KZT: 510,
  KWD: 0.31, QAR: 3.64, CRC: 505, UYU: 41,
};

export const usualPrices = (): PricesState => ({
  books: {},
  heldAtMs: null,
  snapshotAtMs: null,
  visitorCurrency: 1,
  followsEgress: false,
  rates: { ...RATES },
});

/** Steam takes no fractions of a currency that it writes in whole units. */
export function inCurrency(usCents: number, currencyId: number, round = Math.round): number {
  const currency = currencyById(currencyId);
  const step = currency?.wholeUnits ? 100 : 1;
  return Math.max(1, round((usCents * (RATES[currency?.code ?? ''] ?? 1)) / step)) * step;
}

function converted(levels: Level[], currency: number, round: (cents: number) => number): Level[] {
  const quantities = new Map<number, number>();
  for (const [usCents, quantity] of levels) {
    const cents = inCurrency(usCents, currency, round);
    quantities.set(cents, (quantities.get(cents) ?? 0) + quantity);
  }
  return [...quantities];
}

/** The prices of the simulated world. */
export class SimulatedPrices {
  constructor(
    readonly clock: Clock,
    readonly state: PricesState,
  ) {}

  /** The moment whose prices hold now. */
  marketMs(): number {
    return this.state.heldAtMs ?? this.clock.now().getTime();
  }

  /** The maker takes its snapshot at the start of each hour. */
  hourMs(): number {
    return Math.floor(this.clock.now().getTime() / HOUR_MS) * HOUR_MS;
  }

  /** In US cents. None where Steam has no market. */
  ladder(name: string, atMs = this.marketMs(), depth = BOOK_DEPTH): Ladder | null {
    const arranged = Object.hasOwn(this.state.books, name) ? this.state.books[name] : undefined;
    if (arranged !== undefined) return arranged;
    const ware = allWares().get(name);
    return ware ? ladderAt(ware, atMs, depth) : null;
  }

  /** As it stands now for someone who pays in this currency. Rounding never crosses the sides. */
  book(name: string, currency = 1): Ladder | null {
    const ladder = this.ladder(name);
    return (
      ladder && {
        bids: converted(ladder.bids, currency, Math.floor),
        asks: converted(ladder.asks, currency, Math.ceil),
      }
    );
  }

  /** From now on nothing moves, and every book agrees with the snapshot that a desk may have. */
  holdStill(): void {
    this.state.heldAtMs ??= this.state.snapshotAtMs ?? this.hourMs();
  }
}
