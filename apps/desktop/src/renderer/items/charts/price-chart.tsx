/*
 * Draws price lines over time with bars for the units sold in the first series, and tells the
 * values of the point that pointer or keys choose. `priceGeometry` lays out the series that have
 * points for the measured width, and both layers draw from that one geometry, so their pixels
 * agree. The hover is an index into the first drawn series, from which `readingAt` makes the one
 * reading that is both shown and spoken. The picture is memoised apart from it, so a moving
 * pointer redraws only the layer on top.
 */
import { type KeyboardEvent, memo, type PointerEvent, useId, useMemo, useState } from 'react';
import { ChartTip, coordinates, GridLine, ink, pixelIn, useWidth } from './drawing.tsx';
import {
  type ChartSeries,
  drawnSeries,
  indexAfterKey,
  PAD,
  PER,
  type PriceGeometry,
  type PriceReading,
  priceGeometry,
  readingAt,
} from './price-geometry.ts';
import { withoutSplitSteps } from './ticks.ts';
import { formatTimeTick, nearestIndex, timeTicks } from './time.ts';

/**
 * Padding takes 12 above and 26 below, and a key 20 more, which leaves the plot 222 or, with a
 * key, 202.
 */
const HEIGHT = 260;

type Format = (cents: number) => string;

interface PriceChartProps {
  /**
   * The first one with points leads: an empty one before it is dropped, and the next takes its
   * place.
   */
  series: readonly ChartSeries[];
  /** A value as the tooltip shows it. */
  formatY: Format;
  /** A value as the axis shows it. */
  formatTick: Format;
  /** Values that lie closer together look the same on the axis. */
  step: number;
  /**
   * Without a closing full stop, since one is added before the hint about the keys.
   */
  ariaLabel: string;
}

/** Prices against time, with the first series' sales behind them. */
export function PriceChart({ series, formatY, formatTick, step, ariaLabel }: PriceChartProps) {
  const { element, width, measure } = useWidth(640);
  const drawn = useMemo(() => drawnSeries(series), [series]);
  const geometry = useMemo(() => priceGeometry(drawn, width, HEIGHT), [drawn, width]);
  // A refreshed array keeps the reading while ids, counts and first instants are the same: one
  // series `a` of 3 points from 0 gives `a,3,0`.
  const [hover, setHover] = useHover(drawn.map(({ id, xs }) => [id, xs.length, xs[0]]).join());
  const spokenId = useId();

  const xs = drawn[0]?.xs;
  // No hook may follow this return, as React needs the same ones in the same order at each render.
  if (!xs) return <div className="chart-empty">Nothing to draw</div>;
  const reading = hover === null ? null : readingAt(geometry, hover);

  // In the padding the instant can lie outside the span, and the nearest index is then the first
  // or the last. At a width of 640 the plot is 560 wide, so x = 288 falls halfway.
  const readUnder = (event: PointerEvent) =>
    setHover(nearestIndex(xs, geometry.instantAt(pixelIn(event.currentTarget, event).x)));

  const onKeyDown = (event: KeyboardEvent) => {
    // With 50 points and nothing read, the left arrow begins at 49 and the right one at 0, or with
    // Shift at 40 and 9.
    const next = indexAfterKey(event, hover, xs.length);
    // Escape moves to no index, so `next` is null and clears the reading below. With nothing read
    // it passes on untouched.
    const dismisses = event.key === 'Escape' && hover !== null;
    if (next === null && !dismisses) return;
    event.preventDefault();
    if (dismisses) event.stopPropagation();
    setHover(next);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a chart has no element of its own.
    <div
      ref={measure}
      className="chart price-chart"
      style={{ height: HEIGHT }}
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys read its values.
      tabIndex={0}
      aria-label={`${ariaLabel}. Use the left and right arrow keys to read values.`}
      aria-describedby={spokenId}
      onPointerMove={readUnder}
      onPointerDown={readUnder}
      onPointerLeave={({ pointerType }) => pointerType === 'mouse' && setHover(null)}
      onBlur={() => setHover(null)}
      onKeyDown={onKeyDown}
    >
      {/* Years of sales are too many points to be written once for a guessed width. */}
      {element && <Picture geometry={geometry} formatTick={formatTick} step={step} />}
      {reading && <Reading geometry={geometry} reading={reading} formatY={formatY} />}
      <span id={spokenId} className="unseen" aria-live="polite">
        {reading && spoken(reading, formatY)}
      </span>
    </div>
  );
}

