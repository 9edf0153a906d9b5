import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { VENUE_ID, VENUE_NAME } from '../../lib/marketplaces.ts';
import { plural } from '../../lib/words/text.ts';
import { type ListingRow, listingKey, repriceBlocked } from '../../markets/listings/listing.ts';
import { unitAround } from '../units.ts';
import { intersect } from '../verdicts.ts';
import { CommandButton, OnePrice, type TabProps, UnitPickers } from './controls.tsx';

const OPEN_WORKSPACE = 'Open the listing workspace';

export function ListDetail({ acting }: TabProps) {
  if (acting.pick.frozen) {
    return (
      <>
        <Caption icon="lock">
          A frozen selection lists at one price: the engine holds its members, so there is no row
          here to price on its own.
        </Caption>
        <OnePrice acting={acting} tab="LIST" label="Seller receives" />
      </>
    );
  }
  return (
    <>
      <RetrievedFirst acting={acting} />
      <Button
        variant="primary"
        icon="tag"
        disabled={acting.priceBusy}
        onClick={acting.stageListings}
      >
        {OPEN_WORKSPACE}
      </Button>
    </>
  );
}

function RetrievedFirst({ acting: { judged, pick, units } }: TabProps) {
  const chain = intersect(judged).chains.LIST;
  const [first, ...others] = pick.rows;
  if (!chain || !first) return null;
  return (
    <Caption icon="download">
      {others.length === 0
        ? `Retrieve from ${unitAround(first, units)?.label || 'its unit'}, then list`
        : `${chain.hops.toLocaleString()} of ${pick.rows.length.toLocaleString()} will be retrieved first`}
      {` · needs ${plural(chain.slotsNeeded, 'free inventory slot')}`}
    </Caption>
  );
}

export function RetrieveDetail({ acting }: TabProps) {
  return (
    <>
      <Caption icon="download">Needs {plural(acting.pick.count, 'free inventory slot')}.</Caption>
      <CommandButton acting={acting} tab="RETRIEVE" />
    </>
  );
}

export function DelistDetail({ acting }: TabProps) {
  return (
    <>
      <UnitPickers acting={acting} />
      <CommandButton acting={acting} tab="DELIST_TO_STORE" blocked={acting.unitMissing} />
    </>
  );
}

export function RepriceDetail({ acting }: TabProps) {
  const { pick, listings, found, repriceable } = acting;
  if (pick.frozen) {
    return <OnePrice acting={acting} tab="REPRICE" label="New price, seller receives" />;
  }
  if (listings.failed) {
    const reason = listings.reason?.replace(/\.$/, '') || 'no answer';
    return (
      <Caption icon="info">
        The listing could not be read: {reason}. Reprice it from the Listings page.
      </Caption>
    );
  }
  if (listings.byHolding === null) return <Caption icon="loader">Reading the listing…</Caption>;

  const held = found.flatMap((listing) => repriceBlocked(listing) ?? []);
  return (
    <>
      {repriceable.length === 0 && (
        <Caption icon="info">Nothing here can be repriced from this app.</Caption>
      )}
      {held.length > 0 && (
        <Caption icon="info">
          {plural(held.length, 'listing')} cannot be repriced: {held[0]}.
        </Caption>
      )}
      <Button
        variant="primary"
        icon="pencil"
        disabled={acting.priceBusy || repriceable.length === 0}
        onClick={acting.stageReprice}
      >
        {OPEN_WORKSPACE}
      </Button>
      {pick.rows.length === 1 && <GoToListing listings={found} onOpen={acting.onOpenListing} />}
    </>
  );
}

interface GoToListingProps {
  listings: readonly ListingRow[];
  onOpen: (listing: ListingRow) => void;
}

function GoToListing({ listings, onOpen }: GoToListingProps) {
  return listings.map((listing) => (
    <Button key={listingKey(listing)} size="sm" icon="layers" onClick={() => onOpen(listing)}>
      {listings.length === 1
        ? 'Go to listing'
        : `Go to ${VENUE_NAME[VENUE_ID[listing.venue]]} listing`}
    </Button>
  ));
}
