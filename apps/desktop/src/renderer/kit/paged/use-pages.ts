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

/** The viewport's scroll offset in whole steps, so that small moves draw nothing anew. */
export function useScroll(
  viewport: RefObject<HTMLElement | null>,
  step: number,
  fromTop: number,
): [scrollTop: number, onScroll: () => void] {
  const [scrollTop, setScrollTop] = useState(0);
  const onScroll = () => {
    setScrollTop(Math.floor((viewport.current?.scrollTop ?? 0) / step) * step);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list began anew, so show its top
  useLayoutEffect(() => {
    viewport.current?.scrollTo({ top: 0 });
    setScrollTop(0);
  }, [viewport, fromTop]);
  return [scrollTop, onScroll];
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
