import type { EvidenceStamp } from '#shared/answers/portfolio.ts';

/** Where no walk has come to its end, nothing seen is not none. */
export function isUnread(count: number, seen: EvidenceStamp | undefined): boolean {
  return count === 0 && !seen?.settled && !seen?.everSettled;
}

export function seenCount(count: number | undefined, seen: EvidenceStamp | undefined): string {
  return count === undefined || isUnread(count, seen) ? '—' : count.toLocaleString();
}
