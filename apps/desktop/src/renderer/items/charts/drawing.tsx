import { type CSSProperties, type ReactNode, useLayoutEffect, useState } from 'react';

/** A place in a chart, in pixels from its top left corner. */
export interface Pixel {
  x: number;
  y: number;
}

/** The content width of the element that is given `measure` as its ref, through every resize. */
export function useWidth(untilMeasured: number) {
  const [element, measure] = useState<HTMLElement | null>(null);
  const [width, setWidth] = useState(untilMeasured);
  useLayoutEffect(() => {
    if (!element) return;
    const take = () => element.clientWidth > 0 && setWidth(element.clientWidth);
    take();
    const observer = new ResizeObserver(take);
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);
  return { element, width, measure };
}

export function pixelIn(chart: Element, pointer: { clientX: number; clientY: number }): Pixel {
  const { left, top } = chart.getBoundingClientRect();
  return { x: pointer.clientX - left, y: pointer.clientY - top };
}

/** A place as a path writes it. */
export function coordinates(x: number, y: number): string {
  return `${x.toFixed(1)},${y.toFixed(1)}`;
}

/** Hands the colour of a style variable to whatever is drawn inside, as `--ink`. */
export function ink(variable: string): CSSProperties {
  return { '--ink': `var(${variable})` } as CSSProperties;
}

/** A line across the plot, named on its right. */
export function GridLine(props: { from: number; to: number; y: number; label: string }) {
  const y = Math.round(props.y) + 0.5;
  return (
    <g className="chart-grid">
      <line x1={props.from} x2={props.to} y1={y} y2={y} />
      <text x={props.to + 8} y={y} dominantBaseline="central">
        {props.label}
      </text>
    </g>
  );
}

interface ChartTipProps {
  x: number;
  top: number;
  /** Near the chart's right edge it stands on the left of what it tells of. */
  flipped: boolean;
  children: ReactNode;
}

export function ChartTip({ x, top, flipped, children }: ChartTipProps) {
  const left = flipped ? `calc(${Math.round(x) - 12}px - 100%)` : `${Math.round(x) + 12}px`;
  return (
    <div className="chart-tip" style={{ translate: `${left} ${Math.round(top)}px` }}>
      {children}
    </div>
  );
}
