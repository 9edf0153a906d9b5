import { type CSSProperties, type ReactNode, useRef } from 'react';
import { Button } from '../button.tsx';
import { Empty } from '../panels.tsx';
import { ListError, ListHead, RefreshButton } from './frame.tsx';
import type { PagedView, PageLoader } from './reader.ts';
import { RowSpace, useRowWindow } from './row-space.tsx';
import { type Pages, useLoadMore, usePages } from './use-pages.ts';
import { ROW_HEIGHT } from './window.ts';

const EXPANDED_VIEWPORT_CAP = 560;
const EMPTY_HEIGHT = 200;
const PLACEHOLDERS = ['a', 'b', 'c', 'd', 'e'];

interface PagedRowsProps<Row> {
  /** Keep the same function while scope, filter and sort stay: another one begins a new read. */
  load: PageLoader<Row>;
  /** Another number reads what is shown once more, in its place. */
  revision?: number;
  render: (row: Row) => ReactNode;
  rowKey: (row: Row) => string;
  /** Told whenever other rows are shown, and how many there are in all. */
  onRows?: (rows: readonly Row[], total: number) => void;
  /** What the list shows has changed since it was read. */
  isOld?: boolean | undefined;
  emptyTitle?: string;
  emptyHint?: ReactNode;
  header?: ReactNode;
  expandedKey?: string;
  viewportCap?: number;
  /** The list stands inside an open group. */
  nested?: boolean;
  /** Pages gather under one another instead of being turned. */
  infinite?: boolean;
  /** All pages are read one after another, also while nobody scrolls. */
  whole?: boolean;
  noun?: string;
}

/** A list of rows of one height, one of which may be open. */
export function PagedRows<Row>({
  load,
  revision,
  render,
  rowKey,
  onRows,
  isOld,
  emptyTitle = 'Nothing here yet',
  emptyHint,
  header,
  expandedKey,
  viewportCap = 480,
  nested = false,
  infinite = false,
  whole = false,
  noun = 'records',
}: PagedRowsProps<Row>) {
  const viewport = useRef<HTMLDivElement>(null);
  const onLanded = ({ rows, pages, shown }: PagedView<Row>) => {
    const page = infinite ? pages.at(-1) : pages[shown];
    if (page) onRows?.(rows, page.total.quantity);
  };
  const pages = usePages(load, infinite ? 'endless' : 'turning', onLanded, revision);
  const { rows, loading, error, reader } = pages;
  const list = useRowWindow(viewport, { rows, rowKey, expandedKey, beginning: pages.fromTop });
  const { space, sight } = list;

  const opening = nested && pages.pages.length === 0 && error === '';
  const cap =
    expandedKey === undefined ? viewportCap : Math.max(viewportCap, EXPANDED_VIEWPORT_CAP);
  const height = opening
    ? ROW_HEIGHT
    : rows.length === 0
      ? Math.min(EMPTY_HEIGHT, viewportCap)
      : Math.min(cap, space);
  // What is in sight is drawn before the rest is read.
  const readsOn = whole && !sight.hasLeapt;
  const loadMore = useLoadMore(pages, viewport, height + space, infinite, readsOn);

  function onScroll(): void {
    sight.onScroll();
    if (infinite) loadMore();
    else if (!loading && isAtBottom(viewport.current)) reader.next();
  }

  return (
    <div className="list" aria-busy={loading} data-nested={nested || undefined}>
      <ListHead
        total={pages.total}
        noun={nested ? 'in this group' : noun}
        isOld={isOld}
        onRefresh={() => reader.refresh()}
      >
        {header}
      </ListHead>
      <ListError error={error} />
      <div
        ref={viewport}
        className="scroll"
        style={{ '--wanted': `${height}px` } as CSSProperties}
        data-fit={nested || undefined}
        onScroll={onScroll}
      >
        {rows.length === 0 &&
          loading &&
          PLACEHOLDERS.slice(0, opening ? 1 : undefined).map((key) => <Placeholder key={key} />)}
        {rows.length === 0 && !loading && error === '' && (
          <Empty title={emptyTitle} hint={emptyHint} />
        )}
        <RowSpace list={list} render={render} />
      </div>
      <Foot pages={pages} nested={nested} infinite={infinite} />
    </div>
  );
}

interface FootProps<Row> {
  pages: Pages<Row>;
  nested: boolean;
  infinite: boolean;
}

function Foot<Row>({ pages, nested, infinite }: FootProps<Row>) {
  const { loading, reader, rows, nextCursor, shown, dropped } = pages;
  const loadingMore = loading && rows.length > 0;
  if (infinite && nested && !loadingMore && nextCursor === null) return null;
  const refresh = !nested && <RefreshButton loading={loading} onRefresh={() => reader.refresh()} />;
  if (infinite) {
    return (
      <div className="list-foot">
        {loadingMore && 'Loading more…'}
        <span className="end">{refresh}</span>
      </div>
    );
  }
  return (
    <div className="list-foot">
      Page {dropped + shown + 1}
      <span className="end">
        <Button
          size="sm"
          variant="ghost"
          icon="chevron-left"
          repeats
          disabled={loading || shown === 0}
          onClick={() => reader.previous()}
        >
          Previous page
        </Button>
        <Button
          size="sm"
          variant="ghost"
          iconRight="chevron-right"
          repeats
          disabled={loading || nextCursor === null}
          onClick={() => reader.next()}
        >
          Next page
        </Button>
        {refresh}
      </span>
    </div>
  );
}

function Placeholder() {
  return (
    <div className="row row-placeholder">
      <span className="skeleton row-placeholder-picture" />
      <span>
        <span className="skeleton row-placeholder-name" />
        <span className="skeleton row-placeholder-meta" />
      </span>
    </div>
  );
}

/** A page that does not scroll is never turned by itself. */
function isAtBottom(element: HTMLElement | null): boolean {
  if (element === null || element.scrollTop <= 0) return false;
  return element.scrollHeight - element.scrollTop - element.clientHeight <= 2;
}
