import type { ReactNode } from 'react';
import type { VenueId } from '../lib/marketplaces.ts';

/** The product's mark; it stands beside its name, so it says nothing itself. */
export function BrandMark({ size = 28 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 22 22" aria-hidden="true">
      <path d="M2 1h4v20H2z" fill="currentColor" />
      <path d="M8 10.2 15.5 1H21l-9.6 11.4z" fill="var(--kv-accent)" />
      <path d="m12.4 13.6 2.8-3.2L21 21h-5z" fill="currentColor" />
    </svg>
  );
}

const MARKS: Readonly<Record<VenueId, { label: string; drawing: ReactNode }>> = {
  steam: {
    label: 'Steam Community Market',
    drawing: (
      <>
        <circle cx="8" cy="8" r="7" opacity=".9" />
        <path
          fill="var(--kv-bg)"
          d="M10.3 3.7a2.5 2.5 0 0 0-2.5 2.4L6.3 8.3a1.9 1.9 0 0 0-1 .2L1.2 6.8a7 7 0 0 0 .1 2.9l2.3 1a1.9 1.9 0 1 0 3.7-.6l2.2-1.6a2.5 2.5 0 1 0 .8-4.8zm0 .9a1.6 1.6 0 1 1 0 3.2 1.6 1.6 0 0 1 0-3.2z"
        />
      </>
    ),
  },
  csfloat: {
    label: 'CSFloat',
    drawing: (
      <>
        <rect x="1" y="1" width="14" height="14" rx="3.5" opacity=".9" />
        <path
          fill="none"
          stroke="var(--kv-bg)"
          strokeWidth="1.7"
          strokeLinecap="round"
          d="M3.8 6.6c1.4-1.5 2.8-1.5 4.2 0s2.8 1.5 4.2 0M3.8 10.2c1.4-1.5 2.8-1.5 4.2 0s2.8 1.5 4.2 0"
        />
      </>
    ),
  },
};

interface VenueMarkProps {
  venue: VenueId;
  size?: number;
  /** The hover text; otherwise the venue's name. */
  title?: string;
  /** The venue's name stands beside the mark already. */
  decorative?: boolean;
}

export function VenueMark({ venue, size = 14, title, decorative = false }: VenueMarkProps) {
  const { label, drawing } = MARKS[venue];
  const box = { className: 'venue', width: size, height: size, viewBox: '0 0 16 16' };
  if (decorative) {
    return (
      <svg {...box} fill="currentColor" aria-hidden="true">
        {drawing}
      </svg>
    );
  }
  return (
    <svg {...box} fill="currentColor" role="img" aria-label={label}>
      <title>{title ?? label}</title>
      {drawing}
    </svg>
  );
}
