import { Skeleton } from '../../kit/marks.tsx';

/** Holds a chart's place, with its grid and its axis. */
export function ChartSkeleton({ height = 220 }: { height?: number }) {
  return (
    <div className="chart-skeleton" aria-hidden="true">
      <div className="plot" style={{ height }}>
        <Skeleton height={height} />
      </div>
      <div className="axis">
        {[1, 2, 3, 4, 5].map((tick) => (
          <Skeleton key={tick} width={36} height={10} />
        ))}
      </div>
    </div>
  );
}
