import { useEffect, useState } from 'react';
import type {
  ItemPageAnswer,
  ItemVariantsAnswer,
  ItemWatchAnswer,
  ObservedBook,
  StoredHistory,
} from '#shared/answers/market-data.ts';
import { engine } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { useStableList } from '../../lib/stable-list.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { rememberItem } from '../../search/recent-items.ts';

/** The age at which a read of the book is followed by the next. */
const ITEM_WATCH_MS = 5000;
const WATCH_FLOOR_MS = 1000;
const PAGE_PENDING_MS = 250;

export type ItemReadState<Value> =
  { state: 'loading' } | { state: 'ready'; value: Value } | { state: 'failed'; error: string };

export type PageState = ItemReadState<ItemPageAnswer>;
export type HistoryState = ItemReadState<StoredHistory | null>;

export const LOADING = { state: 'loading' } as const;

export function readState<Value>(answer: Promise<Value>): Promise<ItemReadState<Value>> {
  return answer.then(
    (value) => ({ state: 'ready', value }),
    (error) => ({ state: 'failed', error: sentenceOf(error) }),
  );
}

export function answerOf<Value>(read: ItemReadState<Value>): Value | null {
  return read.state === 'ready' ? read.value : null;
}

function sameRead(held: ObservedBook | null, book: ObservedBook | null): boolean {
  return (['observedAt', 'currency', 'etag'] as const).every((key) => held?.[key] === book?.[key]);
}

/** The very same page where the answer tells nothing new, so that nothing is drawn or flashes. */
function withQuote(page: PageState, { book, status, converted }: ItemWatchAnswer): PageState {
  if (page.state !== 'ready') return page;
  const { value } = page;
  if (sameRead(value.book, book) && value.status?.kind === status?.kind) return page;
  return { state: 'ready', value: { ...value, book, status, converted } };
}

/** None where Steam has no market to watch. */
function waitMsAfter({ book, status }: ItemWatchAnswer): number | null {
  if (!book) return status?.kind === 'absent' ? null : ITEM_WATCH_MS;
  const ageMs = Math.max(0, Date.now() - Date.parse(book.observedAt)) || 0;
  return Math.max(WATCH_FLOOR_MS, ITEM_WATCH_MS - ageMs);
}

/** Reads an item's page and keeps its book fresh. Answers the operation that stops it. */
export function watchItem(
  name: string,
  accountIds: readonly string[],
  show: (page: PageState) => void,
): () => void {
  let page: PageState = LOADING;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  const hasAccounts = accountIds.length > 0;

  function take(next: PageState): void {
    if (isStopped || next === page) return;
    page = next;
    show(page);
  }

  async function watch(): Promise<void> {
    const quote = await engine.itemWatch(name).catch(() => null);
    if (isStopped) return;
    let waitMs: number | null = ITEM_WATCH_MS;
    if (quote && page.state !== 'loading') {
      take(withQuote(page, quote));
      waitMs = waitMsAfter(quote);
    } else if (quote && hasAccounts) {
      waitMs = PAGE_PENDING_MS;
    }
    if (waitMs !== null) timer = setTimeout(watch, waitMs);
  }

  if (hasAccounts) void readState(engine.itemPage(name, accountIds)).then(take);
  void watch();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}

/** All that an item's page reads, each by itself: a slow history never holds the book back. */
export function useItemReads(name: string, scope: readonly string[]) {
  const accountIds = useStableList(scope);
  const [page, setPage] = useState<PageState>(LOADING);
  const [history, setHistory] = useState<HistoryState>(LOADING);
  const [variants, setVariants] = useState<ItemVariantsAnswer | null>(null);

  useEffect(() => watchItem(name, accountIds, setPage), [name, accountIds]);
  useNewest([name, accountIds], (whileNewest) => {
    const takeVariants = whileNewest((answer: ItemVariantsAnswer | null) => {
      if (answer) setVariants(answer);
      rememberItem({ name, imageUrl: answer?.imageUrl ?? null });
    });
    if (accountIds.length > 0) {
      engine.itemVariants(name, accountIds).then(takeVariants, () => takeVariants(null));
    }
    void readState(engine.itemHistory(name)).then(whileNewest(setHistory));
  });

  return { page, history, variants };
}
