/*
 * Paints the float chart's svg: wear bands, price lines and float labels behind, then listings,
 * curves and staged units. Positions come from the plane passed in, so a zoom or pan reaches this
 * code as a new plane. The axes and the traces are memoised apart, and each is skipped when its
 * own props are unchanged. Clipping to the plot is left to the parent, so traces may run past its
 * edges.
 */
import { memo } from 'react';
import { centsOfUnits } from '#shared/money/prices.ts';
import { Icon } from '../../kit/icon.tsx';
import { formatTick, writtenStepCents } from '../../lib/money/format.ts';
import { type WearCode, wearVariable } from '../../lib/words/items.ts';
import type { DrawnLayers, FloatRange, PlacedMark, Trace } from './curve-layers.ts';
import { CURVE_CHART_HEIGHT, type Plane } from './curve-plane.ts';
import { coordinates, GridLine, ink } from './drawing.tsx';
import { floatDigits, linearTicks, logTicks, withoutSplitSteps } from './ticks.ts';
import { WEAR_BANDS } from './wears.ts';

/** The radius of a staged unit's disc, and the size of the tag on it. */
const MARK = 10;
/**
 * Also used to centre the disc and the icon on the point, so the two stay together if the size
 * changes.
 */
const TAG = 13;
/** A band that is narrower than this has no room for its code. */
const LEAST_LABELLED = 22;
/** How far outside the plot a dot can stand and still reach into it. */
const DOT_MARGIN = 3;

/**
 * A staged unit can have no wear code, and it then takes the muted text colour.
 */
export function wearInk(code: WearCode | null) {
  return ink(code ? wearVariable(code) : '--kv-text-muted');
}

interface AxesProps {
  plane: Plane;
  range: FloatRange;
  current: WearCode | undefined;
  currency: string;
}

export const CurveAxes = memo(({ plane, range, current, currency }: AxesProps) => {
  const { view, plot, xOf, yOf } = plane;
  const ticks = (plane.log ? logTicks : linearTicks)(...view.y);
  // The ticks are in units while the written step is in cents, hence the division by 100.
  const prices = withoutSplitSteps(ticks, writtenStepCents(currency) / 100);
  // A chart narrower than 560 pixels asks for 4 labels instead of 8, which leaves them room.
  const floats = linearTicks(...view.x, plane.width < 560 ? 4 : 8);
  const digits = floatDigits(floats);
  // Each band is cut to the item's own float range and then to the plot. With a plot from 8 to
  // 1008 showing floats 0 to 1, a band from 0.4 to 0.8 on an item that ends at 0.5 runs from 408
  // to 508. A band wholly out of view or out of range ends up with `to` not above `from`, and is
  // dropped.
  const bands = WEAR_BANDS.map(({ code, lo, hi }) => ({
    code,
    from: Math.max(plot.left, xOf(Math.max(lo, range.min))),
    to: Math.min(plot.right, xOf(Math.min(hi, range.max))),
  })).filter(({ from, to }) => to > from);
  return (
    <>
      {bands.map(({ code, from, to }) => (
        <g
          key={code}
          className="wear-band"
          style={wearInk(code)}
          data-current={code === current || undefined}
        >
          <rect x={from} y={plot.top} width={to - from} height={plot.height} />
          {to - from >= LEAST_LABELLED && (
            <text x={(from + to) / 2} y={plot.top - 7} textAnchor="middle">
              {code}
            </text>
          )}
        </g>
      ))}
      {prices.map((price) => (
        <GridLine
          key={price}
          from={plot.left}
          to={plot.right}
          y={yOf(price)}
          label={formatTick(centsOfUnits(price), currency)}
        />
      ))}
      {floats.map((float) => (
        <text
          key={float}
          className="float-label"
          x={xOf(float)}
          y={CURVE_CHART_HEIGHT - 7}
          textAnchor="middle"
        >
          {float.toFixed(digits)}
        </text>
      ))}
    </>
  );
});

/** Each dot is a stroke of no length with round ends, so that a wear's listings are one element. */
function dotsPath({ points }: Trace, { xOf, yOf, plot }: Plane): string {
  let path = '';
  for (const [float, price] of points) {
    const x = xOf(float);
    // Only the horizontal position is tested; dots above or below the plot stay in the path and
    // are cut by the parent's clip.
    if (x < plot.left - DOT_MARGIN || x > plot.right + DOT_MARGIN) continue;
    path += `M${coordinates(x, yOf(price))}h0`;
  }
  return path;
}

/** Only what is in view, and one point beyond each side: unseen dashes take time to draw too. */
function linePath({ points }: Trace, { xOf, yOf, view }: Plane): string {
  // Relies on points sorted by float. A point stays if its next neighbour reaches the left edge
  // and its previous one the right edge. For floats 0.1 to 0.5 in steps of 0.1 and a view of 0.25
  // to 0.35, that keeps 0.2, 0.3 and 0.4, so the line still crosses both edges. The first and last
  // points stand in for their missing neighbours.
  const seen = points.filter(
    ([float], at) =>
      (points[at + 1]?.[0] ?? float) >= view.x[0] && (points[at - 1]?.[0] ?? float) <= view.x[1],
  );
  const places = seen.map(([float, price]) => coordinates(xOf(float), yOf(price)));
  // With nothing in view the path must be empty, as a bare `M` is not valid path data. The closing
  // `h0` gives a line of a single point a segment to stroke.
  return places.length === 0 ? '' : `M${places.join('L')}h0`;
}

/**
 * Svg paints in document order, so listings lie under the curves and staged units on top. Within
 * the lines the order of `drawn` holds, which puts the current wear last.
 */
export const CurveTraces = memo(({ plane, drawn }: { plane: Plane; drawn: DrawnLayers }) => (
  <>
    {[...drawn.dots, ...drawn.lines].map((trace) => (
      <path
        key={trace.key}
        className="trace"
        style={wearInk(trace.code)}
        data-layer={trace.layer}
        data-current={trace.current || undefined}
        d={(trace.layer === 'listings' ? dotsPath : linePath)(trace, plane)}
      />
    ))}
    {drawn.marks.map((placed) => (
      <StagedMark key={placed.mark.key} placed={placed} plane={plane} />
    ))}
  </>
));

/**
 * The vertical line marks the float even when the price has no place on the axis; only the tag
 * needs a `y`. The `data-unpriced` attribute follows the figure instead, so a unit with a figure
 * but no usable price shows a line without a tag and is not marked as unpriced.
 */
function StagedMark({ placed, plane }: { placed: PlacedMark; plane: Plane }) {
  const x = plane.xOf(placed.x);
  return (
    <g className="staged-mark" data-unpriced={placed.mark.figure === null || undefined}>
      <line x1={x} x2={x} y1={plane.plot.top} y2={plane.plot.bottom} />
      {placed.y !== null && (
        <g transform={`translate(${coordinates(x - TAG / 2, plane.yOf(placed.y) - TAG / 2)})`}>
          <circle cx={TAG / 2} cy={TAG / 2} r={MARK} />
          <Icon name="tag" size={TAG} strokeWidth={2} />
        </g>
      )}
    </g>
  );
}
