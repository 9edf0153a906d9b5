import {
  type RefObject,
  startTransition,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { DOUBLE_CLICK_MS } from '../../lib/double-click.ts';
import { useReadAgain } from '../../lib/engine-state.ts';
import { useLatest } from '../../lib/latest.ts';
import { useStore } from '../../lib/store.ts';
import { bringIntoSight } from '../into-sight.ts';
import {
  nextCursorOf,
  type PagedView,
  type PageLoader,
  type PageMode,
  PageReader,
} from './reader.ts';
import { nearEnd, type Sight } from './window.ts';

export interface Pages<Row> extends PagedView<Row> {
  reader: PageReader<Row>;
  nextCursor: string | null;
  total: number | null;
}

/**
 * The pages of a list, read from its top whenever another loader comes, and where they stand
 * whenever another revision does.
 */
export function usePages<Row>(
  load: PageLoader<Row>,
  mode: PageMode,
  onLanded: (view: PagedView<Row>) => void,
  revision = 0,
): Pages<Row> {
  const landed = useLatest(onLanded);
  const [reader] = useState(() => new PageReader<Row>(mode, landed));
  useEffect(() => {
    reader.open(load);
    return () => reader.close();
  }, [reader, load]);
  const read = useRef({ load, revision });
  useEffect(() => {
    if (read.current.load === load && read.current.revision !== revision) reader.renew();
    read.current = { load, revision };
  }, [reader, load, revision]);
  const view = useStore(reader.store);
  useReadAgain(view.error !== '', reader.renew);
  const shownLast = mode === 'endless' ? view.pages.at(-1) : view.pages[view.shown];
  return {
    ...view,
    reader,
    nextCursor: nextCursorOf(view, mode),
    total: shownLast?.total.quantity ?? null,
  };
}

export interface Viewport extends Sight {
  onScroll: () => void;
}

const REST_MS = 50;

/**
 * What of the list is in sight, in whole steps, so that small moves draw nothing anew. It begins at
 * its top whenever the list begins anew.
 */
export function useViewport(
  viewport: RefObject<HTMLElement | null>,
  step: number,
  fromTop: number,
): Viewport {
  const [height, setHeight] = useState(0);
  const [latest, setLatest] = useState({ fromTop, scrollTop: 0, hasLeapt: true });
  const at = latest.fromTop === fromTop ? latest : { fromTop, scrollTop: 0, hasLeapt: true };
  const { scrollTop, hasLeapt } = at;
  // The drawing may lag behind the scroll, so what is to be drawn next is taken from here alone.
  const offset = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list began anew, so show its top
  useLayoutEffect(() => {
    // To scroll a list that is at its top would cost a layout.
    if (offset.current > 0) viewport.current?.scrollTo({ top: 0 });
    offset.current = 0;
  }, [viewport, fromTop]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each leap begins the rest anew
  useEffect(() => {
    if (!hasLeapt) return;
    const timer = setTimeout(() => {
      setLatest({ fromTop, scrollTop: inSteps(offset.current, step), hasLeapt: false });
    }, REST_MS);
    return () => clearTimeout(timer);
  }, [fromTop, scrollTop, hasLeapt, step]);
  useLayoutEffect(() => {
    const element = viewport.current;
    if (element === null) return;
    let seen = 0;
    let timer = 0;
    const measure = () => {
      const { clientHeight } = element;
      setHeight(clientHeight);
      if (clientHeight < seen) {
        clearTimeout(timer);
        timer = window.setTimeout(() => showFocused(element), DOUBLE_CLICK_MS);
      }
      seen = clientHeight;
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => {
      clearTimeout(timer);
      observer.disconnect();
    };
  }, [viewport]);
  const onScroll = () => {
    const before = offset.current;
    offset.current = viewport.current?.scrollTop ?? 0;
    const next = inSteps(offset.current, step);
    if (next === inSteps(before, step)) return;
    const isLeap = Math.abs(offset.current - before) > height;
    startTransition(() => setLatest({ fromTop, scrollTop: next, hasLeapt: isLeap }));
  };
  return { scrollTop, height, hasLeapt, onScroll };
}

/** What opens below a list for the item just pressed may cover that very item. */
function showFocused(viewport: HTMLElement): void {
  const { activeElement } = document;
  if (viewport.contains(activeElement)) bringIntoSight(activeElement);
}

function inSteps(offset: number, step: number): number {
  return Math.floor(offset / step) * step;
}

/**
 * Asks for the next page when the scroll has come near the end, or with `anywhere` wherever it is;
 * answers the test to run on a scroll.
 */
export function useLoadMore<Row>(
  { reader, rows, nextCursor, loading, halted }: Pages<Row>,
  viewport: RefObject<HTMLElement | null>,
  layout: number,
  enabled = true,
  anywhere = false,
): () => void {
  const loadMore = () => {
    const element = viewport.current;
    if (!enabled || element === null || nextCursor === null) return;
    const { scrollTop, clientHeight, scrollHeight } = element;
    if (anywhere || nearEnd(scrollTop, clientHeight, scrollHeight)) reader.next();
  };
  // A page that did not come is asked for again only when the person scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what moves the end of the list
  useEffect(() => {
    if (!halted) loadMore();
  }, [rows.length, layout, nextCursor, loading, anywhere]);
  return loadMore;
}
