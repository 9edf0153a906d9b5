/*
 * Checks the arithmetic behind the float curve chart and the price chart by calling their
 * functions directly, with nothing rendered. The layer tests share one documented wear, and the
 * pointer, key, wheel, drag and box tests share one plane whose plot measures 1000 by 294 pixels,
 * so expected values can be worked out by hand. Views go through `sameView` rather than strict
 * equality, since they come out of floating-point and logarithmic steps.
 */
import { expect, test } from 'vitest';
import type { CurveMark } from '../../markets/workspace/staged-units.ts';
import { curveOf } from '../../testing/items.ts';
import { type DocumentedWear, drawnLayers, fullExtent } from './curve-layers.ts';
import {
  nearest,
  planeOf,
  readingBeside,
  viewAfterDrag,
  viewAfterWheel,
  viewOfBox,
} from './curve-plane.ts';
import { barPath, drawnSeries, indexAfterKey, priceGeometry, readingAt } from './price-geometry.ts';
import { DAY_MS } from './time.ts';
import { type ChartView, sameView } from './view.ts';

const ALL = { fair: true, ask: true, bid: true, listings: true };
const name = 'A (Field-Tested)';
/**
 * The fair curve falls from 30 to 10 between floats 0.2 and 0.3, so it reads 20 at 0.25. Of the
 * listings, just the first has both a float and a price above zero.
 */
const wear: DocumentedWear = {
  code: 'FT',
  name,
  current: true,
  doc: {
    ...curveOf(name),
    fairPrice: {
      vertices: [
        [0.2, 30],
        [0.3, 10],
      ],
      asOf: null,
    },
    lowestAsk: null,
    highestBid: null,
    listings: [
      { id: '1', float: 0.2, price: 30 },
      { id: '2', float: 0.25, price: 0 },
      { id: '3', float: null, price: 900 },
    ],
  },
};

function mark(float: number, figure: string | null, price: number | null): CurveMark {
  return {
    key: '',
    title: 'staged',
    imageUrl: null,
    venue: 'steam',
    placed: null,
    float,
    figure,
    price,
  };
}

test('a staged unit stands at its price, on the fair curve without one, and nowhere without a rate', () => {
  const staged = [
    mark(0.25, '$44', 44),
    mark(0.25, null, null),
    mark(0.25, '44€', null),
    mark(0.5, null, null),
  ];
  // The fair layer is switched off here, yet the second mark still lands on 20: marks are placed
  // from the wear's document and not from the drawn lines. The third has a figure but no price, so
  // it gets no place instead of falling back to the curve.
  const drawn = drawnLayers([wear], staged, { ...ALL, fair: false }, true);
  expect(drawn.marks.map(({ y }) => y)).toEqual([44, 20, null, null]);
  expect(drawn.dots[0]?.points).toEqual([[0.2, 30]]);
  // The margin is 2% of the float range: 0.5 gives 0.01, so the right end is 0.51 while the left
  // is held at 0. On a linear axis the 6% of room goes on top alone.
  const { x, y } = fullExtent({ min: 0, max: 0.5 }, drawn, false);
  expect([...x, ...y]).toEqual([0, 0.51, 0, expect.closeTo(44 * 1.06)]);
});

test("the page's own wear is drawn last, and a bid curve keeps its gap", () => {
  const other = {
    code: 'BS',
    name: '',
    current: false,
    doc: curveOf('A (Battle-Scarred)'),
  } as const;
  // The current wear is passed first to prove the reordering. The two `BS bid` entries are two
  // segments of one curve, and FT has neither ask nor bid.
  const { lines } = drawnLayers([wear, other], [], ALL, true);
  expect(lines.map(({ code, layer }) => `${code} ${layer}`).join()).toBe(
    'BS fair,BS ask,BS bid,BS bid,FT fair',
  );
});

const plane = planeOf({ x: [0, 1], y: [1, 100] }, true, 1072);
/**
 * The centre of the plot: 8 + 500 across and 22 + 147 down, which is float 0.5 and, on this
 * logarithmic axis, price 10.
 */
const middle = { x: 508, y: 169 };

test('of points in one place a mark is read before a curve, and a curve before a listing', () => {
  const read = (staged: CurveMark[], offset: number) =>
    nearest(drawnLayers([wear], staged, ALL, true).readings, plane, {
      x: plane.xOf(0.2) + offset,
      y: plane.yOf(30),
    })?.title;
  // The reach is exclusive, so 13 pixels away still reads and 14 does not. Equal distances keep
  // the earlier reading, which makes the order of `readings` matter.
  expect([read([mark(0.2, '$30', 30)], 13), read([], 13), read([], 14)]).toEqual([
    'staged',
    'FT fair',
    undefined,
  ]);
});

