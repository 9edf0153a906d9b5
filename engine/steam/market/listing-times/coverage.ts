import { type ListingTimesTally, listingTimesTally } from '#engine/db/orders/listing-times.ts';
import type { MarketHistoryActionsPage } from '#shared/venues/steam-market.ts';

const DRY_PAGES = 3;

type Stop = 'end' | 'since' | 'no-listing-times' | 'query-my-history-refused';

/** How far down the history the walks have come. Stored as the surface's checkpoint. */
export interface ListingTimesCoverage {
  /** How many of the newest events they have passed; the next page starts there. */
  depth: number;
  /** Pages in a row without any listing time. */
  dry: number;
  last: ListingTimesTally;
  stopped?: Stop;
  /** While more than a page of new events is bridged: where to go back to once `anchorAt` is met. */
  gap?: { depth: number; stopped?: Stop; anchorAt: string | null };
}

type Page = MarketHistoryActionsPage;

function endOf({ events, more }: Page, sinceMs: number): Stop | undefined {
  if (events.length === 0 || !more) return 'end';
  return events.some(({ occurredAt }) => Date.parse(occurredAt) < sinceMs) ? 'since' : undefined;
}

export function firstCoverage(page: Page, sinceMs: number): ListingTimesCoverage {
  return { depth: page.count, dry: 0, last: listingTimesTally(), stopped: endOf(page, sinceMs) };
}

/** The newest page held nothing that is stored, so more may lie between it and what is. */
export function withGap(
  { depth, stopped, gap, last }: ListingTimesCoverage,
  page: Page,
  anchorAt: string | null,
): ListingTimesCoverage {
  return { depth: page.count, dry: 0, last, gap: gap ?? { depth, stopped, anchorAt } };
}

export function afterDeeperPage(
  coverage: ListingTimesCoverage,
  page: Page,
  sinceMs: number,
): ListingTimesCoverage {
  const { gap, last } = coverage;
  const depth = coverage.depth + page.count;
  const anchorAt = gap?.anchorAt;
  if (gap && anchorAt && page.events.some(({ occurredAt }) => occurredAt <= anchorAt)) {
    return { depth: Math.max(depth, gap.depth), dry: 0, last, stopped: gap.stopped };
  }
  const dry = page.events.some(({ listedAt }) => listedAt) ? 0 : coverage.dry + 1;
  const stopped = endOf(page, sinceMs) ?? (dry >= DRY_PAGES ? 'no-listing-times' : undefined);
  return stopped ? { depth, dry, last, stopped } : { depth, dry, last, gap };
}
