import { formatDateTime, formatDay } from '../../lib/time/format.ts';
import { coordinates } from './drawing.tsx';
import { boundsOf, niceScale } from './ticks.ts';
import {
  bucketStart,
  type ChartPoint,
  isHourly,
  nearestIndex,
  type VolumeBucket,
  type VolumeUnit,
  volumeBars,
} from './time.ts';

export const PAD = { left: 8, right: 72, top: 12, bottom: 26 };
const KEY = 20;
/** The share of the plot's height that the tallest bar takes. */
const VOLUME_BAND = 0.34;
const MIN_SLOT = 4;
const MAX_BAR = 24;
const GAP = 2;
const RADIUS = 4;

export const PER: Readonly<Record<VolumeUnit, { key: string; tooltip: string }>> = {
  hour: { key: 'Sold per hour', tooltip: 'that hour' },
  'six-hours': { key: 'Sold per 6 hours', tooltip: 'in those 6 hours' },
  day: { key: 'Sold per day', tooltip: 'that day' },
  week: { key: 'Sold per week', tooltip: 'that week' },
  month: { key: 'Sold per month', tooltip: 'that month' },
};

const PARTIAL = { whole: '', start: ' within the span', end: ' so far' };

export interface ChartSeries {
  id: string;
  label: string;
  /** The style variable of its colour. */
  variable: string;
  /** In ascending time. */
  points: readonly ChartPoint[];
}

/** A series with its instants apart, to be searched under the pointer. */
interface DrawnSeries extends ChartSeries {
  xs: readonly number[];
}

/** Those with points. The first is the primary one, over which pointer and keys move. */
export function drawnSeries(series: readonly ChartSeries[]): DrawnSeries[] {
  return series
    .filter(({ points }) => points.length > 0)
    .map((one) => ({ ...one, xs: one.points.map(({ x }) => x) }));
}

export type PriceGeometry = ReturnType<typeof priceGeometry>;

/** Where everything stands in a chart of this size. */
export function priceGeometry(series: readonly DrawnSeries[], width: number, height: number) {
  const plotWidth = Math.max(1, width - PAD.left - PAD.right);
  const volume = volumeBars(series[0]?.points ?? [], Math.floor(plotWidth / MIN_SLOT));
  const hasKey = volume !== null || series.length > 1;
  const top = PAD.top + (hasKey ? KEY : 0);
  const plotHeight = Math.max(1, height - top - PAD.bottom);
  const bottom = top + plotHeight;
  // Buckets are shown whole.
  const [from, to] = boundsOf([
    ...series.flatMap(({ xs }) => [xs[0] as number, xs.at(-1) as number]),
    ...(volume?.buckets.flatMap(({ start, end }) => [start, end]) ?? []),
  ]);
  const prices = series.flatMap(({ points }) => boundsOf(points.map(({ y }) => y)));
  const scale = niceScale(...boundsOf(prices));

  const share = (value: number, min: number, max: number) =>
    max > min ? (value - min) / (max - min) : 0.5;
  const xOf = (at: number) => PAD.left + share(at, from, to) * plotWidth;
  const yOf = (cents: number) => bottom - share(cents, scale.min, scale.max) * plotHeight;
  const instantAt = (x: number) => from + ((x - PAD.left) / plotWidth) * (to - from);

  function barOf({ start, end, volume: sold }: VolumeBucket): string {
    const slot = xOf(end) - xOf(start);
    const barWidth = Math.max(1, Math.min(MAX_BAR, slot - GAP));
    const barHeight = Math.max(1, (sold / (volume?.peak || 1)) * plotHeight * VOLUME_BAND);
    return barPath(xOf(start) + (slot - barWidth) / 2, bottom, barWidth, barHeight);
  }

  const frame = { width, height, top, bottom, right: PAD.left + plotWidth, hasKey };
  return { ...frame, series, volume, from, to, scale, xOf, yOf, instantAt, barOf };
}

/** A bar that stands on `base`, with its top corners rounded. */
export function barPath(x: number, base: number, width: number, height: number): string {
  const radius = Math.min(RADIUS, width / 2, height);
  const top = base - height;
  const right = x + width;
  return [
    `M${coordinates(x, base)}`,
    `L${coordinates(x, top + radius)}`,
    `Q${coordinates(x, top)} ${coordinates(x + radius, top)}`,
    `L${coordinates(right - radius, top)}`,
    `Q${coordinates(right, top)} ${coordinates(right, top + radius)}`,
    `L${coordinates(right, base)}Z`,
  ].join('');
}

interface TooltipRow extends Omit<ChartSeries, 'points'> {
  point: ChartPoint;
}

/** A series that does not reach the instant is left out, and never extrapolated. */
function tooltipRows(series: readonly DrawnSeries[], at: number): TooltipRow[] {
  const rows: TooltipRow[] = [];
  for (const { id, label, variable, points, xs } of series) {
    const point = points[nearestIndex(xs, at)];
    const covers = (xs[0] as number) <= at && at <= (xs.at(-1) as number);
    if (point && covers && !rows.some((row) => row.label === label)) {
      rows.push({ id, label, variable, point });
    }
  }
  return rows;
}

export interface PriceReading {
  at: number;
  when: string;
  rows: TooltipRow[];
  bucket: VolumeBucket | null;
  sold: string | null;
}

/** What is told of one point of the primary series. */
export function readingAt({ series, volume }: PriceGeometry, index: number): PriceReading | null {
  const xs = series[0]?.xs ?? [];
  const at = xs[index];
  if (at === undefined) return null;
  const when = isHourly(xs, index) ? formatDateTime(new Date(at).toISOString()) : formatDay(at);
  const rows = tooltipRows(series, at);
  const start = volume && bucketStart(at, volume.unit);
  const bucket = volume?.buckets.find((candidate) => candidate.start === start);
  if (!volume || !bucket) return { at, when, rows, bucket: null, sold: null };
  const period = PER[volume.unit].tooltip + PARTIAL[bucket.partial ?? 'whole'];
  return { at, when, rows, bucket, sold: `${bucket.volume.toLocaleString()} sold ${period}` };
}

/** The point that a key moves to, among `count`; none for a key that means nothing here. */
export function indexAfterKey(
  { key, shiftKey }: { key: string; shiftKey: boolean },
  index: number | null,
  count: number,
): number | null {
  const stride = shiftKey ? 10 : 1;
  const next = {
    ArrowLeft: (index ?? count) - stride,
    ArrowRight: (index ?? -1) + stride,
    Home: 0,
    End: count - 1,
  }[key];
  return next === undefined ? null : Math.max(0, Math.min(count - 1, next));
}
