import { DAY_MS, HOUR_MS } from '#market/clock.ts';
import type { HistoryPoint } from '#shared/answers/market-data.ts';
import { luck, type Ware } from './wares.ts';

export type Level = [priceCents: number, quantity: number];

/** The two sides of a book, best price first. */
export interface Ladder {
  bids: Level[];
  asks: Level[];
}

/** Steam's two fees take a cent each, and the seller gets one. */
const LEAST_CENTS = 3;
/** Nobody may ask or bid more on Steam, whatever a thing is worth. */
export const MOST_CENTS = 180_000;
/** A book stands for this long. */
const TICK_MS = 5000;

/** Over how long, and by how much, prices swing. */
const SWINGS = [
  [400 * DAY_MS, 0.4],
  [40 * DAY_MS, 0.12],
  [3 * DAY_MS, 0.04],
  [3 * HOUR_MS, 0.02],
  [12 * TICK_MS, 0.006],
] as const;

/** In US cents, with a fraction. */
export function priceAt({ seed, usualCents }: Ware, atMs: number): number {
  let swing = 0;
  for (const [periodMs, height] of SWINGS) {
    const step = Math.floor(atMs / periodMs);
    const along = atMs / periodMs - step;
    const [from, to] = [luck(seed + periodMs, step), luck(seed + periodMs, step + 1)];
    swing += height * (2 * (from + (to - from) * along) - 1);
  }
  return Math.max(LEAST_CENTS + 1, usualCents * Math.exp(swing));
}

/** How many change hands in an hour: cheap things by the hundred, knives hardly. */
function salesAnHour({ usualCents }: Ware): number {
  return 600 / usualCents ** 0.7;
}

export function ladderAt(ware: Ware, atMs: number, depth: number): Ladder {
  const tick = Math.floor(atMs / TICK_MS);
  const price = priceAt(ware, tick * TICK_MS);
  const stepCents = Math.max(1, Math.round(price * 0.004));
  const crowd = 1 + salesAnHour(ware);
  const side = (best: number, direction: 1 | -1) => {
    const levels: Level[] = [];
    let cents = best;
    for (let place = 0; place < depth && cents >= LEAST_CENTS; place += 1) {
      // The first level changes with every tick, deeper ones ever more seldom.
      const mood = luck(ware.seed + cents, Math.floor(tick / (1 + 3 * place)));
      levels.push([cents, 1 + Math.floor((2 + crowd * (1 + place / 2)) * mood)]);
      cents += direction * stepCents * (1 + Math.floor(3 * luck(ware.seed, direction * place)));
    }
    return levels;
  };
  const halfSpread = 0.01 + 0.03 * luck(ware.seed, 1);
  return {
    bids: side(Math.min(MOST_CENTS, Math.floor(price * (1 - halfSpread))), -1),
    asks: side(Math.ceil(price * (1 + halfSpread)), 1).filter(([cents]) => cents <= MOST_CENTS),
  };
}

/** As Steam tells them: by the hour for a month, by the day before that, and only where any sold. */
export function salesUntil(ware: Ware, nowMs: number): HistoryPoint[] {
  const todayMs = Math.floor(nowMs / DAY_MS) * DAY_MS;
  const years = 2 + Math.floor(5 * luck(ware.seed, 2));
  const points: HistoryPoint[] = [];
  for (let atMs = todayMs - years * 365 * DAY_MS; atMs + HOUR_MS <= nowMs; ) {
    const hours = atMs < todayMs - 30 * DAY_MS ? 24 : 1;
    const mood = luck(ware.seed + 3, atMs / HOUR_MS);
    const purchases = Math.round(2 * mood * hours * salesAnHour(ware));
    const medianCents = Math.round(priceAt(ware, atMs));
    if (purchases > 0 && medianCents <= MOST_CENTS)
      points.push({ time: atMs / 1000, medianCents, purchases });
    atMs += hours * HOUR_MS;
  }
  return points;
}
