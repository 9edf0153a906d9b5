import { later } from '#engine/db/instants.ts';

const PRICE_LASTS_MS = 24 * 3_600_000;

/** Why a price is not sent any more; null for as long as the market can be taken for the same. */
export function askedLongAgo(askedAt: string, now: string): string | null {
  return later(askedAt, PRICE_LASTS_MS) <= now
    ? `Asked for on ${askedAt.slice(0, 10)} and not sent since; ask again`
    : null;
}
