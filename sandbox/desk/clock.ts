import { statSync } from 'node:fs';
import { SystemClock } from '#engine/kernel/clock.ts';

/**
 * The clock on the wall, which a test may put forward so as not to wait for minutes. For the test runner it
 * also goes at a faster pace from when the folder was made, so that a desk that starts again there goes on.
 */
export class DeskClock extends SystemClock {
  readonly #sinceMs: number;
  readonly #pace: number;
  #aheadMs = 0;

  constructor(userData: string, pace = Number(process.env.KESTROVA_SANDBOX_PACE ?? 1)) {
    super();
    this.#sinceMs = statSync(userData).birthtimeMs;
    this.#pace = pace;
  }

  override now(): Date {
    const passedMs = (Date.now() - this.#sinceMs) * this.#pace;
    return new Date(this.#sinceMs + passedMs + this.#aheadMs);
  }

  override sleep(ms: number, signal?: AbortSignal): Promise<void> {
    return super.sleep(ms / this.#pace, signal);
  }

  goForward(ms: number): void {
    this.#aheadMs += ms;
  }
}
