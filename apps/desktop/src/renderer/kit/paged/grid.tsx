import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { Empty } from '../panels.tsx';
import { ListError, ListHead, RefreshButton } from './frame.tsx';
import type { PageLoader } from './reader.ts';
import { useLoadMore, usePages, useViewport } from './use-pages.ts';
import { Cell, useWalk } from './walk.tsx';
import { drawnLines, TILE_GAP, TILE_HEIGHT, TILE_MIN_WIDTH, tileColumns } from './window.ts';

const VIEWPORT_HEIGHT = 560;
const PLACEHOLDERS = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'];

interface PagedGridProps<Row> {
  /** Names the grid. */
  label: string;
  /** Keep the same function while scope, filter and sort stay: another one begins a new read. */
  load: PageLoader<Row>;
  /** Another number reads what is shown once more, in its place. */
  revision?: number;
  render: (row: Row, position: number) => ReactNode;
  rowKey: (row: Row) => string;
  onRows?: (rows: readonly Row[]) => void;
  /** What the list shows has changed since it was read. */
  isOld?: boolean | undefined;
  emptyTitle?: string;
  emptyHint?: ReactNode;
  header?: ReactNode;
  tileHeight?: number;
  tileMinWidth?: number;
  /** The viewport is no taller than its tiles. */
  fit?: boolean;
  noun?: string;
}

/** A grid of tiles that grows as the person scrolls. */
export function PagedGrid<Row>({
  label,
  load,
  revision,
  render,
  rowKey,
  onRows,
  isOld,
  emptyTitle = 'Nothing here yet',
  emptyHint,
  header,
  tileHeight = TILE_HEIGHT,
  tileMinWidth = TILE_MIN_WIDTH,
  fit = false,
  noun = 'records',
}: PagedGridProps<Row>) {
  const viewport = useRef<HTMLDivElement>(null);
  const pages = usePages(load, 'endless', ({ rows }) => onRows?.(rows), revision);
  const columns = useColumns(viewport, tileMinWidth);
  const lineHeight = tileHeight + TILE_GAP;
  const sight = useViewport(viewport, lineHeight, pages.fromTop);
  const loadMore = useLoadMore(pages, viewport, columns);

  const { rows, loading, error } = pages;
  const lines = Math.ceil(rows.length / columns);
  const space = lines * lineHeight;
  const linesInSight = Math.max(1, Math.floor(sight.height / lineHeight));
  const walk = useWalk({ count: rows.length, columns, lines: linesInSight }, pages.fromTop);
  const focusedLine = Math.floor(walk.current / columns);
  const idle = !loading && error === '';
  const refresh = () => pages.reader.refresh();

  return (
    <div className="list" data-tiles aria-busy={loading}>
      <ListHead total={pages.total} noun={noun} isOld={isOld} onRefresh={refresh}>
        {header}
      </ListHead>
      <ListError error={error} />
      <div
        ref={viewport}
        className="scroll tile-viewport"
        style={{ '--wanted': `${viewportHeight(rows.length, space, fit)}px` } as CSSProperties}
        data-fit={fit || undefined}
        onScroll={() => {
          sight.onScroll();
          loadMore();
        }}
      >
        {rows.length === 0 && loading && (
          <div className="tile-line" style={{ gridTemplateColumns: `repeat(${columns}, 1fr)` }}>
            {PLACEHOLDERS.map((key) => (
              <span key={key} className="skeleton tile-placeholder" />
            ))}
          </div>
        )}
        {rows.length === 0 && idle && <Empty title={emptyTitle} hint={emptyHint} />}
        {/* biome-ignore lint/a11y/useSemanticElements: tiles that come and go make no table */}
        <div
          className="tile-space"
          role="grid"
          tabIndex={-1}
          aria-label={label}
          style={{ height: space }}
          onKeyDown={walk.onKeyDown}
          onBlur={walk.onBlur}
        >
          {drawnLines(sight, lineHeight, lines, focusedLine).map((line) => (
            // biome-ignore lint/a11y/useSemanticElements: as above
            <div
              key={line}
              className="tile-line"
              role="row"
              tabIndex={-1}
              style={{
                top: line * lineHeight,
                height: tileHeight,
                gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
              }}
            >
              {rows.slice(line * columns, (line + 1) * columns).map((row, column) => (
                <Cell
                  key={rowKey(row)}
                  walk={walk}
                  position={line * columns + column}
                  className="tile-place"
                >
                  {render(row, line * columns + column)}
                </Cell>
              ))}
            </div>
          ))}
        </div>
      </div>
      <div className="list-foot">
        {loading && rows.length > 0 && 'Loading more…'}
        <span className="end">
          <RefreshButton loading={loading} onRefresh={refresh} />
        </span>
      </div>
    </div>
  );
}

function viewportHeight(rowCount: number, space: number, fit: boolean): number {
  if (rowCount === 0) return fit ? 140 : 200;
  return fit ? Math.min(VIEWPORT_HEIGHT, space + 4) : VIEWPORT_HEIGHT;
}

function useColumns(viewport: React.RefObject<HTMLElement | null>, tileMinWidth: number): number {
  const [columns, setColumns] = useState(1);
  useLayoutEffect(() => {
    const element = viewport.current;
    if (element === null) return;
    const measure = () => {
      const { paddingLeft, paddingRight } = getComputedStyle(element);
      const padding = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
      setColumns(tileColumns(element.clientWidth - padding, tileMinWidth));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [viewport, tileMinWidth]);
  return columns;
}
