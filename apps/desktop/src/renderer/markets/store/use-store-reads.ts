import { useCallback, useEffect, useState } from 'react';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import type { NamedStoreSheet, StorePurchaseRecord } from '#shared/answers/store.ts';
import { engine } from '../../lib/engine.ts';
import { Turns } from '../../lib/turns.ts';

const READ_EVERY_MS = 5000;

interface StoreReads {
  sheet: NamedStoreSheet | null;
  purchases: StorePurchaseRecord[];
  holdings: AccountHoldings | null;
}

/** The sheet, the newest purchases and the wallet, kept current. A failed read leaves the last ones. */
export function useStoreReads(accountId: string) {
  const [reads, setReads] = useState<StoreReads>({ sheet: null, purchases: [], holdings: null });
  const [failure, setFailure] = useState<unknown>(null);
  const [turns] = useState(() => new Turns());

  const read = useCallback(async () => {
    const turn = turns.next();
    try {
      const [sheet, { rows }, [holdings = null]] = await Promise.all([
        engine.storeSheet(accountId),
        engine.storePurchases(accountId),
        engine.readPortfolio([accountId]),
      ]);
      if (!turns.take(turn)) return;
      setReads({ sheet, purchases: rows, holdings });
      setFailure(null);
    } catch (error) {
      if (turns.take(turn)) setFailure(error);
    }
  }, [accountId, turns]);

  useEffect(() => {
    void read();
    const timer = setInterval(read, READ_EVERY_MS);
    return () => clearInterval(timer);
  }, [read]);

  return { ...reads, failure, read };
}
