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

interface FloorNoticeProps {
  coverage: readonly VenueCoverage[];
  nameOf: (accountId: string) => string;
}

/** Names the walks that did not finish, and so may have missed listings. */
export function FloorNotice({ coverage, nameOf }: FloorNoticeProps) {
  const unproven = MARKETPLACES.flatMap(({ code, label }) =>
    coverage
      .filter(({ venue, complete }) => venue === code && complete !== 1)
      .map(({ accountId, observedAt }) => {
        const walk = observedAt
          ? `was last walked ${formatRelative(observedAt)} and the walk did not finish`
          : 'has never been walked';
        return `${nameOf(accountId)} on ${label} ${walk}`;
      }),
  );
  if (unproven.length === 0) return null;
  return (
    <Notice role="status" tone="warn" title="This is a floor, not a total">
      {unproven.join('; ')}. Nothing is concluded from an unfinished walk, so a listing it did not
      reach is still missing from this list.
    </Notice>
  );
}
