import type { Clock } from '../clock.ts';

interface Sleeper {
  wakesAtMs: number;
  wake(): void;
}

/** A clock that stands still until a test moves it, and then a week passes in a second. */
export class ManualClock implements Clock {
  private nowMs: number;
  private sleepers: Sleeper[] = [];

  constructor(start = '2026-03-02T12:00:00.000Z') {
    this.nowMs = Date.parse(start);
  }

  now(): Date {
    return new Date(this.nowMs);
  }

  /** The time as the trading record writes it. */
  readonly text = (): string => this.now().toISOString();

  sleep(ms: number, signal?: AbortSignal): Promise<void> {
    if (signal?.aborted) return Promise.resolve();
    return new Promise((resolve) => {
      const sleeper: Sleeper = {
        wakesAtMs: this.nowMs + Math.max(0, ms),
        wake: () => {
          this.sleepers = this.sleepers.filter((other) => other !== sleeper);
          signal?.removeEventListener('abort', sleeper.wake);
          resolve();
        },
      };
      this.sleepers.push(sleeper);
      signal?.addEventListener('abort', sleeper.wake);
    });
  }

  /** Moves time on. Who sleeps wakes at his own instant and does all he can before time goes on. */
  async forward(ms: number): Promise<void> {
    const endMs = this.nowMs + ms;
    await idle();
    for (
      let next = this.nextSleeper();
      next && next.wakesAtMs <= endMs;
      next = this.nextSleeper()
    ) {
      this.nowMs = Math.max(this.nowMs, next.wakesAtMs);
      next.wake();
      await idle();
    }
    this.nowMs = Math.max(this.nowMs, endMs);
  }

  /** The machine's clock is set to another time. Who sleeps does so for as long as he would have. */
  shift(ms: number): void {
    this.nowMs += ms;
    for (const sleeper of this.sleepers) sleeper.wakesAtMs += ms;
  }

  private nextSleeper(): Sleeper | undefined {
    let next: Sleeper | undefined;
    for (const sleeper of this.sleepers) {
      if (next === undefined || sleeper.wakesAtMs < next.wakesAtMs) next = sleeper;
    }
    return next;
  }
}

/** Ends when everything that could run without time passing has run. */
export function idle(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}
