import { merged } from '../../lib/merged.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { createStore, type Store } from '../../lib/store.ts';

interface LoadedPage<Row> {
  kind: 'page';
  rows: Row[];
  nextCursor?: string | null;
  total: { quantity: number };
}

export type PageAnswer<Row> = LoadedPage<Row> | { kind: string };

/** Reads one page; another function means another read. */
export type PageLoader<Row> = (cursor?: string) => Promise<PageAnswer<Row>>;

/** Pages gather under one another, or take each other's place. */
export type PageMode = 'endless' | 'turning';

export interface PagedView<Row> {
  /** All that were read, or in a turning list the latest few. */
  pages: readonly LoadedPage<Row>[];
  /** In a turning list, the place of the page that is shown among those kept. */
  shown: number;
  /** How many pages of this read came before the kept ones. */
  dropped: number;
  /** The rows to draw. */
  rows: readonly Row[];
  /** Moves on whenever the list begins at its top again. */
  fromTop: number;
  loading: boolean;
  error: string;
  /** The last question brought no page, so the list asks no further by itself. */
  halted: boolean;
}

const KEPT_PAGES = 8;

/** Shown together with what was read, or each list would be drawn twice. */
const HAS_READ = { loading: false, halted: false, error: '' } as const;

/**
 * Reads the pages of one list. Only the latest question may change what is shown: an answer that
 * a newer one or another loader has overtaken is dropped.
 */
export class PageReader<Row> {
  readonly store: Store<PagedView<Row>> = createStore<PagedView<Row>>({
    pages: [],
    shown: 0,
    dropped: 0,
    rows: [],
    fromTop: 0,
    loading: false,
    error: '',
    halted: false,
  });
  private readonly mode: PageMode;
  private readonly landed: (view: PagedView<Row>) => void;
  private load: PageLoader<Row> | undefined;
  /** The loader whose pages are shown; after a failure that may still be an earlier one. */
  private source: PageLoader<Row> | undefined;
  private ticket = 0;
  /** How many pages an endless list should have. One read anew meanwhile gets so many at once. */
  private wanted = 0;

  constructor(mode: PageMode, landed: (view: PagedView<Row>) => void) {
    this.mode = mode;
    this.landed = landed;
  }

  open(load: PageLoader<Row>): void {
    this.load = load;
    this.wanted = 0;
    this.refresh();
  }

  close(): void {
    this.ticket += 1;
    this.load = undefined;
  }

  refresh(): void {
    this.change({ error: '' });
    void this.fetch();
  }

  /**
   * Reads all that is shown once more, and leaves the list where it is scrolled to. Notices come
   * faster than a long list is read, and each read is finished, or none would ever be shown.
   */
  readonly renew = merged(() => {
    const { pages } = this.store.read();
    if (this.source !== this.load || pages.length === 0) return this.fetch();
    return this.ask(async (load, isLatest) => {
      const read = () => this.readAgain(load, isLatest);
      return (await read()) || (await read());
    });
  });

  /**
   * Reads on behind the page that is shown last. A failure stays in sight meanwhile: to take its
   * notice away would move the end of the list, which is a scroll, and would ask again.
   */
  next(): void {
    const view = this.store.read();
    const cursor = nextCursorOf(view, this.mode);
    if (!cursor) return;
    if (this.mode === 'endless') this.wanted = view.pages.length + 1;
    if (view.loading) return;
    // The pages of two reads make no list, so the present one begins at its top.
    void this.fetch(this.source === this.load ? cursor : undefined);
  }

  /** Shows the page before as it was read. */
  previous(): void {
    const view = this.store.read();
    if (view.shown === 0 || view.loading) return;
    this.show({ ...view, shown: view.shown - 1, fromTop: view.fromTop + 1 });
  }

  private fetch(cursor?: string): Promise<void> {
    return this.ask(async (load, isLatest) => {
      let follows = cursor !== undefined;
      let answer = await load(cursor);
      if (isLatest() && answer.kind === 'stale-page') {
        // The data moved under the cursor. Whoever has scrolled this far must not lose the place.
        if (follows && this.mode === 'endless') {
          return this.readAgain(load, isLatest);
        }
        follows = false;
        answer = await load();
      }
      if (!isLatest() || !isPage(answer)) return false;
      this.source = load;
      this.land(answer, follows);
      return true;
    });
  }

  /** Reads the list once more, as far as it is shown or wanted; answers whether that succeeded. */
  private async readAgain(load: PageLoader<Row>, isLatest: () => boolean): Promise<boolean> {
    const count = () => Math.max(this.store.read().pages.length, this.wanted);
    const pages = await readPages(load, count, isLatest);
    if (pages) this.show({ ...this.store.read(), ...HAS_READ, pages });
    return pages !== null;
  }

  /** `work` shows what it brings, and answers whether it brought anything. */
  private async ask(
    work: (load: PageLoader<Row>, isLatest: () => boolean) => Promise<boolean>,
  ): Promise<void> {
    const { load } = this;
    if (load === undefined) return;
    this.ticket += 1;
    const ticket = this.ticket;
    const isLatest = () => ticket === this.ticket;
    let error = '';
    this.change({ loading: true });
    try {
      if (await work(load, isLatest)) return;
    } catch (failure) {
      error = sentenceOf(failure) || String(failure);
    }
    if (isLatest()) this.change({ loading: false, halted: true, error });
  }

  private land(page: LoadedPage<Row>, follows: boolean): void {
    const view = { ...this.store.read(), ...HAS_READ };
    if (!follows) {
      this.wanted = 0;
      this.show({ ...view, pages: [page], shown: 0, dropped: 0, fromTop: view.fromTop + 1 });
    } else if (this.mode === 'endless') {
      this.show({ ...view, pages: [...view.pages, page] });
    } else {
      const pages = [...view.pages.slice(0, view.shown + 1), page];
      const dropped = Math.max(0, pages.length - KEPT_PAGES);
      this.show({
        ...view,
        pages: pages.slice(dropped),
        shown: pages.length - dropped - 1,
        dropped: view.dropped + dropped,
        fromTop: view.fromTop + 1,
      });
    }
  }

  private show(view: PagedView<Row>): void {
    const rows =
      this.mode === 'endless'
        ? view.pages.flatMap((page) => page.rows)
        : (view.pages[view.shown]?.rows ?? []);
    const shown = { ...view, rows };
    this.store.publish(shown);
    this.landed(shown);
  }

  private change(change: Partial<PagedView<Row>>): void {
    this.store.publish({ ...this.store.read(), ...change });
  }
}

/** Where the page that is shown last goes on, if it does. */
export function nextCursorOf<Row>({ pages, shown }: PagedView<Row>, mode: PageMode): string | null {
  return (mode === 'endless' ? pages.at(-1) : pages[shown])?.nextCursor || null;
}

/** The first pages of a list, up to `count`; nothing when the data moved or nobody waits any more. */
async function readPages<Row>(
  load: PageLoader<Row>,
  count: () => number,
  isWanted: () => boolean,
): Promise<LoadedPage<Row>[] | null> {
  const pages: LoadedPage<Row>[] = [];
  let cursor: string | undefined;
  do {
    const answer = await load(cursor);
    if (!isPage(answer) || !isWanted()) return null;
    pages.push(answer);
    cursor = answer.nextCursor ?? undefined;
  } while (cursor && pages.length < count());
  return pages;
}

function isPage<Row>(answer: PageAnswer<Row>): answer is LoadedPage<Row> {
  return answer.kind === 'page';
}
