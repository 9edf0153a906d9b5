import { SystemClock } from '#engine/kernel/clock.ts';

/** The clock on the wall, which a test may put forward so as not to wait for minutes. */
export class DeskClock extends SystemClock {
  private aheadMs = 0;

  override now(): Date {
    return new Date(Date.now() + this.aheadMs);
  }

  goForward(ms: number): void {
    this.aheadMs += ms;
  }
}
