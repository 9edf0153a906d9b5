import { useEffect, useState } from 'react';
import type { NamedTradeDetail } from '#shared/answers/named.ts';
import type { TradeEntry } from '#shared/answers/trades.ts';
import { invoke, onChange } from '../lib/engine.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { useNewest } from '../lib/use-newest.ts';
import type { TradeCounts } from './filters.ts';

const WATCHED = ['steam-trade-offers', 'steam-trade-history', 'csfloat-trades', 'gc-inventory'];

/** Rises with every notice that may have changed a trade of these accounts, or its items' names. */
export function useTradeRevision(accountIds: readonly string[]): number {
  const [revision, setRevision] = useState(0);
  useEffect(() => {
    const raise = () => setRevision((current) => current + 1);
    const stops = [onChange(['catalogue'], raise), onChange(WATCHED, raise, accountIds)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [accountIds]);
  return revision;
}

export function useTradeCounts(accountIds: readonly string[], revision: number): TradeCounts {
  const [counts, setCounts] = useState<TradeCounts>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useNewest([accountIds, revision], (whileNewest) => {
    invoke({ type: 'trades.summary', accountIds: [...accountIds] }).then(
      whileNewest((summary) => setCounts(summary.counts)),
      // The counts that are known stay.
      () => {},
    );
  });
  return counts;
}

export type SelectedTrade = Pick<TradeEntry, 'accountId' | 'entryKey'>;

export interface LoadedTrade {
  /** Null when the engine records no such trade, or when it could never be read. */
  entry: NamedTradeDetail | null;
  error: string | null;
}

/** The selected trade; null until the first answer for it, so none is drawn under another. */
export function useTrade(selected: SelectedTrade | null, revision: number): LoadedTrade | null {
  const [loaded, setLoaded] = useState<(LoadedTrade & { of: SelectedTrade }) | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useNewest([selected, revision], (whileNewest) => {
    if (!selected) return;
    invoke({ type: 'trades.entry', ...selected }).then(
      whileNewest((entry) => setLoaded({ of: selected, entry, error: null })),
      whileNewest((failure) =>
        setLoaded((known) => ({
          of: selected,
          entry: known?.of === selected ? known.entry : null,
          error: sentenceOf(failure),
        })),
      ),
    );
  });
  return loaded?.of === selected ? loaded : null;
}
