import { isTimeYet } from '#shared/instants.ts';
import type { Clock } from './clock.ts';

const breakerFailureThreshold = 5;
const breakerResetMs = 30_000;

/** Nothing was sent, because the venue has kept failing and is left alone for now. */
export class CircuitOpen extends Error {}

/**
 * Stops asking a venue that keeps failing. Changes ask with `canAttempt`, which forgets the old
 * failures once the rest is over; reads ask with `isOpen`, so that one more failure rests them again.
 */
export class CircuitBreaker {
  private failures = 0;
  private openedAtMs: number | null = null;

  constructor(
    private readonly clock: Clock,
    /** Until when the venue itself wants to be left alone. Nothing has failed then. */
    private readonly venueRestsUntilMs: () => number | null = () => null,
  ) {}

  canAttempt(): boolean {
    if (this.openedAtMs === null) return true;
    if (this.trippedUntilMs() !== null) return false;
    this.success();
    return true;
  }

  isOpen(): boolean {
    return this.resetsAtMs() !== null;
  }

  /** When the breaker closes by itself, while it is open. */
  resetsAtMs(): number | null {
    return Math.max(this.trippedUntilMs() ?? 0, this.venueRestsUntilMs() ?? 0) || null;
  }

  private trippedUntilMs(): number | null {
    const { openedAtMs } = this;
    if (openedAtMs === null || isTimeYet(openedAtMs, breakerResetMs, this.nowMs())) return null;
    return openedAtMs + breakerResetMs;
  }

  success(): void {
    this.failures = 0;
    this.openedAtMs = null;
  }

  failure(): void {
    this.failures += 1;
    if (this.failures >= breakerFailureThreshold) this.openedAtMs = this.nowMs();
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}
