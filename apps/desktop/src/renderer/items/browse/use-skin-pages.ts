import { useEffect, useRef, useState } from 'react';
import type { SkinsPage } from '#shared/answers/catalogue.ts';
import { engine } from '../../lib/engine.ts';
import { useLatest } from '../../lib/latest.ts';
import type { SearchChip } from '../../search/chip.ts';
import { browseChips } from '../../search/filters.ts';

const SKIN_PAGE_SIZE = 50;
/** A first page that comes sooner shows without a flash of placeholders. */
const SLOW_MS = 160;
const SCROLLED_PX = 4;
const AHEAD_PX = 250;

/** Chips with the same key name the same skins. */
export function browseKey(chips: readonly SearchChip[]): string {
  return JSON.stringify(browseChips(chips));
}

/** A skin never shows twice, even when the catalogue moved between two pages. */
export function appendPage(held: SkinsPage, page: SkinsPage): SkinsPage {
  const shown = new Set(held.skins.map(({ name }) => name));
  return { ...page, skins: [...held.skins, ...page.skins.filter(({ name }) => !shown.has(name))] };
}

function scrollParent(element: Element | null): HTMLElement | null {
  const parent = element?.parentElement ?? null;
  if (!parent) return null;
  return ['auto', 'scroll'].includes(getComputedStyle(parent).overflowY)
    ? parent
    : scrollParent(parent);
}

export type SkinPages = ReturnType<typeof useSkinPages>;

/** The skins that chips name, read a page at a time for as long as their end is in sight. */
export function useSkinPages(chips: readonly SearchChip[], hidden: boolean) {
  const key = browseKey(chips);
  const [held, setHeld] = useState<{ key: string; page: SkinsPage } | null>(null);
  const [failed, setFailed] = useState(false);
  const [slow, setSlow] = useState(false);
  const [scrolled, setScrolled] = useState(false);
  const [panel, panelRef] = useState<HTMLElement | null>(null);
  const [end, endRef] = useState<HTMLElement | null>(null);
  /** Replaced with the key, which is how a late answer knows that nobody wants it. */
  const query = useRef<{ key: string; isLoading: boolean; lastOffset?: number } | null>(null);

  const load = useLatest(async (offset: number) => {
    const asked = query.current;
    if (asked?.key !== key || asked.isLoading) return;
    asked.isLoading = true;
    asked.lastOffset = offset;
    setFailed(false);
    const page = await engine
      .catalogueSkins(browseChips(chips), offset, SKIN_PAGE_SIZE)
      .catch(() => null);
    if (query.current !== asked) return;
    asked.isLoading = false;
    if (!page) return setFailed(true);
    setHeld((before) => ({
      key,
      page: offset > 0 && before?.key === key ? appendPage(before.page, page) : page,
    }));
  });

  useEffect(() => {
    query.current = { key, isLoading: false };
    setSlow(false);
    setScrolled(false);
    void load(0);
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => {
      query.current = null;
      clearTimeout(timer);
    };
  }, [key, load]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other chips are watched from their own start.
  useEffect(() => {
    const container = hidden || scrolled ? null : scrollParent(panel);
    if (!container) return;
    const start = container.scrollTop;
    const look = () => setScrolled(container.scrollTop - start > SCROLLED_PX);
    container.addEventListener('scroll', look);
    return () => container.removeEventListener('scroll', look);
  }, [key, hidden, scrolled, panel]);

  const current = held?.key === key ? held.page : null;
  useEffect(() => {
    const next = current?.next ?? null;
    if (hidden || failed || next === null || !end) return;
    const observer = new IntersectionObserver(
      (entries) => {
        // This watch lives on until the answer to its own question is drawn.
        if (entries.at(-1)?.isIntersecting && query.current?.lastOffset !== next) void load(next);
      },
      { root: scrollParent(end), rootMargin: `0px 0px ${scrolled ? AHEAD_PX : 0}px` },
    );
    observer.observe(end);
    return () => observer.disconnect();
  }, [current, hidden, failed, scrolled, end, load]);

  return {
    /** Of earlier chips, until the first page of these has come. */
    shown: held?.page ?? null,
    /** None while what is shown is of earlier chips. */
    total: current?.total ?? null,
    failed,
    slow,
    retry: () => void load(current?.next ?? 0),
    panelRef,
    endRef,
  };
}
