/*
 * Checks the arithmetic under the charts with plain numbers and without rendering: the steps and
 * ticks of an axis, sales gathered into buckets of time, the limits of a zoomed view and the
 * choice of wear curves. The rows that `sold` makes feed the volume tests, where a bucket's volume
 * is therefore its count of rows.
 */
import { expect, test } from 'vitest';
import {
  floatDigits,
  linearTicks,
  logTicks,
  niceScale,
  niceStep,
  priceExtent,
  withoutSplitSteps,
} from './ticks.ts';
import { bucketStart, DAY_MS, HOUR_MS, isHourly, nearestIndex, volumeBars } from './time.ts';
import { type ChartView, clampView, panBy, sameView, zoomAbout } from './view.ts';
import { curveWears, wearAt } from './wears.ts';

test('a step is rounded up to one that people count in', () => {
  // 0.2 / 8 is 2.5 hundredths and stays 0.025, while 7 exceeds 5 and goes on to 10. The last three
  // cannot be steps and fall back to 1.
  const raw = [0.3, 1, 2.4, 7, 0.07, 123, 0.2 / 8, 0, -1, Number.POSITIVE_INFINITY];
  expect(raw.map(niceStep)).toEqual([0.5, 1, 2.5, 10, 0.1, 200, 0.025, 1, 1, 1]);
});

// From 0.4 to 260 the multiples 1, 2 and 5 would give 9 ticks, over the limit of 7, so 1 and 3 are
// used. From 2 to 3 only one tick would be left, and the axis turns linear.
test.each([
  [0.4, 260, [1, 3, 10, 30, 100]],
  [1, 100, [1, 2, 5, 10, 20, 50, 100]],
  [1, 100_000, [1, 10, 100, 1000, 10_000, 100_000]],
  [2, 3, [2, 2.2, 2.4, 2.6, 2.8, 3]],
  [0, 3, [0]],
])('a logarithmic axis from %d to %d', (min, max, ticks) => {
  expect(logTicks(min, max)).toEqual(ticks);
});

// Equal bounds are first spread by 5%: 500 becomes 475 to 525, and 50 / 4 is rounded up to a step
// of 20.
test.each([
  [203, 297, [200, 225, 250, 275, 300]],
  [500, 500, [460, 480, 500, 520, 540]],
  [0, 0, [-1, -0.5, 0, 0.5, 1]],
])('a scale over %d to %d', (least, greatest, ticks) => {
  expect(niceScale(least, greatest)).toEqual({ ticks, min: ticks[0], max: ticks.at(-1) });
});

test.each([
  [0, 0.2, '0.075'],
  [0.06, 0.8, '0.40'],
  [0.1, 0.18, '0.13'],
  [0.07, 0.09, '0.0775'],
  [0.07, 0.0704, '0.07015'],
])('of floats %d to %d, the fourth label reads %s', (min, max, label) => {
  const ticks = linearTicks(min, max, 8);
  expect(ticks[3]?.toFixed(floatDigits(ticks))).toBe(label);
});

test('no two lines of a cheap item carry the same price', () => {
  // The ticks 3, 3.25, 3.5, 3.75 and 4 would read as 3, 3, 4, 4 and 4.
  expect(withoutSplitSteps(niceScale(3, 4).ticks, 1)).toEqual([3, 4]);
  expect(withoutSplitSteps([0.03, 0.035, 0.04, 0.045], 0.01)).toEqual([0.03, 0.04]);
  expect(withoutSplitSteps([200, 202.5, 205], 1)).toHaveLength(3);
  // In yen, which have no cents.
  expect(withoutSplitSteps([500, 550, 600, 650, 700], 100)).toEqual([500, 600, 700]);
});

// Zero and NaN have no place on a logarithmic axis, so the 4 is left alone and spread to its half
// and its double.
test.each([
  [[], true, [1, 10]],
  [[], false, [0, 1]],
  [[4, 0, Number.NaN], true, [2, 8]],
  [[4], false, [0, 4.4]],
  [[4, 9], false, [0, 9]],
])('the extent of %j (logarithmic: %s)', (prices, log, extent) => {
  expect(priceExtent(prices, log)).toEqual(extent);
});

