import type { Clock } from '#engine/kernel/clock.ts';

const SECOND_MS = 1000;

/** The clock of one run of the engine. Once the run is killed, whoever sleeps never wakes. */
export class RunClock implements Clock {
  private killed = false;

  constructor(private readonly clock: Clock) {}

  now(): Date {
    return this.clock.now();
  }

  async sleep(ms: number, signal?: AbortSignal): Promise<void> {
    await this.clock.sleep(ms, signal);
    if (this.killed) await new Promise(() => {});
  }

  kill(): void {
    this.killed = true;
  }
}

/** The clock that the loops of the accounts rest on. It tells of one that spins. */
export class LoopClock implements Clock {
  readonly faults: string[] = [];
  /** How often each loop has not rested at all since the account's last read. */
  private readonly restless = new Map<string, number>();
  private passing = '';

  constructor(private readonly clock: Clock) {}

  now(): Date {
    return this.clock.now();
  }

  /** The account's loop looks what there is to do. Unless another begins, the next rest is its. */
  begin(accountId: string): void {
    this.passing = accountId;
  }

  /** A read of the account begins or ends. */
  work(accountId: string): void {
    this.restless.delete(accountId);
  }

  sleep(ms: number, signal?: AbortSignal): Promise<void> {
    const restless = ms > 0 && !signal?.aborted ? 0 : (this.restless.get(this.passing) ?? 0) + 1;
    this.restless.set(this.passing, restless);
    if (restless < 2) return this.clock.sleep(ms, signal);
    this.faults.push(`The loop of ${this.passing} rests without resting`);
    // Time would never go on for a loop that does not let it.
    return this.clock.sleep(SECOND_MS, signal);
  }
}
