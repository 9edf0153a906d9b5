import type { ListingsSummary, VenueCoverage } from '#shared/answers/listings.ts';
import { Button } from '../../kit/button.tsx';
import { Notice } from '../../kit/panels.tsx';
import { MARKETPLACES } from '../../lib/marketplaces.ts';
import { formatRelative } from '../../lib/time/format.ts';
import { plural } from '../../lib/words/text.ts';

export const ON_PHONE = 'PENDING_CONFIRMATION';

export function countListings(buckets: ListingsSummary['states']): number {
  return buckets.reduce((sum, { listings }) => sum + listings, 0);
}

/** Listings that look as if they were for sale, and are not until they are confirmed. */
export function PhoneNotice({ waiting, onShow }: { waiting: number; onShow: () => void }) {
  if (waiting === 0) return null;
  const [is, them, they] = waiting === 1 ? ['is', 'it', 'it is'] : ['are', 'them', 'they are'];
  return (
    <Notice
      role="status"
      tone="warn"
      title={`${plural(waiting, 'listing')} ${is} waiting for you to confirm on your phone`}
      action={
        <Button size="sm" icon="smartphone" onClick={onShow}>
          Show them
        </Button>
      }
    >
      {`Steam is holding ${them} until you confirm in the Steam Mobile app. Until then ${they} not on the market and cannot sell, though ${they} in the list below.`}
    </Notice>
  );
}

/** Listings that would be for sale against their seller's wish once they are confirmed. */
export function DeclineNotice({ waiting, onShow }: { waiting: number; onShow: () => void }) {
  if (waiting === 0) return null;
  const [them, they] = waiting === 1 ? ['it', 'it'] : ['them', 'they'];
  return (
    <Notice
      role="status"
      tone="warn"
      title={`${plural(waiting, 'listing')} to decline on your phone`}
      action={
        <Button size="sm" icon="smartphone" onClick={onShow}>
          Show {them}
        </Button>
      }
    >
      {`Confirmed, ${they} would be for sale though you took ${them} off the market, or at a price in other money than you meant. Decline ${them} in the Steam Mobile app.`}
    </Notice>
  );
}

const FLOOR_WORDS = {
  listings: { done: 'walked', read: 'walk', never: 'has never been walked', one: 'a listing' },
  orders: { done: 'read', read: 'read', never: 'has never had its orders read', one: 'an order' },
};

interface FloorNoticeProps {
  of?: keyof typeof FLOOR_WORDS;
  coverage: readonly VenueCoverage[];
  nameOf: (accountId: string) => string;
}

/** Names the walks that did not finish, and so may have missed listings or buy orders. */
export function FloorNotice({ of = 'listings', coverage, nameOf }: FloorNoticeProps) {
  const { done, read, never, one } = FLOOR_WORDS[of];
  const unproven = MARKETPLACES.flatMap(({ code, label }) =>
    coverage
      .filter(({ venue, complete }) => venue === code && complete !== 1)
      .map(({ accountId, observedAt }) => {
        const walk = observedAt
          ? `was last ${done} ${formatRelative(observedAt)} and the ${read} did not finish`
          : never;
        return `${nameOf(accountId)} on ${label} ${walk}`;
      }),
  );
  if (unproven.length === 0) return null;
  return (
    <Notice role="status" tone="warn" title="This is a floor, not a total">
      {unproven.join('; ')}. Nothing is concluded from an unfinished {read}, so {one} it did not
      reach is still missing from this list.
    </Notice>
  );
}