/** The index of the point being read, which means nothing once the series have another shape. */
function useHover(shape: string) {
  const [hover, setHover] = useState<number | null>(null);
  const [readShape, setReadShape] = useState(shape);
  // Set while rendering, so that React starts over before the old index is shown. The shape must
  // be stored too, or this would repeat without end.
  if (readShape !== shape) {
    setReadShape(shape);
    setHover(null);
  }
  return [hover, setHover] as const;
}

/**
 * A bucket without sales is still told as `0 sold`, while a missing one is left out.
 */
function spoken({ when, rows, sold }: PriceReading, formatY: Format): string {
  const values = rows.map(({ label, point }) => `${label} ${formatY(point.y)}`);
  return `${when}: ${(sold ? [...values, sold] : values).join('; ')}`;
}

interface PictureProps extends Pick<PriceChartProps, 'formatTick' | 'step'> {
  geometry: PriceGeometry;
}

/** All that stands still while the pointer moves. */
const Picture = memo(({ geometry, formatTick, step }: PictureProps) => {
  const { width, height, right, series, volume, from, to, xOf, yOf } = geometry;
  const times = timeTicks(from, to, width < 480 ? 3 : 5);
  // `barOf` makes a bar at least 1 pixel high, so an empty bucket would look like a small sale.
  const bars = volume?.buckets.filter((bucket) => bucket.volume > 0) ?? [];
  return (
    <>
      {geometry.hasKey && (
        <div className="chart-key">
          {series.map(({ id, label, variable }) => (
            <span key={id}>
              <i className="swatch" data-shape="line" style={ink(variable)} />
              {label}
            </span>
          ))}
          {volume && (
            <span>
              <i className="swatch" data-shape="bar" />
              {PER[volume.unit].key}
              <span className="quiet">peak {volume.peak.toLocaleString()}</span>
            </span>
          )}
        </div>
      )}
      <svg width={width} height={height} aria-hidden="true">
        {withoutSplitSteps(geometry.scale.ticks, step).map((tick) => (
          <GridLine key={tick} from={PAD.left} to={right} y={yOf(tick)} label={formatTick(tick)} />
        ))}
        {bars.map((bucket) => (
          <path
            key={bucket.start}
            className="volume"
            data-partial={bucket.partial}
            d={geometry.barOf(bucket)}
          />
        ))}
        {times.map((at, index) => (
          <text
            key={at}
            x={xOf(at)}
            y={height - 8}
            textAnchor={index === 0 ? 'start' : index === times.length - 1 ? 'end' : 'middle'}
          >
            {formatTimeTick(at, to - from)}
          </text>
        ))}
        {series.map(({ id, variable, points }) => (
          <polyline
            key={id}
            style={ink(variable)}
            data-dense={points.length > 4 * width || undefined}
            points={points.map(({ x, y }) => coordinates(xOf(x), yOf(y))).join(' ')}
          />
        ))}
      </svg>
    </>
  );
});

interface ReadingProps {
  geometry: PriceGeometry;
  reading: PriceReading;
  formatY: Format;
}

function Reading({ geometry, reading: { at, when, rows, bucket, sold }, formatY }: ReadingProps) {
  const { width, height, top, bottom, xOf, yOf } = geometry;
  // The cursor stands at the primary series' instant, while each circle stands at its own series'
  // nearest point, which can lie beside it. In a chart 640 wide the tooltip flips past 384.
  const x = xOf(at);
  return (
    <>
      <svg width={width} height={height} aria-hidden="true">
        {bucket && bucket.volume > 0 && (
          <path
            className="volume"
            data-raised
            data-partial={bucket.partial}
            d={geometry.barOf(bucket)}
          />
        )}
        <line className="cursor" x1={x} x2={x} y1={top} y2={bottom} />
        {rows.map(({ id, variable, point }) => (
          <circle key={id} style={ink(variable)} cx={xOf(point.x)} cy={yOf(point.y)} r={4} />
        ))}
      </svg>
      <ChartTip x={x} top={top} flipped={x > width * 0.6}>
        <div className="quiet">{when}</div>
        {rows.map(({ id, label, variable, point }) => (
          <div key={id}>
            <i className="swatch" style={ink(variable)} />
            {label}
            <b>{formatY(point.y)}</b>
          </div>
        ))}
        {sold && <div className="quiet">{sold}</div>}
      </ChartTip>
    </>
  );
}
