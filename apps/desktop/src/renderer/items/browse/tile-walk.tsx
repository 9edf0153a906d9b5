import { type ReactElement, useLayoutEffect, useState } from 'react';
import { Cell, useWalk } from '../../kit/paged/walk.tsx';

/** How far Page Up and Page Down lead. */
const LEAP = 5;

interface TileWalkProps {
  className: string;
  /** Each with a key of its own. */
  children: readonly ReactElement[];
}

/** Tiles in as many columns as have room. Tab reaches one of them, and the arrow keys the others. */
export function TileWalk({ className, children }: TileWalkProps) {
  const [grid, measure] = useState<HTMLElement | null>(null);
  const columns = useColumns(grid);
  const walk = useWalk({ count: children.length, columns, lines: LEAP }, 0);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its tiles take the focus
    <div ref={measure} className={className} onKeyDown={walk.onKeyDown} onBlur={walk.onBlur}>
      {children.map((tile, position) => (
        <Cell key={tile.key} walk={walk} position={position} className="tile-cell">
          {tile}
        </Cell>
      ))}
    </div>
  );
}

function useColumns(grid: HTMLElement | null): number {
  const [columns, setColumns] = useState(1);
  useLayoutEffect(() => {
    if (!grid) return;
    const count = () => setColumns(getComputedStyle(grid).gridTemplateColumns.split(' ').length);
    // At once, or a key that is pressed before the first frame would go by a single column.
    count();
    const observer = new ResizeObserver(count);
    observer.observe(grid);
    return () => observer.disconnect();
  }, [grid]);
  return columns;
}
