import { formatClock, formatDay } from '../../lib/time/format.ts';

export const HOUR_MS = 3_600_000;
export const DAY_MS = 86_400_000;

export interface ChartPoint {
  /** Epoch milliseconds. */
  x: number;
  /** A price in cents. */
  y: number;
  /** Units sold. */
  volume?: number;
}

/** Spread evenly, both ends included. */
export function timeTicks(min: number, max: number, count = 5): number[] {
  if (!(max > min)) return [min];
  const intervals = Math.max(1, count - 1);
  return Array.from({ length: intervals + 1 }, (_, at) => min + ((max - min) * at) / intervals);
}

export function formatTimeTick(at: number, spanMs: number): string {
  if (spanMs < 2 * DAY_MS) return formatClock(at);
  return spanMs < 365 * DAY_MS
    ? formatDay(at, { day: 'numeric', month: 'short' })
    : formatDay(at, { month: 'short', year: 'numeric' });
}

/** Steam tells recent sales by the hour and older ones by the day; only the distances say which. */
export function isHourly(xs: readonly number[], index: number): boolean {
  const at = xs[index];
  if (at === undefined) return false;
  const before = at - (xs[index - 1] ?? Number.NEGATIVE_INFINITY);
  const after = (xs[index + 1] ?? Number.POSITIVE_INFINITY) - at;
  return Math.min(before, after) < DAY_MS - 60_000;
}

/** Of an ascending list; -1 when it is empty. */
export function nearestIndex(xs: readonly number[], target: number): number {
  let low = 0;
  let high = xs.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    const border = ((xs[middle] as number) + (xs[middle + 1] as number)) / 2;
    if (target <= border) high = middle;
    else low = middle + 1;
  }
  return high;
}

const UNITS = ['hour', 'six-hours', 'day', 'week', 'month'] as const;

export type VolumeUnit = (typeof UNITS)[number];

const UNIT_MS = { hour: HOUR_MS, 'six-hours': 6 * HOUR_MS, day: DAY_MS, week: 7 * DAY_MS };
const FIRST_MONDAY_MS = 4 * DAY_MS;

export interface VolumeBucket {
  start: number;
  end: number;
  volume: number;
  /** The data begins, or stops, inside the bucket. */
  partial?: 'start' | 'end';
}

interface VolumeBuckets {
  unit: VolumeUnit;
  /** Ascending, without a gap. */
  buckets: VolumeBucket[];
  peak: number;
}

function monthStart(at: number, monthsOn: number): number {
  const date = new Date(at);
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + monthsOn);
}

/** In UTC, as Steam's own days are. */
export function bucketStart(at: number, unit: VolumeUnit): number {
  if (unit === 'month') return monthStart(at, 0);
  const origin = unit === 'week' ? FIRST_MONDAY_MS : 0;
  return origin + Math.floor((at - origin) / UNIT_MS[unit]) * UNIT_MS[unit];
}

function bucketEnd(start: number, unit: VolumeUnit): number {
  return unit === 'month' ? monthStart(start, 1) : start + UNIT_MS[unit];
}

/** The volumes of ascending points, in the finest unit that needs at most `maxBars`, or in months. */
export function volumeBars(points: readonly ChartPoint[], maxBars: number): VolumeBuckets | null {
  const sold = points.filter(({ volume }) => volume !== undefined);
  const xs = sold.map(({ x }) => x);
  const [from, to] = [xs[0], xs.at(-1)];
  if (from === undefined || to === undefined) return null;

  const hourly = xs.every((_, index) => isHourly(xs, index));
  const fits = (unit: VolumeUnit) =>
    unit === 'month' || (to - bucketStart(from, unit)) / UNIT_MS[unit] < maxBars;
  const unit = UNITS.slice(hourly ? 0 : UNITS.indexOf('day')).find(fits) ?? 'month';

  const emptyAt = (start: number) => ({ start, end: bucketEnd(start, unit), volume: 0 });
  const first: VolumeBucket = emptyAt(bucketStart(from, unit));
  const buckets = [first];
  let last = first;
  for (const { x, volume = 0 } of sold) {
    while (x >= last.end) {
      last = emptyAt(last.end);
      buckets.push(last);
    }
    last.volume += volume;
  }

  const rowMs = (index: number) => (isHourly(xs, index) ? HOUR_MS : DAY_MS);
  if (from - first.start >= rowMs(0)) first.partial = 'start';
  if (last.end - to > rowMs(xs.length - 1)) last.partial = 'end';
  return { unit, buckets, peak: Math.max(0, ...buckets.map(({ volume }) => volume)) };
}
