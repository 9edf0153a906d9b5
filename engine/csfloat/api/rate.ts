/** What an answer says of its route's limits. */
export interface CsfloatRate {
  limit: number | null;
  remaining: number | null;
  resetAtMs: number | null;
  retryAfterMs: number | null;
}

/** The wait where CSFloat names none. */
export const csfloatFallbackWaitMs = 60_000;

/** CSFloat names instants by its own clock. */
export function readCsfloatRate(headers: Headers, nowMs: number, clockAheadMs = 0): CsfloatRate {
  const reset = wholeOf(headers.get('x-ratelimit-reset'));
  return {
    limit: wholeOf(headers.get('x-ratelimit-limit')),
    remaining: wholeOf(headers.get('x-ratelimit-remaining')),
    resetAtMs: reset === null ? null : resetInstantMs(reset, nowMs, clockAheadMs),
    retryAfterMs: retryAfterMs(headers.get('retry-after'), nowMs + clockAheadMs),
  };
}

/** How long CSFloat wants to be left alone, as far as it said. */
export function csfloatRetryWaitMs(rate: CsfloatRate, nowMs: number): number | null {
  if (rate.retryAfterMs !== null) return rate.retryAfterMs;
  return rate.resetAtMs === null ? null : Math.max(0, rate.resetAtMs - nowMs);
}

function wholeOf(text: string | null): number | null {
  const digits = text?.trim() ?? '';
  return /^\d+$/.test(digits) && Number.isSafeInteger(Number(digits)) ? Number(digits) : null;
}

/** The header does not name its unit; only its size tells an instant from a span. */
function resetInstantMs(reset: number, nowMs: number, clockAheadMs: number): number {
  if (reset > 1e12) return reset - clockAheadMs;
  return reset > 1e9 ? reset * 1000 - clockAheadMs : nowMs + reset * 1000;
}

function retryAfterMs(text: string | null, nowMs: number): number | null {
  const seconds = wholeOf(text);
  if (seconds !== null) return seconds * 1000;
  // Without a letter it is no date, though "1.5" would parse as one.
  const atMs = text !== null && /[a-z]/i.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(atMs) ? null : Math.max(0, atMs - nowMs);
}
