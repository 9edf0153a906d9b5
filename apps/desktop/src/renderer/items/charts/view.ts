import type { Interval } from './ticks.ts';

/** The deepest zoom, as the ratio of the whole extent to what is seen of it. */
const MAX_ZOOM = 200;

/** What a chart shows: floats along `x`, prices along `y`. */
export interface ChartView {
  x: Interval;
  y: Interval;
}

/** A price interval as its axis measures it, where equal steps take equal room. */
export function onAxis([low, high]: Interval, log: boolean): Interval {
  if (!log) return [low, high];
  const floor = Math.max(low, Number.MIN_VALUE);
  return [Math.log(floor), Math.log(Math.max(high, floor * 1.0001))];
}

/** Changes a price interval in the measure of its axis. */
export function alongAxis(
  prices: Interval,
  log: boolean,
  change: (measured: Interval) => Interval,
): Interval {
  const [low, high] = change(onAxis(prices, log));
  return log ? [Math.exp(low), Math.exp(high)] : [low, high];
}

/** Moves an interval inside its limits, and keeps it from getting narrower than `minSpan`. */
function fitInterval(
  low: number,
  high: number,
  min: number,
  max: number,
  minSpan: number,
): Interval {
  const lack = Math.max(0, minSpan - (high - low)) / 2;
  const right = Math.max(0, min - (low - lack));
  const shift = right - Math.max(0, high + lack + right - max);
  const from = Math.max(min, low - lack + shift);
  const to = Math.min(max, high + lack + shift);
  return [from, to > from ? to : from + minSpan];
}

function inside([low, high]: Interval, [min, max]: Interval): Interval {
  // Shifting rounds, and a bound that should rest at 0 must not end up beside it.
  if (high - low >= max - min && max > min) return [min, max];
  return fitInterval(low, high, min, max, (max - min) / MAX_ZOOM || 1e-9);
}

export function clampView(view: ChartView, extent: ChartView, log: boolean): ChartView {
  return {
    x: inside(view.x, extent.x),
    y: alongAxis(view.y, log, (measured) => inside(measured, onAxis(extent.y, log))),
  };
}

/** A factor above 1 zooms in. The result is not clamped. */
export function zoomAbout(
  view: ChartView,
  cx: number,
  cy: number,
  kx: number,
  ky: number,
  log: boolean,
): ChartView {
  const zoomed = ([low, high]: Interval, centre: number, factor: number): Interval => [
    centre + (low - centre) / factor,
    centre + (high - centre) / factor,
  ];
  return {
    x: zoomed(view.x, cx, kx),
    y: alongAxis(view.y, log, (measured) => zoomed(measured, log ? Math.log(cy) : cy, ky)),
  };
}

/** By fractions of what is seen; a positive `dy` moves towards higher prices. Not clamped. */
export function panBy(view: ChartView, dx: number, dy: number, log: boolean): ChartView {
  const moved = ([low, high]: Interval, by: number): Interval => [
    low + by * (high - low),
    high + by * (high - low),
  ];
  return { x: moved(view.x, dx), y: alongAxis(view.y, log, (measured) => moved(measured, dy)) };
}

export function sameView(a: ChartView, b: ChartView): boolean {
  const isNear = (p: number, q: number) =>
    Math.abs(p - q) <= Math.max(Math.abs(p), Math.abs(q), 1e-12) * 1e-6;
  const same = (p: Interval, q: Interval) => isNear(p[0], q[0]) && isNear(p[1], q[1]);
  return same(a.x, b.x) && same(a.y, b.y);
}
