import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { CsfloatPastRestriction } from '#shared/venues/csfloat.ts';
import type { Tone } from '../../kit/marks.tsx';
import { humanize } from '../../lib/words/text.ts';

const DAY_MS = 86_400_000;
const IMPROVEMENT_WINDOW_MS = 60 * DAY_MS;
const MOST_RESTRICTIONS = 4;

/** Best first. */
export const STANDING_SCALE = [
  { value: 'excellent', label: 'Excellent', tone: 'positive', nextPenalty: 'Receive a pardon' },
  { value: 'good', label: 'Good', tone: 'positive', nextPenalty: '1 day suspension' },
  { value: 'poor', label: 'Poor', tone: 'warn', nextPenalty: '4 day suspension' },
  { value: 'at_risk', label: 'At risk', tone: 'warn', nextPenalty: 'Permanent ban' },
  { value: 'banned', label: 'Banned', tone: 'negative', nextPenalty: null },
] as const;

export interface StandingRating {
  label: string;
  tone: Tone;
  /** Its place on the scale; none for a word that the scale does not have. */
  index: number | null;
  nextPenalty: string | null;
  improvesAt: string | null;
  daysToImprove: number | null;
  penaltyProgress: number | null;
  /** Newest first. */
  restrictions: CsfloatPastRestriction[];
  observedAt: string;
}

export function standingView(
  read: MarketplaceStatus['standing'],
  now = Date.now(),
): StandingRating | null {
  if (!read) return null;
  const { standing, recentRestrictions, penaltyProgress, observedAt } = read;
  const index = STANDING_SCALE.findIndex(({ value }) => value === standing);
  const step = STANDING_SCALE[index];
  const suspensions = recentRestrictions
    .filter(({ category }) => category === 'suspension')
    .map(({ createdAt }) => Date.parse(createdAt))
    .filter(Number.isFinite);
  // The oldest suspension is the first to leave the window.
  const improvesMs =
    standing === 'banned' || suspensions.length === 0
      ? null
      : Math.min(...suspensions) + IMPROVEMENT_WINDOW_MS;
  const timeOf = ({ createdAt }: CsfloatPastRestriction) => Date.parse(createdAt) || 0;
  return {
    label: step?.label ?? humanize(standing),
    tone: step?.tone ?? 'quiet',
    index: step ? index : null,
    nextPenalty: step?.nextPenalty ?? null,
    improvesAt: improvesMs === null ? null : new Date(improvesMs).toISOString(),
    daysToImprove: improvesMs === null ? null : Math.max(0, Math.ceil((improvesMs - now) / DAY_MS)),
    penaltyProgress: penaltyProgress === null ? null : Math.min(1, Math.max(0, penaltyProgress)),
    restrictions: recentRestrictions
      .toSorted((one, other) => timeOf(other) - timeOf(one))
      .slice(0, MOST_RESTRICTIONS),
    observedAt,
  };
}
