import { useEffect, useState } from 'react';
import { merged } from '../../lib/merged.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { itemIsBusy } from '../../lib/words/work.ts';
import { useOpenWork } from '../../work/provider.tsx';
import { readHoldingListings } from '../listings/holding-listings.ts';
import { type ListingRow, listingKey, onListingsChange } from '../listings/listing.ts';
import { stageListing } from './entry.ts';
import { keysWithPriceAsked } from './new-price.ts';
import { accountsOutOfView, type Wallets } from './pricing.ts';
import { isShown } from './staged-row.ts';
import type { WorkspaceHandle } from './use-workspace.ts';

function questionOf({ state }: WorkspaceHandle) {
  return state.rows.filter(isShown).flatMap(({ entry: { listing } }) => {
    if (!listing?.localId) return [];
    const { accountId, localId, assetId } = listing;
    return { key: listingKey(listing), accountId, localId, assetId };
  });
}

/**
 * Keeps what staged listings are listed at as it is now, and whether that is about to change: only so can the
 * dock tell a price that changes nothing from one that is put back.
 */
export function useListingsNow(workspace: WorkspaceHandle, wallets: Wallets): void {
  const { dispatch } = workspace;
  const [listings, setListings] = useState<readonly ListingRow[]>([]);
  const asked = JSON.stringify(questionOf(workspace));
  useNewest([asked], (whileNewest) => {
    const question: ReturnType<typeof questionOf> = JSON.parse(asked);
    if (question.length === 0) return;
    const take = whileNewest(({ byHolding }: Awaited<ReturnType<typeof readHoldingListings>>) => {
      // After a failure the last word stands.
      if (byHolding) setListings([...byHolding.values()].flat());
    });
    const read = merged(() => readHoldingListings(question).then(take));
    read();
    const accountIds = [...new Set(question.map(({ accountId }) => accountId))];
    return onListingsChange(accountIds, read);
  });
  const work = useOpenWork();
  useEffect(() => {
    const pricedKeys = keysWithPriceAsked(work);
    // Work is known only of the accounts in view. For the others the engine has the last word.
    const hidden = accountsOutOfView(wallets);
    const entries = listings.map((listing) =>
      stageListing(listing, itemIsBusy(pricedKeys, listing) || hidden.has(listing.accountId)),
    );
    if (entries.length > 0) dispatch({ kind: 'listed', entries });
  }, [listings, work, wallets, dispatch]);
}
