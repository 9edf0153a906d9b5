import type { ObservationRow } from './observations.ts';

/** How old a read may be that a service acts on, where nothing else is said. */
export const FRESH_MS = 300_000;

/** Whether a read is whole and began at most that long ago. */
export function isFreshWithin(
  observation: Pick<ObservationRow, 'complete' | 'error' | 'started_at'>,
  now: string,
  maxAgeMs: number,
): boolean {
  const ageMs = Date.parse(now) - Date.parse(observation.started_at);
  // A clock that was set back, or a time that does not parse, proves nothing.
  return (
    observation.complete === 1 && observation.error === null && ageMs >= 0 && ageMs <= maxAgeMs
  );
}
