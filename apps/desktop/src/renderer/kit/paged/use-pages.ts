import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from '../../lib/store.ts';
import {
  nextCursorOf,
  type PagedView,
  type PageLoader,
  type PageMode,
  PageReader,
} from './reader.ts';
import { nearEnd } from './window.ts';

export interface Pages<Row> extends PagedView<Row> {
  reader: PageReader<Row>;
  nextCursor: string | null;
  total: number | null;
}

/** The pages of a list, read anew whenever another loader comes. */
export function usePages<Row>(
  load: PageLoader<Row>,
  mode: PageMode,
  onLanded: (view: PagedView<Row>) => void,
): Pages<Row> {
  const landed = useRef(onLanded);
  useLayoutEffect(() => {
    landed.current = onLanded;
  });
  const [reader] = useState(() => new PageReader<Row>(mode, (view) => landed.current(view)));
  useEffect(() => {
    reader.open(load);
    return () => reader.close();
  }, [reader, load]);
  const view = useStore(reader.store);
  const shownLast = mode === 'endless' ? view.pages.at(-1) : view.pages[view.shown];
  return {
    ...view,
    reader,
    nextCursor: nextCursorOf(view, mode),
    total: shownLast?.total.quantity ?? null,
  };
}

export interface Viewport {
  /** In whole steps, so that small moves draw nothing anew. */
  scrollTop: number;
  height: number;
  onScroll: () => void;
}

/** What of the list is in sight; it begins at its top whenever the list begins anew. */
export function useViewport(
  viewport: RefObject<HTMLElement | null>,
  step: number,
  fromTop: number,
): Viewport {
  const [scrollTop, setScrollTop] = useState(0);
  const [height, setHeight] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list began anew, so show its top
  useLayoutEffect(() => {
    viewport.current?.scrollTo({ top: 0 });
    setScrollTop(0);
  }, [viewport, fromTop]);
  useLayoutEffect(() => {
    const element = viewport.current;
    if (element === null) return;
    const measure = () => setHeight(element.clientHeight);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [viewport]);
  const onScroll = () => {
    setScrollTop(Math.floor((viewport.current?.scrollTop ?? 0) / step) * step);
  };
  return { scrollTop, height, onScroll };
}

/** Asks for the next page when the scroll has come near the end; answers the test to run on a scroll. */
export function useLoadMore<Row>(
  { reader, rows, nextCursor, loading, error }: Pages<Row>,
  viewport: RefObject<HTMLElement | null>,
  layout: number,
  enabled = true,
): () => void {
  const loadMore = () => {
    const element = viewport.current;
    if (!enabled || element === null || nextCursor === null || loading) return;
    if (nearEnd(element.scrollTop, element.clientHeight, element.scrollHeight)) reader.next();
  };
  // A page that failed is asked for again only when the person scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what moves the end of the list
  useEffect(() => {
    if (error === '') loadMore();
  }, [rows.length, layout, nextCursor, loading]);
  return loadMore;
}
