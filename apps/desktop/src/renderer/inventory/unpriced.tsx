import { useCallback, useEffect, useRef, useState } from 'react';
import type { AnswerTo } from '#shared/answers/table.ts';
import { plural } from '../lib/words/text.ts';
import { pricingProgress } from '../portfolio/pricing-words.ts';
import { useValuation } from '../portfolio/use-valuation.ts';

const NOBODY: readonly string[] = [];

/** What an order by price cannot place yet, and whether it has come since. */
interface Unpriced {
  kinds: number;
  progress: string;
  isOld: boolean;
}

/**
 * Follows the prices that a list by price had to do without. Steam lets a computer read so few books
 * that they take a while, and they are read only for accounts that somebody values. Hand each read of
 * the list to the second part.
 */
export function useUnpriced(
  accountIds: readonly string[],
): [unpriced: Unpriced, onRead: (read: Promise<AnswerTo<'inventory.page'>>) => void] {
  const [list, setList] = useState({ kinds: 0 });
  const { kinds } = list;
  /** Whether prices have come since the list was read, as far as that was seen. */
  const [fill, setFill] = useState<'unseen' | 'filling' | 'ended'>('unseen');
  const latest = useRef<Promise<unknown>>(undefined);
  const onRead = useCallback((read: Promise<AnswerTo<'inventory.page'>>) => {
    latest.current = read;
    read.then(
      (answer) => {
        if (latest.current !== read || answer.kind !== 'page') return;
        setList({ kinds: answer.unpricedKinds ?? 0 });
        setFill('unseen');
      },
      () => {},
    );
  }, []);

  const { valuation } = useValuation(kinds > 0 ? accountIds : NOBODY);
  const isValued = valuation?.valued;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each list begins without any news
  useEffect(() => {
    if (isValued === false) setFill('filling');
    // What could not be read rests for hours, and would call the list old for as long.
    if (isValued) setFill((before) => (before === 'filling' ? 'ended' : before));
  }, [isValued, list]);

  // The last news may come after a list that had all prices already.
  const isOld = fill === 'ended' && kinds > 0;
  const { fillQueued = 0, fillInFlight = 0 } = valuation?.status ?? {};
  const left = fill === 'filling' ? Math.min(kinds, fillQueued + fillInFlight) : kinds;
  const progress = valuation && fill === 'filling' ? pricingProgress(valuation) : '';
  return [{ kinds: isOld ? 0 : left, progress, isOld }, onRead];
}

export function UnpricedNote({ kinds, progress }: Unpriced) {
  if (kinds === 0) return null;
  return (
    <span className="hint" title={`They stand last until Steam has told their prices. ${progress}`}>
      {plural(kinds, 'kind')} not priced yet
    </span>
  );
}
