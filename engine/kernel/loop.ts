import type { Clock } from './clock.ts';

/** One account's round of sending and resting. */
export class Loop {
  stopped = false;
  private resting = new AbortController();

  /** Whether it was woken since its last rest began, or since it was last asked. */
  wasWoken(): boolean {
    const woken = this.resting.signal.aborted;
    this.resting = new AbortController();
    return woken;
  }

  wake(): void {
    this.resting.abort();
  }

  stop(): void {
    this.stopped = true;
    this.wake();
  }

  rest(clock: Clock, ms: number): Promise<void> {
    this.resting = new AbortController();
    return clock.sleep(ms, this.resting.signal);
  }
}