test('a view stays inside the extent, and no narrower than a 200th of it', () => {
  const extent: ChartView = { x: [0, 1], y: [1, 100] };
  const clamped = (view: ChartView, to: ChartView) => sameView(clampView(view, extent, true), to);
  expect(clamped({ x: [-0.3, 1.1], y: [0, 900] }, extent)).toBe(true);
  // Moved back inside, the y range keeps its ratio of 10 rather than its difference.
  expect(clamped({ x: [0.999, 1], y: [50, 500] }, { x: [0.995, 1], y: [10, 100] })).toBe(true);
  expect(clamped({ x: [0.5, 0.5], y: [0.5, 5] }, { x: [0.4975, 0.5025], y: [1, 10] })).toBe(true);
  const closer = zoomAbout(extent, 0.5, 10, 2, 2, true);
  expect(sameView(panBy(closer, 0.5, 0.5, true), { x: [0.5, 1], y: [10, 100] })).toBe(true);
  expect(clamped(zoomAbout(closer, 0.5, 10, 0.5, 0.5, true), extent)).toBe(true);
});

const sold = (from: string, count: number, stepMs: number) =>
  Array.from({ length: count }, (_, at) => ({
    x: Date.parse(from) + at * stepMs,
    y: 1,
    volume: 1,
  }));

// The first row is at 03:00, so three rows fall before 06:00; the last is at 08:00, four hours
// short of its block's end.
test('thirty hours with room for ten bars are told in blocks of six', () => {
  const bars = volumeBars(sold('2024-01-02T03:00Z', 30, HOUR_MS), 10);
  expect(bars).toMatchObject({ unit: 'six-hours', peak: 6 });
  expect(bars?.buckets.map(({ volume, partial = '' }) => `${volume}${partial}`).join(' ')).toBe(
    '3start 6 6 6 6 3end',
  );
});

// 367 days from a Monday end on a Wednesday, which leaves the week open. Months are taken even
// though 120 of them exceed the room for 5.
test.each([
  ['ten hours in ten bars', sold('2024-01-01', 10, HOUR_MS), 10, 'hour', undefined, undefined],
  ['days are never split', sold('2024-01-01', 2, DAY_MS), 140, 'day', undefined, undefined],
  ['Monday to Wednesday', sold('2024-01-01', 367, DAY_MS), 140, 'week', undefined, 'end'],
  ['Tuesday to Sunday', sold('2024-01-02', 363, DAY_MS), 140, 'week', 'start', undefined],
  ['ten years without room', sold('2014-01-01', 3652, DAY_MS), 5, 'month', undefined, undefined],
])('volume: %s', (_case, points, room, unit, first, last) => {
  // The defaults let a null result fail at the checks below instead of here.
  const { buckets = [], ...bars } = volumeBars(points, room) ?? {};
  expect(bars).toMatchObject({ unit });
  expect([buckets[0]?.partial, buckets.at(-1)?.partial]).toEqual([first, last]);
  expect(buckets.reduce((sum, { volume }) => sum + volume, 0)).toBe(points.length);
});

test('weeks begin on Monday in UTC, and points without a volume have no buckets', () => {
  expect(bucketStart(Date.parse('2024-01-07T23:59Z'), 'week')).toBe(Date.parse('2024-01-01'));
  expect(bucketStart(Date.parse('2024-01-08'), 'week')).toBe(Date.parse('2024-01-08'));
  expect(volumeBars([{ x: 0, y: 1 }], 10)).toBeNull();
  // A distance of exactly a day less one minute already counts as daily.
  expect([120_000, 60_000].map((less) => isHourly([0, DAY_MS - less], 0))).toEqual([true, false]);
  expect([-5, 14, 16, 99].map((at) => nearestIndex([0, 10, 20], at))).toEqual([0, 1, 2, 2]);
  expect(nearestIndex([], 1)).toBe(-1);
});

test('a name that its variants do not list has its own curve alone, or none', () => {
  expect([0.07, 1].map(wearAt)).toEqual(['MW', null]);
  const variants = [{ name: 'A (Factory New)', tier: 'FN', label: null, held: 0 }];
  expect(curveWears('A (Well-Worn)', { variants })).toEqual([
    { code: 'WW', name: 'A (Well-Worn)', current: true },
  ]);
  // `(Foil)` stands where a wear would but is none, so there is no curve.
  expect(curveWears('Sticker | Crown (Foil)', null)).toEqual([]);
});
