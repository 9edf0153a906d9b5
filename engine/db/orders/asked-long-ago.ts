import { later } from '#engine/db/instants.ts';

const WISH_LASTS_MS = 24 * 3_600_000;

/** Why a price or a delisting is not sent any more; null while it can be taken for what is still meant. */
export function askedLongAgo(askedAt: string, now: string): string | null {
  return later(askedAt, WISH_LASTS_MS) <= now
    ? `Asked for on ${askedAt.slice(0, 10)} and not sent since; ask again`
    : null;
}
