import type { ObservationRow } from './observations.ts';

/** Whether a read is whole and began at most that long ago. One begun in the future is not. */
export function isFreshWithin(observation: ObservationRow, now: string, maxAgeMs: number): boolean {
  const ageMs = Date.parse(now) - Date.parse(observation.started_at);
  return (
    observation.complete === 1 && observation.error === null && ageMs >= 0 && ageMs <= maxAgeMs
  );
}