test('keys read the points in view in the order of their floats, and stop at the ends', () => {
  const points = [0.9, 0.2, 0.4, 1.2].map((x) => ({ title: '', code: null, x, y: 10 }));
  const read = (from: number | null, step: 1 | -1) =>
    readingBeside(points, plane, points.find(({ x }) => x === from) ?? null, step)?.x;
  // The point at 1.2 lies outside the view and is skipped. Without a starting point, a step
  // forward enters at the lowest float and a step back at the highest; at either end the reading
  // stays where it is.
  expect([read(null, 1), read(0.2, 1), read(0.9, 1), read(null, -1), read(0.2, -1)]).toEqual([
    0.2, 0.4, 0.9, 0.9, 0.2,
  ]);
});

const floatsIn: ChartView = { x: [0.5 - 0.5 / 1.2, 0.5 + 0.5 / 1.2], y: [1, 100] };
/**
 * Prices are scaled in powers of ten around 10, so `by` is half the height of the view in decades:
 * 1 / 1.2 after zooming in, 1.2 after zooming out.
 */
const pricesBy = (by: number): ChartView => ({ x: [0, 1], y: [10 ** (1 - by), 10 ** (1 + by)] });

// A turn of zero counts as zooming out, which is why the last row widens the floats to 0.5 ± 0.6.
// That view passes 0 and 1 because these functions do not clamp.
test.each([
  ['up', 0, -1, false, floatsIn],
  ['up with Shift', 0, -1, true, pricesBy(1 / 1.2)],
  ['up with Shift, as macOS tells it', -1, 0, true, pricesBy(1 / 1.2)],
  ['by nothing with Shift', 0, 0, true, pricesBy(1.2)],
  ['sideways without Shift', -1, 0, false, { x: [-0.1, 1.1], y: [1, 100] } as ChartView],
])('the wheel turned %s', (_how, deltaX, deltaY, shiftKey, view) => {
  expect(sameView(viewAfterWheel(plane, middle, { deltaX, deltaY, shiftKey }), view)).toBe(true);
});

test('the data follows a drag, and a box becomes the view unless it is tiny', () => {
  // 100 of 1000 pixels to the left moves the view 0.1 up the floats, and 147 of 294 down moves it
  // one decade up the prices.
  const dragged = viewAfterDrag(plane, middle, { x: middle.x - 100, y: middle.y + 147 });
  expect(sameView(dragged, { x: [0.1, 1.1], y: [10, 1000] })).toBe(true);
  const boxed = viewOfBox(plane, { ...middle, width: 100, height: 147 });
  expect(boxed && sameView(boxed, { x: [0.5, 0.6], y: [1, 10] })).toBe(true);
  // A height of 7 is below the least box of 8, however wide the box is.
  expect(viewOfBox(plane, { ...middle, width: 100, height: 7 })).toBeNull();
});

test('a reading leaves out a series that does not reach it, and says that a week is still running', () => {
  const monday = Date.parse('2024-01-01');
  const days = (count: number) =>
    Array.from({ length: count }, (_, day) => ({
      x: monday + day * DAY_MS,
      y: 100 + day,
      volume: 2,
    }));
  // Day 366 is the third day of its week (52 × 7 = 364), so with 2 sold a day that week has 6 so
  // far, against 14 for a full one. The short series ends at index 4 and has no row there.
  const series = [
    { id: 'none', label: 'None', variable: '', points: [] },
    { id: 'long', label: 'Long', variable: '', points: days(367) },
    { id: 'short', label: 'Short', variable: '', points: days(5) },
  ];
  const geometry = priceGeometry(drawnSeries(series), 640, 260);
  expect(readingAt(geometry, 4)).toMatchObject({
    rows: [{ id: 'long' }, { id: 'short' }],
    sold: '14 sold that week',
  });
  expect(readingAt(geometry, 366)).toMatchObject({
    rows: [{ point: { y: 466 } }],
    sold: '6 sold that week so far',
  });
  // 371 days are 53 whole weeks, so this is the moment when the week still running ends.
  expect(geometry.xOf(monday + 371 * DAY_MS)).toBe(568);
  // The bar spans x 10 to 16 and y 100 to 80; its corner radius of 3 is half its width.
  expect(barPath(10, 100, 6, 20)).toBe(
    'M10.0,100.0L10.0,83.0Q10.0,80.0 13.0,80.0L13.0,80.0Q16.0,80.0 16.0,83.0L16.0,100.0Z',
  );
});

test.each([
  ['ArrowLeft', false, null, 14],
  ['ArrowRight', false, null, 0],
  ['ArrowRight', true, null, 9],
  ['ArrowRight', true, 9, 14],
  ['ArrowLeft', false, 0, 0],
  ['Escape', false, 3, null],
])('%s (Shift: %s) moves from point %s of 15 to %s', (key, shiftKey, from, to) => {
  // With Shift a step is ten points: from nothing it reaches 9, and from 9 it stops at the last
  // index, 14. Escape clears the reading.
  expect(indexAfterKey({ key, shiftKey }, from, 15)).toBe(to);
});
