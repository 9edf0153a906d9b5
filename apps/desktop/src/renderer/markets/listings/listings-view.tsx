import { useEffect, useMemo, useState } from 'react';
import type { ListingsSummary } from '#shared/answers/listings.ts';
import { type AccountCard, ownerName } from '../../accounts/account-card.ts';
import { SortControl } from '../../inventory/sort-control.tsx';
import { type Order, TILE_SORTS, type TileSort } from '../../inventory/sorts.ts';
import { Button } from '../../kit/button.tsx';
import { Select } from '../../kit/fields.tsx';
import { PagedGrid } from '../../kit/paged/grid.tsx';
import { TILE_HEIGHT } from '../../kit/paged/window.ts';
import { Empty, Notice } from '../../kit/panels.tsx';
import { InspectorSplit } from '../../kit/split/split.tsx';
import { VENUE_ID, VENUE_NAME, type VenueId, venueOffer } from '../../lib/marketplaces.ts';
import { isWaitingPriceChange, itemIsBusy } from '../../lib/words/work.ts';
import type { SearchChip } from '../../search/chip.ts';
import { FilterBar } from '../../search/filter-bar.tsx';
import { LISTING_CHIP_KINDS } from '../../search/filters.ts';
import { useScopedChips } from '../../search/scoped-chips.ts';
import { useOpenWork, useWorkRefresh } from '../../work/provider.tsx';
import { useOfferedVenue, type VenueChosen, VenueFilter } from '../venue-filter.tsx';
import { stageListing } from '../workspace/entry.ts';
import { keysWithoutNewPrice, keysWithPriceAsked } from '../workspace/new-price.ts';
import type { WorkspaceHandle } from '../workspace/use-workspace.ts';
import { type DelistReport, useDelisting } from './delist.tsx';
import { ListingInspector } from './inspector.tsx';
import { type ListingRow, listingKey, listingState, notYetListed } from './listing.ts';
import { countListings, FloorNotice, HELD_BACK, HeldNotice } from './notices.tsx';
import { type ListingActions, ListingTile } from './tile.tsx';
import { useListings } from './use-listings.ts';

const LISTING_TILE_HEIGHT = TILE_HEIGHT + 30;
const LISTING_TILE_MIN_WIDTH = 164;

const LISTING_SORTS = TILE_SORTS.map((sort) =>
  sort.id === 'seen' ? { ...sort, label: 'First seen' } : sort,
);

const UNFILTERED = { venue: '', state: '' } as const;

/** The engine's search finds a listing by its exact id. */
function focusChip({ listingId }: ListingRow): SearchChip {
  return { kind: 'name', text: listingId };
}

interface ListingsViewProps {
  /** The accounts in view. */
  accountIds: readonly string[];
  accounts: readonly AccountCard[];
  setUp: ReadonlyMap<string, ReadonlySet<VenueId>>;
  onAddVenue: (accountId: string, venue: VenueId) => void;
  reprice: WorkspaceHandle;
  onOpenItem: (marketHashName: string) => void;
  /** The listing to open on. */
  focus: ListingRow | null;
  onFocusTaken: () => void;
}

