/*
 * Draws an interactive chart of price against float. The wears and staged units become drawn
 * layers, the layers give the full extent, and `useCurveView` turns that extent into a plane
 * together with the current reading, the zoom box and the event handlers. Axes, traces, ring and
 * tooltip are all placed through that one plane, which keeps them aligned. The svg is hidden from
 * assistive technology, so a live region tells the reading in words instead.
 */
import { useId, useMemo } from 'react';
import { centsOfUnits } from '#shared/money/prices.ts';
import { IconButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { VenueMark } from '../../kit/logos.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { formatAmount } from '../../lib/money/format.ts';
import { formatFloat } from '../../lib/words/items.ts';
import type { CurveMark } from '../../markets/workspace/staged-units.ts';
import {
  type CurveReading,
  type DocumentedWear,
  drawnLayers,
  type FloatRange,
  fullExtent,
  type Layers,
} from './curve-layers.ts';
import { CurveAxes, CurveTraces, wearInk } from './curve-picture.tsx';
import { CURVE_CHART_HEIGHT, CURVE_CHART_PAD, type Plane } from './curve-plane.ts';
import { ChartTip } from './drawing.tsx';
import { useCurveView } from './use-curve-view.ts';

const BUTTON_ZOOM = 1.5;

interface ChartProps {
  wears: readonly DocumentedWear[];
  range: FloatRange;
  staged: readonly CurveMark[];
  layers: Layers;
  log: boolean;
  /** The code of the documents' currency. */
  currency: string;
}

/** What an item sells for at each float. Another `resetKey`, or another scale, shows all again. */
export function FloatCurveChart({ resetKey, ...chart }: ChartProps & { resetKey: string }) {
  // The key does the resetting: when it changes, React mounts a new `Chart` and drops the state
  // held by the old one. The scale is part of it because a view made on one scale does not carry
  // over to the other.
  return <Chart key={`${resetKey} ${chart.log}`} {...chart} />;
}

function Chart({ wears, range, staged, layers, log, currency }: ChartProps) {
  // Compared by identity, so a caller that builds new `wears`, `staged` or `layers` on each render
  // makes the layers, and the extent after them, be worked out again every time.
  const drawn = useMemo(
    () => drawnLayers(wears, staged, layers, log),
    [wears, staged, layers, log],
  );
  const extent = useMemo(() => fullExtent(range, drawn, log), [range, drawn, log]);
  const { plane, zoomed, tip, box, reset, zoomBy, controls } = useCurveView(
    extent,
    log,
    drawn.readings,
  );
  // The clip path is referenced by an id that is looked up in the whole document, so two charts on
  // one page need different ones.
  const clipId = useId();
  const hintId = useId();

  // This return has to stay below the hooks, which must run in the same order on every render.
  // Marks are not counted: staged units alone, with no line or dot beside them, still give the
  // notice.
  if (drawn.lines.length + drawn.dots.length === 0) {
    return (
      <div className="chart-empty" style={{ height: CURVE_CHART_HEIGHT }}>
        Nothing to draw with these layers
      </div>
    );
  }
  const { plot } = plane;
  // Undefined when no wear is the current one; the axes then highlight no band.
  const current = wears.find((wear) => wear.current)?.code;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a chart has no element of its own.
    <div
      {...controls}
      className="chart curve-chart"
      style={{ height: CURVE_CHART_HEIGHT }}
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: keys zoom and pan it.
      tabIndex={0}
      aria-label="Price against float for every wear. Ctrl and the wheel zoom, drag pans, Shift and drag zooms to a box, 0 resets."
      aria-describedby={hintId}
    >
      <span id={hintId} className="unseen">
        The arrow keys pan, and with Shift the left and right ones read the points.
      </span>
      <span className="unseen" aria-live="polite">
        {tip && spoken(tip, currency)}
      </span>
      <svg width={plane.width} height={CURVE_CHART_HEIGHT} aria-hidden="true">
        <clipPath id={clipId}>
          <rect x={plot.left} y={plot.top} width={plot.width} height={plot.height} />
        </clipPath>
        <CurveAxes plane={plane} range={range} current={current} currency={currency} />
        <g clipPath={`url(#${clipId})`}>
          <CurveTraces plane={plane} drawn={drawn} />
          {tip && (
            <circle
              className="ring"
              style={wearInk(tip.code)}
              cx={plane.xOf(tip.x)}
              cy={plane.yOf(tip.y)}
              r={5}
            />
          )}
        </g>
        {box && <rect className="zoom-box" {...box} />}
      </svg>
      <div className="chart-zoom" style={{ top: plot.top, right: CURVE_CHART_PAD.right }}>
        <IconButton size="sm" icon="plus" label="Zoom in" onClick={() => zoomBy(BUTTON_ZOOM)} />
        <IconButton
          size="sm"
          icon="minus"
          label="Zoom out"
          disabled={!zoomed}
          onClick={() => zoomBy(1 / BUTTON_ZOOM)}
        />
        <IconButton size="sm" icon="undo" label="Reset zoom" disabled={!zoomed} onClick={reset} />
      </div>
      {tip && <CurveTip tip={tip} plane={plane} currency={currency} />}
    </div>
  );
}

/**
 * A mark is told by its figure as written, not by its height in the chart. One without a figure
 * may stand at 20 on the fair curve and still reads "No price yet", since that height is borrowed.
 * Other points have just their height, which is in units and goes through cents to be formatted.
 */
function priceOf({ mark, y }: CurveReading, currency: string): string {
  return mark ? (mark.figure ?? 'No price yet') : formatAmount(centsOfUnits(y), currency);
}

/**
 * The text of the live region. It shares `priceOf` with the tooltip, so what is heard and what is
 * seen give the same price.
 */
function spoken(tip: CurveReading, currency: string): string {
  return `${tip.title}: float ${formatFloat(tip.x)}, ${priceOf(tip, currency)}`;
}

function CurveTip({ tip, plane, currency }: { tip: CurveReading; plane: Plane; currency: string }) {
  const { title, mark } = tip;
  // The tip flips once its point is past 62% of the chart's width, beyond about x 665 in a chart
  // of 1072. It sits 44 pixels above the point but no higher than 4: a point at y 30 would give
  // -14, so 4 is used.
  const x = plane.xOf(tip.x);
  // Built once for both forms of the tip below, a staged unit's and a plain point's, so the colour
  // follows the wear in either case.
  const swatch = <i className="swatch" style={wearInk(tip.code)} />;
  return (
    <ChartTip x={x} top={Math.max(4, plane.yOf(tip.y) - 44)} flipped={x > plane.width * 0.62}>
      {mark ? (
        <>
          <div className="name">
            <Thumbnail url={mark.imageUrl} name="" size={40} />
            {title}
          </div>
          <div>
            {swatch}
            {formatFloat(tip.x)}
            <b>{priceOf(tip, currency)}</b>
          </div>
          <div className="quiet">
            <Icon name="tag" size={12} />
            Staged
            <VenueMark venue={mark.venue} size={12} />
            {mark.placed}
          </div>
        </>
      ) : (
        <>
          <div className="quiet">{title}</div>
          <div>
            {swatch}
            {tip.x.toFixed(4)}
            <b>{priceOf(tip, currency)}</b>
          </div>
        </>
      )}
    </ChartTip>
  );
}
