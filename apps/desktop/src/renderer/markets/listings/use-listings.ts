import { useCallback, useEffect, useMemo, useState } from 'react';
import type { ListingsSummary } from '#shared/answers/listings.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import type { Order, TileSort } from '../../inventory/sorts.ts';
import type { PageLoader } from '../../kit/paged/reader.ts';
import { invoke } from '../../lib/engine.ts';
import { useNewest } from '../../lib/use-newest.ts';
import type { SearchChip } from '../../search/chip.ts';
import { chipsToListingFilter } from '../../search/filters.ts';
import type { VenueChosen } from '../venue-filter.tsx';
import { type ListingRow, onListingsChange } from './listing.ts';

interface ListingsQuestion {
  /** The accounts in view, also those that a chip leaves out. */
  accountIds: readonly string[];
  queryScope: readonly string[];
  chips: readonly SearchChip[];
  venue: VenueChosen;
  state: string;
  order: Order<TileSort>;
}

/** The pages and the summary of what is listed; another revision whenever a listing may have changed. */
export function useListings(question: ListingsQuestion): {
  load: PageLoader<ListingRow>;
  revision: number;
  summary: ListingsSummary | null;
} {
  const { accountIds, queryScope, chips, venue, state, order } = question;
  const [revision, setRevision] = useState(0);
  const [summary, setSummary] = useState<ListingsSummary | null>(null);
  useEffect(
    () => onListingsChange(accountIds, () => setRevision((current) => current + 1)),
    [accountIds],
  );
  const asked = useMemo(() => {
    const filter: ListingFilter = {
      ...(venue && { venue }),
      ...(state && { state }),
      ...chipsToListingFilter(chips),
    };
    return { accountIds: [...queryScope], filter };
  }, [queryScope, venue, state, chips]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useNewest([asked, revision], (whileNewest) => {
    void invoke({ type: 'listings.summary', ...asked })
      .catch(() => null)
      .then(whileNewest(setSummary));
  });
  const load = useCallback(
    (cursor?: string) =>
      invoke({ type: 'listings.page', ...asked, ...order, ...(cursor && { cursor }) }),
    [asked, order],
  );
  return { load, revision, summary };
}