/** Every open listing of the accounts in view, on both venues, to reprice or delist. */
export function ListingsView(props: ListingsViewProps) {
  const { accounts, reprice, focus, onFocusTaken } = props;
  const searchable = useMemo(
    () => accounts.map(({ accountId, accountName }) => ({ id: accountId, name: accountName })),
    [accounts],
  );
  const scoped = useScopedChips(props.accountIds, searchable, focus ? [focusChip(focus)] : []);
  const { accountIds, chips, setChips } = scoped;
  const [{ venue, state }, setChosen] = useState<{ venue: VenueChosen; state: string }>(UNFILTERED);
  const [order, setOrder] = useState<Order<TileSort>>({ sort: 'name', direction: 'asc' });
  const [subject, setSubject] = useState(focus);
  const [message, setMessage] = useState<DelistReport | null>(null);
  const { load, revision, summary } = useListings({ ...scoped, venue, state, order });
  const delisting = useDelisting(setMessage, useWorkRefresh());
  const work = useOpenWork(accountIds);
  const { busyKeys, pricedKeys } = useMemo(() => {
    // Its tile tells of a lower price that waits for its confirmation. It can be taken off meanwhile.
    const others = work.filter((row) => !isWaitingPriceChange(row));
    return { busyKeys: keysWithoutNewPrice(others), pricedKeys: keysWithPriceAsked(others) };
  }, [work]);

  useEffect(() => {
    if (focus === null) return;
    setChosen(UNFILTERED);
    setChips([focusChip(focus)]);
    setSubject(focus);
    onFocusTaken();
  }, [focus, onFocusTaken, setChips]);

  const bucketsOn = (code: VenueChosen) =>
    summary?.states.filter((bucket) => code === '' || bucket.venue === code) ?? [];
  const counts = {
    STEAM: countListings(bucketsOn('STEAM')),
    CSFLOAT: countListings(bucketsOn('CSFLOAT')),
  };
  const offer = venueOffer({ accountIds, setUp: props.setUp, counts });
  useOfferedVenue(offer, venue, () => setChosen(UNFILTERED));
  const buckets = bucketsOn(venue);
  /** How many are held back in that way, where all states are shown. */
  const heldBack = (as: string) =>
    state === '' ? countListings(buckets.filter((bucket) => bucket.state === as)) : 0;

  const multiAccount = accountIds.length > 1;
  const isFiltered = venue !== '' || state !== '' || chips.length > 0;
  const subjectKey = subject && listingKey(subject);
  const nameOf = (accountId: string) => ownerName({ accountId }, accounts);
  const accountOf = ({ accountId }: ListingRow) =>
    accounts.find((card) => card.accountId === accountId) ?? {
      accountName: accountId,
      avatarRef: null,
    };
  const actionsOn = (row: ListingRow): ListingActions => ({
    row,
    busy: itemIsBusy(busyKeys, row),
    isPriceAsked: !notYetListed(row) && itemIsBusy(pricedKeys, row),
    delisting,
    onReprice: (listing) => reprice.stage([stageListing(listing)]),
  });

  const inspector = (
    <aside className="inspector scroll" aria-label="Listing inspector">
      {subject ? (
        <ListingInspector
          {...actionsOn(subject)}
          account={nameOf(subject.accountId)}
          multiAccount={multiAccount}
          staged={reprice.state.rows.some(({ key }) => key === subjectKey)}
          onOpenItem={props.onOpenItem}
        />
      ) : (
        <Empty icon="tag" title="No listing selected" />
      )}
    </aside>
  );

  return (
    <div className="listings">
      {HELD_BACK.map((as) => (
        <HeldNotice
          key={as}
          as={as}
          listings={heldBack(as)}
          onShow={() => setChosen({ venue, state: as })}
        />
      ))}
      <FloorNotice coverage={summary?.coverage ?? []} nameOf={nameOf} />
      <InspectorSplit layout="listings" inspector={inspector}>
        <div className="toolbar">
          <FilterBar
            chips={chips}
            onChange={setChips}
            accounts={scoped.scopeAccounts}
            kinds={LISTING_CHIP_KINDS}
            holdingsOf={scoped.queryScope}
            label="Filter listings"
            placeholder="Filter: awp fn st, f > 0.15, or a listing number"
          />
          <VenueFilter
            offer={offer}
            value={venue}
            onChange={(code) => setChosen({ venue: code, state: '' })}
            counts={counts}
            onAdd={props.onAddVenue}
            nameOf={nameOf}
            multiAccount={multiAccount}
          />
          <StateSelect
            buckets={buckets}
            value={state}
            namesVenue={venue === '' && offer.shown.length > 1}
            onChange={(chosen) => setChosen({ venue, state: chosen })}
          />
          <SortControl
            label="Sort listings by"
            options={LISTING_SORTS}
            order={order}
            onChange={setOrder}
          />
          {isFiltered && (
            <Button
              variant="ghost"
              icon="filter"
              onClick={() => {
                setChosen(UNFILTERED);
                setChips([]);
              }}
            >
              Reset filters
            </Button>
          )}
        </div>
        <PagedGrid
          label="Listings"
          load={load}
          revision={revision}
          rowKey={listingKey}
          tileHeight={LISTING_TILE_HEIGHT}
          tileMinWidth={LISTING_TILE_MIN_WIDTH}
          onRows={(rows) => setSubject(rows.find((row) => listingKey(row) === subjectKey) ?? null)}
          {...emptyWords(isFiltered, summary?.coverage ?? [])}
          render={(row) => (
            <ListingTile
              {...actionsOn(row)}
              account={multiAccount ? accountOf(row) : undefined}
              isSubject={listingKey(row) === subjectKey}
              onSubject={setSubject}
            />
          )}
        />
        {/* Above the list, it would push another listing's buttons under the pointer. */}
        {message && (
          <Notice
            role="status"
            tone={message.tone}
            title={message.title}
            onDismiss={() => setMessage(null)}
          >
            {message.detail}
          </Notice>
        )}
      </InspectorSplit>
    </div>
  );
}

/** An empty list proves nothing while the last look at a venue has failed. */
function emptyWords(isFiltered: boolean, coverage: ListingsSummary['coverage']) {
  if (isFiltered) {
    return {
      emptyTitle: 'Nothing matches these filters',
      emptyHint: 'Try a broader search, or reset the filters.',
    };
  }
  return coverage.every(({ complete }) => complete === 1)
    ? {
        emptyTitle: 'Nothing is listed',
        emptyHint: 'Select items in Inventory to list them.',
      }
    : {
        emptyTitle: 'No listing is known',
        emptyHint: 'The last look did not finish, so there may be some. "Refresh" looks again.',
      };
}

interface StateSelectProps {
  buckets: ListingsSummary['states'];
  value: string;
  namesVenue: boolean;
  onChange: (state: string) => void;
}

function StateSelect({ buckets, value, namesVenue, onChange }: StateSelectProps) {
  if (buckets.length < 2) return null;
  return (
    <Select label="Listing state" value={value} onChange={onChange}>
      <option value="">All states</option>
      {buckets.map(({ venue, state }) => (
        <option key={`${venue} ${state}`} value={state ?? ''}>
          {listingState(venue, state).label}
          {namesVenue && ` (${VENUE_NAME[VENUE_ID[venue]]})`}
        </option>
      ))}
    </Select>
  );
}
