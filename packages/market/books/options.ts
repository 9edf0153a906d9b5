import { DAY_MS, HOUR_MS, MINUTE_MS } from '../clock.ts';

export const BOOK_SCHEDULER_OPTIONS = {
  /** The most reads a second for a view that waits, and for held books that are missing. */
  fillRps: 4,
  /** Reads a second for keeping held books fresh. */
  trickleRps: 0.25,
  maxInFlight: 8,
  /** How long nothing is read after Steam has failed three times in a row. */
  stopMs: 30 * MINUTE_MS,
  /** Where no answer came it was mostly the line, as after the computer has slept. Each wait is twice the last. */
  firstWaitForLineMs: 5000,
  longestWaitForLineMs: 5 * MINUTE_MS,
  absentRetryMs: 7 * DAY_MS,
  /** The first wait after a failed read of a name. It doubles up to a day. */
  unknownRetryMs: HOUR_MS,
  hiddenPauseMs: 10 * MINUTE_MS,
  /** A book this old is stale. */
  trickleAfterMs: 15 * MINUTE_MS,
  /** What is only compared with an item's price may be older. */
  aheadAfterMs: DAY_MS,
  demandMinIntervalMs: 5000,
  /** A name that is demanded again within this time is being watched. */
  watchedWithinMs: 2 * MINUTE_MS,
};
