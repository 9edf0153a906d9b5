import type { BookDay, HistoryPoint } from '#shared/answers/market-data.ts';
import { plural } from '../../lib/words/text.ts';
import type { ChartSeries } from '../charts/price-geometry.ts';

const DAY_S = 86_400;

/** In days. */
export const SPANS = { '7d': 7, '30d': 30, '90d': 90, '1y': 365, all: Number.POSITIVE_INFINITY };

export type Span = keyof typeof SPANS;

/** What the price history draws of one span. */
interface HistorySeries {
  series: ChartSeries[];
  /** "1,204 sold", "31 days kept". */
  summary: string;
}

/** Where a span begins that ends at this time, in epoch seconds. */
function since(end: number, span: Span): number {
  return end - SPANS[span] * DAY_S;
}

/** Measured back from the last row and not from now, so that a rare item still shows its sales. */
function within<Row extends { time: number }>(rows: readonly Row[], span: Span): Row[] {
  const start = since(rows.at(-1)?.time ?? 0, span);
  return rows.filter(({ time }) => time >= start);
}

export function salesSeries(history: readonly HistoryPoint[], span: Span): HistorySeries {
  const points = within(history, span).map(({ time, medianCents, purchases }) => ({
    x: time * 1000,
    y: medianCents,
    volume: purchases,
  }));
  const sold = points.reduce((sum, { volume }) => sum + volume, 0);
  return {
    series: [{ id: 'median', label: 'Median sale', variable: '--kv-accent', points }],
    summary: `${sold.toLocaleString()} sold`,
  };
}

export function bookSeries(daily: readonly BookDay[], span: Span): HistorySeries {
  const timed = daily.map((row) => ({ ...row, time: Date.parse(row.day) / 1000 }));
  const days = within(timed, span);
  const pointsOf = (side: 'lowestAskCents' | 'highestBidCents') =>
    days.flatMap(({ time, [side]: y }) => (y === null ? [] : { x: time * 1000, y }));
  return {
    series: [
      {
        id: 'ask',
        label: 'Lowest ask',
        variable: '--kv-negative',
        points: pointsOf('lowestAskCents'),
      },
      {
        id: 'bid',
        label: 'Highest bid',
        variable: '--kv-positive',
        points: pointsOf('highestBidCents'),
      },
    ],
    summary: `${plural(days.length, 'day')} kept`,
  };
}
