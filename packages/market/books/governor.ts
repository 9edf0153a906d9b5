import { isTimeYet } from '#shared/instants.ts';

const GOVERNOR_OPTIONS = {
  /** The latencies of this long make the median. */
  windowMs: 10_000,
  /** No read takes longer: the computer slept meanwhile. */
  longestMs: 30_000,
  baselineFloorMs: 600,
  /** Multiples of the baseline. */
  halveAt: 2,
  pauseAt: 4,
  restoreBelow: 1.5,
  pauseMs: 60_000,
  restoreAfterMs: 60_000,
};

const BASELINE_SAMPLES = 10;
const LEAST_RPS = 0.5;

interface RateChange {
  rps: number;
  reason: string;
}

/** Steam answers more slowly before it starts to refuse. That is the time to ask less often. */
export class LatencyGovernor {
  offeredRps: number;
  baselineMs: number | null = null;
  readonly #fullRps: number;
  readonly #baselineSamples: number[] = [];
  #latencies: { atMs: number; ms: number }[] = [];
  #cleanSinceMs: number | null = null;
  #pausedSinceMs = Number.NEGATIVE_INFINITY;

  constructor(fullRps: number) {
    this.#fullRps = fullRps;
    this.offeredRps = fullRps;
  }

  /** The end of a pause that is not over yet; else 0. */
  pausedUntilMs(nowMs: number): number {
    const { pauseMs } = GOVERNOR_OPTIONS;
    return isTimeYet(this.#pausedSinceMs, pauseMs, nowMs) ? 0 : this.#pausedSinceMs + pauseMs;
  }

  medianMs(): number | null {
    return medianOf(this.#latencies.map(({ ms }) => ms));
  }

  govern(nowMs: number, latencyMs: number): RateChange | null {
    if (latencyMs > GOVERNOR_OPTIONS.longestMs) return null;
    const { windowMs, baselineFloorMs, halveAt, pauseAt, restoreBelow, restoreAfterMs } =
      GOVERNOR_OPTIONS;
    this.#latencies = this.#latencies.filter(({ atMs }) => nowMs - atMs <= windowMs);
    this.#latencies.push({ atMs: nowMs, ms: latencyMs });
    if (this.baselineMs === null) {
      if (this.#baselineSamples.push(latencyMs) === BASELINE_SAMPLES) {
        this.baselineMs = Math.max(medianOf(this.#baselineSamples) ?? 0, baselineFloorMs);
      }
      return null;
    }

    const medianMs = this.medianMs() ?? latencyMs;
    const median = `median latency ${Math.round(medianMs)} ms`;
    if (medianMs >= pauseAt * this.baselineMs) {
      this.#pausedSinceMs = nowMs;
      return this.#halve(`${median} is ${pauseAt}× the baseline; pausing`);
    }
    if (medianMs >= halveAt * this.baselineMs) {
      return this.#halve(`${median} is ${halveAt}× the baseline`);
    }
    if (medianMs >= restoreBelow * this.baselineMs) return null;
    this.#cleanSinceMs ??= nowMs;
    if (nowMs - this.#cleanSinceMs < restoreAfterMs) return null;
    return this.#offer(this.#fullRps, 'latency back near its baseline');
  }

  #halve(reason: string): RateChange | null {
    this.#cleanSinceMs = null;
    return this.#offer(Math.max(LEAST_RPS, this.offeredRps / 2), reason);
  }

  #offer(rps: number, reason: string): RateChange | null {
    if (rps === this.offeredRps) return null;
    this.offeredRps = rps;
    return { rps, reason };
  }
}

function medianOf(values: readonly number[]): number | null {
  const sorted = values.toSorted((one, other) => one - other);
  const low = sorted[Math.floor((sorted.length - 1) / 2)];
  const high = sorted[Math.floor(sorted.length / 2)];
  return low === undefined || high === undefined ? null : (low + high) / 2;
}
