import { useCallback, useEffect, useState } from 'react';
import { invoke, onChange } from '../../lib/engine.ts';
import { useReadAgain } from '../../lib/engine-state.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { useNewest } from '../../lib/use-newest.ts';
import type { SearchChip } from '../../search/chip.ts';
import { chipsToBuyOrderFilter } from '../../search/filters.ts';
import type { Book } from './book.ts';

const BUY_ORDER_SURFACES = [
  'steam-market',
  'steam-wallet',
  'steam-buy-order-status',
  'csfloat-buy-orders',
  'csfloat-account-status',
];

/** The open orders of these accounts, marked by the chips and read again whenever one may have moved. */
export function useBook(accountIds: readonly string[], chips: readonly SearchChip[]) {
  const [known, setKnown] = useState<{ accountIds: readonly string[]; book: Book } | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const [revision, setRevision] = useState(0);
  const readAgain = useCallback(() => setRevision((current) => current + 1), []);
  useEffect(() => onChange(['catalogue'], readAgain), [readAgain]);
  useEffect(() => onChange(BUY_ORDER_SURFACES, readAgain, accountIds), [accountIds, readAgain]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useNewest([accountIds, chips, revision], (whileNewest) => {
    const filter = chipsToBuyOrderFilter(chips);
    invoke({
      type: 'buyOrders.read',
      accountIds: [...accountIds],
      ...(Object.keys(filter).length > 0 && { filter }),
    }).then(
      whileNewest((book) => {
        setKnown({ accountIds, book });
        setFailure(null);
      }),
      whileNewest((error) => setFailure(sentenceOf(error))),
    );
  });
  useReadAgain(failure !== null, readAgain);
  return { book: known?.accountIds === accountIds ? known.book : null, failure, readAgain };
}
