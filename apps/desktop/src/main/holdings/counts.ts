import { type AskGroups, readGroups } from './groups.ts';

const HOLDINGS_SETS_KEPT = 4;
const HOLDINGS_WAIT_MS = 250;
const HOLDINGS_RETRY_MS = 30_000;

/** Match key → how many the accounts hold. */
export type Counts = ReadonlyMap<string, number>;

interface AccountSet {
  accounts: ReadonlySet<string>;
  /** The last that were read, which may be outdated; null when there are none to be had. */
  counts: Counts | null;
  /** The state of the items that were counted, where the engine tells it. */
  state: string;
  current: boolean;
  loading: Promise<void> | null;
  /** Grows whenever the holdings change, so that counts read meanwhile do not pass for new. */
  generation: number;
  retryAt: number;
}

/** How many of each kind a set of accounts holds, counted once and again after each change. */
export class HoldingsCounts {
  readonly #ask: AskGroups;
  readonly #now: () => number;
  /** The set that was asked for longest ago comes first. */
  readonly #sets = new Map<string, AccountSet>();

  constructor(ask: AskGroups, now: () => number = Date.now) {
    this.#ask = ask;
    this.#now = now;
  }

  /** Waits a moment for counts that are being read, then answers with what there is. */
  async get(accountIds: readonly string[]): Promise<{ counts: Counts | null; pending: boolean }> {
    const set = this.#setOf(accountIds);
    if (!set.current && !set.loading && this.#now() >= set.retryAt) {
      set.loading = this.#load(set).finally(() => {
        set.loading = null;
      });
    }
    if (set.loading) {
      let timer: NodeJS.Timeout | undefined;
      const waited = new Promise((resolve) => {
        timer = setTimeout(resolve, HOLDINGS_WAIT_MS);
      });
      await Promise.race([set.loading, waited]);
      clearTimeout(timer);
    }
    return { counts: set.counts, pending: set.loading !== null };
  }

  /** The present counts, where none have to be read for it. */
  known(accountIds: readonly string[]): Counts | null {
    const set = this.#sets.get(idOf(accountIds));
    return set?.current ? set.counts : null;
  }

  /**
   * Whether a list shows the items in another state than the present counts. These are forgotten then:
   * an item may have come of which no notice has told yet.
   */
  disagreeWith(accountIds: readonly string[], itemsRevisions: readonly string[] | undefined) {
    const set = this.#sets.get(idOf(accountIds));
    if (!set?.current || !set.counts || set.state === stateOf(itemsRevisions)) return false;
    set.current = false;
    return true;
  }

  forget(accountId: string): void {
    for (const set of this.#sets.values()) {
      if (!set.accounts.has(accountId)) continue;
      set.current = false;
      set.generation += 1;
      set.retryAt = 0;
    }
  }

  /** Another engine holds other accounts, even under the same names. */
  forgetAll(): void {
    this.#sets.clear();
  }

  #setOf(accountIds: readonly string[]): AccountSet {
    const id = idOf(accountIds);
    const set = this.#sets.get(id) ?? {
      accounts: new Set(accountIds),
      counts: null,
      state: '',
      current: false,
      loading: null,
      generation: 0,
      retryAt: 0,
    };
    this.#sets.delete(id);
    this.#sets.set(id, set);
    for (const [oldId, old] of this.#sets) {
      if (this.#sets.size <= HOLDINGS_SETS_KEPT) break;
      if (old !== set && !old.loading) this.#sets.delete(oldId);
    }
    return set;
  }

  async #load(set: AccountSet): Promise<void> {
    const { generation } = set;
    try {
      const answer = await readGroups(this.#ask, [...set.accounts]);
      if (answer.kind === 'stale-page') return;
      set.counts = answer.kind === 'page' ? countOf(answer.rows) : null;
      set.state = answer.kind === 'page' ? stateOf(answer.itemsRevisions) : '';
      set.current = set.generation === generation;
    } catch {
      set.retryAt = this.#now() + HOLDINGS_RETRY_MS;
    }
  }
}

function idOf(accountIds: readonly string[]): string {
  return [...new Set(accountIds)].sort().join('\0');
}

/** The same whichever account was named first. */
function stateOf(itemsRevisions: readonly string[] = []): string {
  return [...itemsRevisions].sort().join();
}

function countOf(groups: readonly { matchKey: string; quantity: number }[]): Counts {
  const counts = new Map<string, number>();
  for (const { matchKey, quantity } of groups) {
    counts.set(matchKey, (counts.get(matchKey) ?? 0) + quantity);
  }
  return counts;
}
