import { useEffect, useState } from 'react';
import type { PortfolioValuation } from '#shared/answers/valuation.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { engine } from '../lib/engine.ts';
import { merged } from '../lib/merged.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { useStableList } from '../lib/stable-list.ts';
import { createStore, useStore } from '../lib/store.ts';
import { toldBy } from '../lib/told-by.ts';

const VALUATION_SURFACES = [
  'gc-inventory',
  'gc-storage-units',
  'gc-casket',
  'steam-market',
  'steam-wallet',
  'steam-trade-offers',
  'csfloat-account-status',
  'marketplace',
];
const SETTLE_MS = 400;

export interface ValuationState {
  /** The latest answer; a failed read leaves it standing. */
  valuation: PortfolioValuation | null;
  loading: boolean;
  error: string | null;
  refresh: () => void;
}

/** Keeps the value of some accounts current, with one read under way and at most one waiting. */
export class ValuationReader {
  readonly #read = merged(() => this.#readNow());
  /** Valuing all items takes the desk twenty times as long as asking whether they are others. */
  readonly #readIfMoved = merged(async () => {
    const held = this.#valued && (await holdingsOf(this.#accountIds).catch(() => null));
    if (held === null || held !== this.#valued) this.#read();
  });
  readonly store = createStore<ValuationState>({
    valuation: null,
    loading: true,
    error: null,
    refresh: this.#read,
  });
  #accountIds: readonly string[] = [];
  /** The accounts that the standing answer is about. */
  #answered: readonly string[] = [];
  /** What the accounts held when they were last valued; null once that value may be another. */
  #valued: string | null = null;

  /** Answers the operation that stops it. */
  follow(accountIds: readonly string[]): () => void {
    this.#accountIds = accountIds;
    this.#read();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = engine.subscribeToChanges((notice) => {
      if (!movesValue(notice, accountIds)) return;
      if (!accountIds.includes(notice.accountId)) this.#valued = null;
      clearTimeout(timer);
      timer = setTimeout(this.#readIfMoved, SETTLE_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
      this.#accountIds = [];
    };
  }

  async #readNow(): Promise<void> {
    const accountIds = this.#accountIds;
    if (accountIds.length === 0) return this.#change({ valuation: null, loading: false });
    this.#change({ loading: true });
    try {
      // Read first: what changes while the items are valued has them valued again.
      this.#valued = await holdingsOf(accountIds);
      const valuation = await engine.readValuation(accountIds);
      this.#answered = accountIds;
      this.#change({ valuation, loading: false, error: null });
    } catch (failure) {
      this.#valued = null;
      const error = `The portfolio could not be valued: ${sentenceOf(failure)}`;
      // The money of other accounts must not go on standing under these accounts' name.
      const isOfOthers = this.#answered !== accountIds;
      this.#change({ loading: false, error, ...(isOfOthers && { valuation: null }) });
    }
  }

  #change(changes: Partial<ValuationState>): void {
    this.store.publish({ ...this.store.read(), ...changes });
  }
}

/** What the value of accounts hangs on beside prices. An engine host does not tell all of it. */
async function holdingsOf(accountIds: readonly string[]): Promise<string | null> {
  const rows = await engine.readPortfolio(accountIds);
  if (rows.some(({ itemsRevision }) => itemsRevision === undefined)) return null;
  // The shell keeps a value of each day.
  return toldBy([new Date().toISOString().slice(0, 10), rows]);
}

function movesValue({ accountId, surfaces }: ChangeNotification, accountIds: readonly string[]) {
  if (accountId === 'market' || accountId === 'catalogue') return true;
  return (
    accountIds.includes(accountId) &&
    surfaces.some((surface) => VALUATION_SURFACES.includes(surface))
  );
}

export function useValuation(accountIds: readonly string[]): ValuationState {
  const [reader] = useState(() => new ValuationReader());
  const subject = useStableList(accountIds);
  useEffect(() => reader.follow(subject), [reader, subject]);
  return useStore(reader.store);
}
