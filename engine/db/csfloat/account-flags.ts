import type { CsfloatRestriction } from '#shared/answers/csfloat.ts';
import { type Fields, parseJson } from '#shared/json.ts';
import type { CsfloatPastRestriction } from '#shared/venues/csfloat.ts';

export function parseRestrictions(text: string | null): CsfloatPastRestriction[] {
  const value = parseJson(text);
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry: Partial<CsfloatPastRestriction> | null) =>
    typeof entry?.createdAt === 'string' && typeof entry.category === 'string'
      ? [{ createdAt: entry.createdAt, category: entry.category }]
      : [],
  );
}

export function stallFlags(flags: Fields): { away: boolean | null; public: boolean | null } {
  return { away: flag(flags.away), public: flag(flags.stall_public) };
}

/** Whether CSFloat suspended the account, as far as a read from `observedAt` can say at `now`. */
export function suspensionOf(
  flags: Fields,
  observedAt: string | null,
  now: string,
): CsfloatRestriction | null {
  const until = flags.suspended_until;
  if (typeof until !== 'string' || observedAt === null) return null;
  const endsAt = Date.parse(until);
  const readAt = Date.parse(observedAt);
  const nowAt = Date.parse(now);
  if (Number.isNaN(endsAt) || Number.isNaN(readAt) || Number.isNaN(nowAt)) return null;
  const runOut = endsAt <= nowAt ? 'stale' : 'suspended';
  const state = endsAt <= readAt ? 'ended' : runOut;
  return { kind: 'suspended', until: new Date(endsAt).toISOString(), state };
}

function flag(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}
