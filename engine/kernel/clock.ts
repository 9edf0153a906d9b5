/**
 * The engine's only source of time. Every wait goes through it, so that a test can run a week
 * in a second.
 */
export interface Clock {
  now(): Date;
  /** Ends after `ms` milliseconds, or at once when `signal` aborts; it never fails. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>;
}

/** Node.js turns a longer timer into one of a single millisecond. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export class SystemClock implements Clock {
  now(): Date {
    return new Date();
  }

  async sleep(ms: number, signal?: AbortSignal): Promise<void> {
    let left = ms;
    do {
      const part = Math.min(left, LONGEST_TIMER_MS);
      await pause(part, signal);
      left -= part;
    } while (left > 0 && !signal?.aborted);
  }
}

function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  if (signal?.aborted) return Promise.resolve();
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal?.addEventListener('abort', end);
  });
}
