import type { CurveReading } from './curve-layers.ts';
import type { Pixel } from './drawing.tsx';
import type { Interval } from './ticks.ts';
import { type ChartView, onAxis, panBy, zoomAbout } from './view.ts';

export const CURVE_CHART_HEIGHT = 340;
export const CURVE_CHART_PAD = { left: 8, right: 64, top: 22, bottom: 24 };
/** How near the pointer must come to a point to read it. */
const REACH = 14;
const WHEEL_ZOOM = 1.2;
const KEY_ZOOM = 1.25;
const KEY_PAN = 0.1;
const LEAST_BOX = 8;

export type Plane = ReturnType<typeof planeOf>;

/** A view laid over the pixels of a chart of this width. */
export function planeOf(view: ChartView, log: boolean, width: number) {
  const { left, top } = CURVE_CHART_PAD;
  const plotWidth = Math.max(1, width - left - CURVE_CHART_PAD.right);
  const bottom = CURVE_CHART_HEIGHT - CURVE_CHART_PAD.bottom;
  const plot = {
    left,
    top,
    bottom,
    right: left + plotWidth,
    width: plotWidth,
    height: bottom - top,
  };
  const [floor, ceiling] = onAxis(view.y, log);
  const floatSpan = view.x[1] - view.x[0] || 1;
  const priceSpan = ceiling - floor || 1;
  return {
    view,
    log,
    width,
    plot,
    xOf: (float: number) => left + ((float - view.x[0]) / floatSpan) * plot.width,
    yOf: (price: number) =>
      bottom - (((log ? Math.log(price) : price) - floor) / priceSpan) * plot.height,
    floatAt: (x: number) => view.x[0] + ((x - left) / plot.width) * floatSpan,
    priceAt(y: number) {
      const measured = floor + ((bottom - y) / plot.height) * priceSpan;
      return log ? Math.exp(measured) : measured;
    },
  };
}

export function nearest(
  readings: readonly CurveReading[],
  { xOf, yOf }: Plane,
  pointer: Pixel,
): CurveReading | null {
  let winner: CurveReading | null = null;
  let least = REACH;
  for (const reading of readings) {
    const distance = Math.hypot(xOf(reading.x) - pointer.x, yOf(reading.y) - pointer.y);
    if (distance < least) [winner, least] = [reading, distance];
  }
  return winner;
}

/** Of the points in view, the next one by its float; without one to go on from, the outermost. */
export function readingBeside(
  readings: readonly CurveReading[],
  { view: { x, y } }: Plane,
  from: CurveReading | null,
  step: 1 | -1,
): CurveReading | null {
  const isIn = ([low, high]: Interval, value: number) => low <= value && value <= high;
  const inView = readings
    .filter((reading) => isIn(x, reading.x) && isIn(y, reading.y))
    .sort((one, other) => one.x - other.x);
  const at = from ? inView.indexOf(from) : -1;
  return inView[(at < 0 && step < 0 ? inView.length : at) + step] ?? from;
}

// What each gesture makes of the view. None of them is clamped.

function zoomAt(plane: Plane, { x, y }: Pixel, kx: number, ky: number): ChartView {
  return zoomAbout(plane.view, plane.floatAt(x), plane.priceAt(y), kx, ky, plane.log);
}

export function zoomCentre(plane: Plane, factor: number): ChartView {
  const { left, top, width, height } = plane.plot;
  return zoomAt(plane, { x: left + width / 2, y: top + height / 2 }, factor, factor);
}

export function viewAfterWheel(
  plane: Plane,
  pointer: Pixel,
  { deltaX, deltaY, shiftKey }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'shiftKey'>,
): ChartView {
  // With Shift held, macOS reports the turn as a horizontal one.
  const turn = shiftKey && deltaY === 0 ? deltaX : deltaY;
  const factor = turn < 0 ? WHEEL_ZOOM : 1 / WHEEL_ZOOM;
  return shiftKey ? zoomAt(plane, pointer, 1, factor) : zoomAt(plane, pointer, factor, 1);
}

/** None for a key that neither zooms nor pans. */
export function viewAfterKey(plane: Plane, key: string): ChartView | null {
  const pan = (dx: number, dy: number) => panBy(plane.view, dx, dy, plane.log);
  switch (key) {
    case '+':
    case '=':
      return zoomCentre(plane, KEY_ZOOM);
    case '-':
    case '_':
      return zoomCentre(plane, 1 / KEY_ZOOM);
    case 'ArrowLeft':
      return pan(-KEY_PAN, 0);
    case 'ArrowRight':
      return pan(KEY_PAN, 0);
    case 'ArrowUp':
      return pan(0, KEY_PAN);
    case 'ArrowDown':
      return pan(0, -KEY_PAN);
    default:
      return null;
  }
}

/** The data follows the pointer. */
export function viewAfterDrag({ view, log, plot }: Plane, from: Pixel, to: Pixel): ChartView {
  return panBy(view, (from.x - to.x) / plot.width, (to.y - from.y) / plot.height, log);
}

export interface Box extends Pixel {
  width: number;
  height: number;
}

export function boxBetween(from: Pixel, to: Pixel): Box {
  return {
    x: Math.min(from.x, to.x),
    y: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  };
}

/** None for a box so small that it was hardly meant. */
export function viewOfBox(
  { floatAt, priceAt }: Plane,
  { x, y, width, height }: Box,
): ChartView | null {
  if (width < LEAST_BOX || height < LEAST_BOX) return null;
  return { x: [floatAt(x), floatAt(x + width)], y: [priceAt(y + height), priceAt(y)] };
}
