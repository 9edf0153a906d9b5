import { useMemo, useState } from 'react';
import { PagedGrid } from '../../kit/paged/grid.tsx';
import { GroupBlock } from '../../kit/paged/group.tsx';
import type { PageLoader } from '../../kit/paged/reader.ts';
import { PagedRows } from '../../kit/paged/rows.tsx';

const PAGE = 100;

/** `?rows=` and `?page=` choose how many rows there are and how many come at once. */
const parameters = new URLSearchParams(location.search);
const total = Number(parameters.get('rows') ?? 1000);
const pageSize = Number(parameters.get('page') ?? PAGE);

function numbers(count: number, size: number): PageLoader<number> {
  return async (cursor = '0') => {
    const first = Number(cursor);
    const failing = (window as unknown as { failing?: boolean }).failing;
    if (first > 0) {
      (window as unknown as { asked: number }).asked += 1;
      if (failing) {
        // As from a shell, the answer comes after the question has been drawn.
        await new Promise(requestAnimationFrame);
        await new Promise((drawn) => setTimeout(drawn));
        throw new Error('The engine is not running');
      }
    }
    const rows = Array.from({ length: Math.min(size, count - first) }, (_, index) => first + index);
    const next = first + rows.length;
    return {
      kind: 'page',
      rows,
      nextCursor: next < count ? String(next) : null,
      total: { quantity: count },
    };
  };
}

/** The lists of the window over a read of numbers, in a pane of a fixed height as they are there. */
export default function Paged() {
  return (
    <div className="pane" style={{ height: '100vh' }}>
      <List />
    </div>
  );
}

function List() {
  const [open, setOpen] = useState<number>();
  const load = useMemo(() => numbers(total, pageSize), []);
  const members = useMemo(() => numbers(7, PAGE), []);
  if (parameters.get('list') === 'grid') {
    return (
      <PagedGrid
        label="Numbers"
        load={load}
        rowKey={String}
        render={(row) => (
          // biome-ignore lint/a11y/useSemanticElements: a tile is a cell of a grid that is no table
          <div role="gridcell" tabIndex={0} className="tile">
            {row}
          </div>
        )}
      />
    );
  }
  return (
    <PagedRows
      load={load}
      rowKey={String}
      infinite={parameters.get('list') !== 'turning'}
      expandedKey={open === undefined ? undefined : String(open)}
      viewportCap={640}
      render={(row) => (
        <GroupBlock
          name={`Group ${row}`}
          imageUrl={null}
          open={row === open}
          onToggle={() => setOpen(row === open ? undefined : row)}
        >
          <PagedRows
            load={members}
            rowKey={String}
            render={(member) => <div className="row copy-row">{member}</div>}
            nested
            infinite
            viewportCap={220}
          />
        </GroupBlock>
      )}
    />
  );
}
