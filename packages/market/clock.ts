import { setTimeout } from 'node:timers/promises';
import { isTimeYet } from '#shared/instants.ts';

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

export interface Clock {
  now(): Date;
  /** Ends after `ms` milliseconds, or at once when `signal` aborts; it never fails. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>;
}

export const wallClock: Clock = {
  now: () => new Date(),
  // Minute by minute: while the computer sleeps a timer stands still, and prices grow old.
  async sleep(ms, signal) {
    let leftMs = ms;
    do {
      const stepMs = Math.min(leftMs, MINUTE_MS);
      const fromMs = Date.now();
      await setTimeout(stepMs, undefined, { signal }).catch(() => {});
      leftMs -= Math.max(stepMs, Date.now() - fromMs);
    } while (leftMs > 0 && !signal?.aborted);
  },
};

export function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}

/** Of a past that lies ahead, on a clock that was set back since, nobody knows how long ago it was. */
export function timeBetween(pastMs: number, nowMs: number): number {
  return Math.abs(nowMs - pastMs);
}

/** The time of something that is still ahead. */
export function timeIfAhead(ms: number, nowMs: number): string | null {
  return ms > nowMs ? isoTime(ms) : null;
}

/** Whether something was stored at most so long ago. False for a time that cannot be read. */
export function isYoungerThan(ageMs: number, time: string, clock: Clock): boolean {
  return !isTimeYet(time, ageMs, clock.now().getTime());
}
