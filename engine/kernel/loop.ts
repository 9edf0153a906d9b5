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

/** The loops of one service: at most one for each account. */
export class Loops {
  stopped = false;
  private readonly running = new Map<string, Loop>();

  /** Answers a new loop to run. Where the account has one, that is woken instead. */
  begin(accountId: string): Loop | undefined {
    this.running.get(accountId)?.wake();
    if (this.stopped || this.running.has(accountId)) return undefined;
    const loop = new Loop();
    this.running.set(accountId, loop);
    return loop;
  }

  /** Belongs in one step with finding nothing left, so that no news wakes a loop that has ended. */
  end(accountId: string, loop: Loop): void {
    if (this.running.get(accountId) === loop) this.running.delete(accountId);
  }

  stopAccount(accountId: string): void {
    this.running.get(accountId)?.stop();
    // The account may come back before its last send has ended.
    this.running.delete(accountId);
  }

  stop(): void {
    this.stopped = true;
    for (const loop of this.running.values()) loop.stop();
  }
}
