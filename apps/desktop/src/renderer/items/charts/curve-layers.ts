import type { CurveDocument } from '#shared/answers/market-data.ts';
import { type CurvePoint, priceAtFloat } from '#shared/money/prices.ts';
import type { WearCode } from '../../lib/words/items.ts';
import type { CurveMark } from '../../markets/workspace/staged-units.ts';
import { fitsAxis, priceExtent } from './ticks.ts';
import { alongAxis, type ChartView } from './view.ts';
import { type CurveWear, wearAt } from './wears.ts';

const LAYER_LABEL = { fair: 'fair', ask: 'lowest ask', bid: 'highest bid', listings: 'listing' };

type Layer = keyof typeof LAYER_LABEL;
export type Layers = Readonly<Record<Layer, boolean>>;

export interface DocumentedWear extends CurveWear {
  /** None while it is unknown or unpublished. */
  doc: CurveDocument | null;
}

export interface FloatRange {
  min: number;
  max: number;
}

/** One line of a wear, or all of its listings. */
export interface Trace {
  key: string;
  code: WearCode;
  layer: Layer;
  current: boolean;
  points: readonly CurvePoint[];
}

export interface PlacedMark {
  mark: CurveMark;
  x: number;
  /** None where its price has no place on the axis. */
  y: number | null;
  code: WearCode | null;
}

/** A point that the tooltip can tell of. */
export interface CurveReading {
  title: string;
  code: WearCode | null;
  x: number;
  y: number;
  mark?: CurveMark;
}

export interface DrawnLayers {
  lines: Trace[];
  dots: Trace[];
  marks: PlacedMark[];
  /** Every point that is drawn; of two equally near the pointer, the earlier is read. */
  readings: CurveReading[];
}

function pointsOf(doc: CurveDocument, layer: Layer): (readonly CurvePoint[])[] {
  switch (layer) {
    case 'fair':
      return [doc.fairPrice?.vertices ?? []];
    case 'ask':
      return [doc.lowestAsk?.vertices ?? []];
    case 'bid':
      // Nobody bids for some floats, so this curve has gaps.
      return doc.highestBid?.segments ?? [];
    case 'listings':
      return [
        doc.listings.flatMap(({ float, price }) =>
          float !== null && price > 0 ? [[float, price] as const] : [],
        ),
      ];
  }
}

export function drawnLayers(
  wears: readonly DocumentedWear[],
  staged: readonly CurveMark[],
  layers: Layers,
  log: boolean,
): DrawnLayers {
  // The page's own wear is drawn last, and so on top.
  const ordered = [...wears].sort((one, other) => Number(one.current) - Number(other.current));
  const tracesOf = (wanted: Layer[]): Trace[] =>
    ordered
      .flatMap(({ code, current, doc }) =>
        wanted.flatMap((layer) =>
          (doc && layers[layer] ? pointsOf(doc, layer) : []).map((points, index) => ({
            key: `${code} ${layer} ${index}`,
            code,
            layer,
            current,
            points: points.filter(([x, y]) => Number.isFinite(x) && fitsAxis(y, log)),
          })),
        ),
      )
      .filter(({ points }) => points.length > 0);

  const lines = tracesOf(['fair', 'ask', 'bid']);
  const dots = tracesOf(['listings']);
  const marks = staged.map((mark) => placeMark(mark, wears, log));
  const readings = [
    ...marks.flatMap(({ y, ...placed }) =>
      y === null ? [] : { ...placed, y, title: placed.mark.title },
    ),
    ...[...lines, ...dots].flatMap(({ code, layer, points }) =>
      points.map(([x, y]) => ({ title: `${code} ${LAYER_LABEL[layer]}`, code, x, y })),
    ),
  ];
  return { lines, dots, marks, readings };
}

/** A unit without a price waits on the fair curve; a typed price is never shown at another. */
function placeMark(mark: CurveMark, wears: readonly DocumentedWear[], log: boolean): PlacedMark {
  const code = wearAt(mark.float);
  const fair = wears.find((wear) => wear.code === code)?.doc?.fairPrice?.vertices ?? [];
  const price = mark.figure === null ? priceAtFloat(fair, mark.float) : mark.price;
  return { mark, code, x: mark.float, y: fitsAxis(price, log) ? price : null };
}

/** All that there is to see, with a margin. */
export function fullExtent(
  { min, max }: FloatRange,
  { readings }: DrawnLayers,
  log: boolean,
): ChartView {
  const margin = Math.max(max - min, 1e-6) * 0.02;
  const prices = readings.map(({ y }) => y);
  return {
    x: [Math.max(0, min - margin), Math.min(1, max + margin)],
    y: alongAxis(priceExtent(prices, log), log, ([low, high]) => {
      const room = (high - low) * 0.06;
      return [log ? low - room : low, high + room];
    }),
  };
}
