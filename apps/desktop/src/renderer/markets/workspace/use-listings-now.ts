import { useEffect, useMemo, useState } from 'react';
import { merged, REST_MS } from '../../lib/merged.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { itemIsBusy } from '../../lib/words/work.ts';
import { useOpenWork } from '../../work/provider.tsx';
import { readHoldingListings } from '../listings/holding-listings.ts';
import {
  delistBlocked,
  holdsItem,
  type ListingRow,
  listingKey,
  onListingsChange,
} from '../listings/listing.ts';
import { stageListing } from './entry.ts';
import { REPRICE_INTENT } from './intents.ts';
import { keysWithPriceAsked } from './new-price.ts';
import { LISTING_GONE, type RowPlan } from './plan.ts';
import { accountsOutOfView, type Wallets } from './pricing.ts';
import { isShown, type WorkspaceRow } from './staged-row.ts';
import type { WorkspaceHandle } from './use-workspace.ts';

type ListingsByRow = ReadonlyMap<string, readonly ListingRow[]>;

const NONE: ListingsByRow = new Map();

function questionOf(rows: readonly WorkspaceRow[]) {
  return rows.filter(isShown).flatMap(({ key, entry }) => {
    const { accountId, localId, listing, row } = entry;
    return localId ? { key, accountId, localId, assetId: (listing ?? row)?.assetId ?? null } : [];
  });
}

/**
 * Keeps what staged listings are listed at as it is now, and whether that is about to change: only so can the
 * dock tell a price that changes nothing from one that is put back. Answers the plans of the items that have
 * been listed since they were staged, by whomever, and of the staged listings that have gone.
 */
export function useListingsNow(
  workspace: WorkspaceHandle,
  wallets: Wallets,
): ReadonlyMap<string, RowPlan> {
  const { intent, state, dispatch } = workspace;
  const [byRow, setByRow] = useState(NONE);
  // Each order book that answers draws the workspace anew.
  const asked = useMemo(() => JSON.stringify(questionOf(state.rows)), [state.rows]);
  useNewest([asked], (whileNewest) => {
    const question: ReturnType<typeof questionOf> = JSON.parse(asked);
    if (question.length === 0) return setByRow(NONE);
    const take = whileNewest(({ byHolding }: Awaited<ReturnType<typeof readHoldingListings>>) => {
      // After a failure the last word stands.
      if (byHolding) setByRow(byHolding);
    });
    const read = merged(() => readHoldingListings(question).then(take), REST_MS);
    read();
    const accountIds = [...new Set(question.map(({ accountId }) => accountId))];
    return onListingsChange(accountIds, read);
  });
  const work = useOpenWork();
  useEffect(() => {
    const pricedKeys = keysWithPriceAsked(work);
    // Work is known only of the accounts in view. For the others the engine has the last word.
    const hidden = accountsOutOfView(wallets);
    const staged = [...byRow].flatMap(([key, all]) => all.filter((one) => listingKey(one) === key));
    const entries = staged.map((listing) =>
      stageListing(listing, itemIsBusy(pricedKeys, listing) || hidden.has(listing.accountId)),
    );
    if (entries.length > 0) dispatch({ kind: 'listed', entries });
  }, [byRow, work, wallets, dispatch]);
  return useMemo(() => {
    const plans = new Map<string, RowPlan>();
    for (const [key, all] of byRow) {
      const listings = all.filter(holdsItem);
      // CSFloat shows what is sold until it has been delivered.
      const isListed = (one: ListingRow) => listingKey(one) === key && !delistBlocked(one);
      if (intent === REPRICE_INTENT) {
        if (!listings.some(isListed)) plans.set(key, LISTING_GONE);
      } else if (listings.length > 0) {
        plans.set(key, { kind: 'listed', listings });
      }
    }
    return plans;
  }, [byRow, intent]);
}
