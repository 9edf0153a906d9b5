import { type ReactNode, type RefObject, useLayoutEffect, useMemo, useState } from 'react';
import { useViewport, type Viewport } from './use-pages.ts';
import { Cell, useWalk, type Walk } from './walk.tsx';
import { drawnRows, type ExpandedRow, ROW_HEIGHT } from './window.ts';

interface WindowedRows<Row> {
  rows: readonly Row[];
  rowKey: (row: Row) => string;
  /** The one row that is open, and takes more room than the others. */
  expandedKey?: string;
  rowHeight?: number;
  /** Another value whenever the list begins anew. */
  beginning: number;
}

interface RowWindow<Row> extends Pick<WindowedRows<Row>, 'rows' | 'rowKey'> {
  rowHeight: number;
  sight: Viewport;
  walk: Walk;
  expanded: ExpandedRow | null;
  /** The height of all rows, the open one included. */
  space: number;
}

/** Which rows of a list of any length are worth drawing. */
export function useRowWindow<Row>(
  viewport: RefObject<HTMLElement | null>,
  { rows, rowKey, expandedKey, rowHeight = ROW_HEIGHT, beginning }: WindowedRows<Row>,
): RowWindow<Row> {
  const sight = useViewport(viewport, rowHeight, beginning);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a row's key never changes
  const position = useMemo(
    () => (expandedKey === undefined ? -1 : rows.findIndex((row) => rowKey(row) === expandedKey)),
    [rows, expandedKey],
  );
  const room = useExpandedRoom(viewport, position < 0 ? undefined : expandedKey, rowHeight);
  const lines = Math.max(1, Math.floor(sight.height / rowHeight));
  const walk = useWalk({ count: rows.length, columns: 1, lines }, beginning);
  const expanded = position < 0 ? null : { position, room };
  const space = rows.length * rowHeight + (expanded?.room ?? 0);
  return { rows, rowKey, rowHeight, sight, walk, expanded, space };
}

/** Stands in the viewport, as tall as if every row were drawn. */
export function RowSpace<Row>({
  list: { rows, rowKey, rowHeight, sight, walk, expanded, space },
  render,
}: {
  list: RowWindow<Row>;
  render: (row: Row) => ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the rows in it
    <div
      className="row-space"
      style={{ height: space }}
      onKeyDown={walk.onKeyDown}
      onBlur={walk.onBlur}
    >
      {drawnRows(sight, rows.length, expanded, walk.current, rowHeight).map((index) => {
        const row = rows[index];
        if (row === undefined) return null;
        const open = index === expanded?.position;
        const below = expanded !== null && index > expanded.position ? expanded.room : 0;
        return (
          <Cell
            key={rowKey(row)}
            walk={walk}
            position={index}
            className="row-place"
            expanded={open}
            style={{ top: index * rowHeight + below, height: open ? undefined : rowHeight }}
          >
            {render(row)}
          </Cell>
        );
      })}
    </div>
  );
}

/** How much taller the open row is than the others, as it changes. */
function useExpandedRoom(
  viewport: RefObject<HTMLElement | null>,
  expandedKey: string | undefined,
  rowHeight: number,
): number {
  const [room, setRoom] = useState(0);
  useLayoutEffect(() => {
    const place = viewport.current?.querySelector<HTMLElement>('.row-place[data-expanded]');
    if (expandedKey === undefined || !place) {
      setRoom(0);
      return;
    }
    const measure = () => setRoom(place.offsetHeight - rowHeight);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(place);
    return () => observer.disconnect();
  }, [viewport, expandedKey, rowHeight]);
  return room;
}
