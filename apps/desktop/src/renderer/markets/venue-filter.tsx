import { useEffect } from 'react';
import { Button } from '../kit/button.tsx';
import { VenueMark } from '../kit/logos.tsx';
import { Segmented } from '../kit/toggles.tsx';
import type { Marketplace, VenueId, VenueOffer } from '../lib/marketplaces.ts';

/** A venue's code; the empty text stands for all of them. */
export type VenueChosen = Marketplace['code'] | '';

interface VenueFilterProps {
  offer: VenueOffer;
  value: VenueChosen;
  onChange: (code: VenueChosen) => void;
  counts: Readonly<Partial<Record<Marketplace['code'], number>>>;
  onAdd: (accountId: string, venue: VenueId) => void;
  nameOf: (accountId: string) => string;
  multiAccount: boolean;
}

/** Narrows a page to one venue, and invites to those that no account in view has set up. */
export function VenueFilter({
  offer,
  value,
  onChange,
  counts,
  onAdd,
  nameOf,
  multiAccount,
}: VenueFilterProps) {
  const hasChoice = offer.shown.length > 1;
  const venues = offer.shown.map(({ code, id, label }) => ({
    id: hasChoice ? code : ('' as const),
    label,
    icon: <VenueMark venue={id} decorative />,
    count: counts[code],
  }));
  return (
    <div className="venue-filter">
      <Segmented<VenueChosen>
        label="Venue"
        value={hasChoice ? value : ''}
        options={hasChoice ? [{ id: '', label: 'All venues' }, ...venues] : venues}
        onChange={onChange}
      />
      {offer.addable.map(({ market: { id, label }, accountId }) => (
        <Button
          key={id}
          variant="ghost"
          icon="plus"
          aria-label={`Add ${label}`}
          title={
            multiAccount
              ? `Add ${label}. No account in view has it yet, so Settings opens on ${nameOf(accountId)}.`
              : `Add ${label} for ${nameOf(accountId)} in Settings`
          }
          onClick={() => onAdd(accountId, id)}
        >
          <VenueMark venue={id} decorative />
        </Button>
      ))}
    </div>
  );
}

/** Clears a venue filter whose venue is no longer a choice, as nobody could clear it then. */
export function useOfferedVenue({ shown }: VenueOffer, value: VenueChosen, reset: () => void) {
  const isOffered = value === '' || (shown.length > 1 && shown.some(({ code }) => code === value));
  useEffect(() => {
    if (!isOffered) reset();
  });
}
