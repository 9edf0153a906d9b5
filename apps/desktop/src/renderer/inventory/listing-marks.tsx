import { VenueMark } from '../kit/logos.tsx';
import { listedOnTitle, type VenueId } from '../lib/marketplaces.ts';

interface ListingMarksProps {
  venues: readonly VenueId[];
  size?: number;
  /** What stands around them names the venues already. */
  decorative?: boolean;
}

/** A price tag for each venue on which an item is listed. */
export function ListingMarks({ venues, size = 16, decorative = false }: ListingMarksProps) {
  return venues.map((venue) => (
    <ListingMark
      key={venue}
      venue={venue}
      size={size}
      title={decorative ? undefined : listedOnTitle([venue])}
    />
  ));
}

interface ListingMarkProps {
  venue: VenueId;
  size: number;
  title?: string;
}

export function ListingMark({ venue, size, title }: ListingMarkProps) {
  const width = Math.round(size * 1.5);
  const markSize = Math.max(8, Math.round(size * 0.62));
  return (
    <span
      className="listing-mark"
      style={{ width, height: size }}
      title={title}
      {...(title ? { role: 'img', 'aria-label': title } : { 'aria-hidden': true })}
    >
      <svg width={width} height={size} viewBox="0 0 30 20" aria-hidden="true">
        <path
          d="M8.5 2h18A1.5 1.5 0 0 1 28 3.5v13a1.5 1.5 0 0 1-1.5 1.5h-18L1.5 10z"
          fill="var(--kv-surface-raised)"
          stroke="currentColor"
          strokeWidth="1.5"
          strokeLinejoin="round"
        />
        <circle cx="8.5" cy="10" r="1.7" fill="none" stroke="currentColor" strokeWidth="1.3" />
      </svg>
      <VenueMark venue={venue} size={markSize} decorative />
    </span>
  );
}
