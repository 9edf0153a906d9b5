import type { UnresolvedReason } from '#shared/answers/catalogue.ts';
import { isTimeYet } from '#shared/instants.ts';

export type MissReason = Exclude<UnresolvedReason, 'no-identity'>;

/** A match key that rows named and the catalogue did not hold. */
export interface CatalogueMiss {
  key: string;
  firstSeen: string;
  lastAttempt: string;
  attempts: number;
  reason: MissReason;
}

const MINUTE_MS = 60_000;
const MISS_RETRY_MS = [5 * MINUTE_MS, 30 * MINUTE_MS, 360 * MINUTE_MS, 1440 * MINUTE_MS] as const;

export const MISSES_PER_PASS = 40;

/** Waits longer after each lookup that found nothing. */
function isDue({ lastAttempt, attempts }: CatalogueMiss, nowMs: number): boolean {
  const waitMs = MISS_RETRY_MS[attempts - 1] ?? MISS_RETRY_MS[3];
  return isTimeYet(lastAttempt, waitMs, nowMs);
}

/** The keys to look up now, what was seen last first. */
export function dueKeys(misses: Iterable<CatalogueMiss>, nowMs: number, limit: number): string[] {
  return [...misses]
    .filter((miss) => isDue(miss, nowMs))
    .sort((a, b) => (a.firstSeen < b.firstSeen ? 1 : a.firstSeen > b.firstSeen ? -1 : 0))
    .slice(0, limit)
    .map(({ key }) => key);
}

/** The miss after a lookup that did not find the key. */
export function afterLookup(
  miss: CatalogueMiss | undefined,
  key: string,
  reason: MissReason,
  now: string,
): CatalogueMiss {
  return {
    key,
    firstSeen: miss?.firstSeen ?? now,
    lastAttempt: now,
    attempts: (miss?.attempts ?? 0) + 1,
    reason,
  };
}
