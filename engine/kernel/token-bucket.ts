import type { Clock } from './clock.ts';

export interface BucketBudget {
  capacity: number;
  refillPerSecond: number;
}

/** Says how many requests may go out at once, and how soon the next one may follow. */
export class TokenBucket {
  private tokens: number;
  private lastRefillMs: number;

  constructor(
    private readonly clock: Clock,
    private readonly capacity: number,
    private readonly refillPerSecond: number,
  ) {
    this.tokens = capacity;
    this.lastRefillMs = this.nowMs();
  }

  has(): boolean {
    this.refill();
    return this.tokens >= 1;
  }

  tryTake(): boolean {
    if (!this.has()) return false;
    this.tokens -= 1;
    return true;
  }

  async take(signal?: AbortSignal): Promise<void> {
    while (!signal?.aborted && !this.tryTake()) {
      await this.clock.sleep(Math.max(1, this.nextTokenAtMs() - this.nowMs()), signal);
    }
  }

  /** Charges a token even when there is none. */
  debit(): void {
    this.refill();
    this.tokens = Math.max(this.tokens - 1, -this.capacity);
  }

  /** When the next token will be there. */
  nextTokenAtMs(): number {
    if (this.has()) return this.lastRefillMs;
    return this.lastRefillMs + Math.ceil(((1 - this.tokens) / this.refillPerSecond) * 1000);
  }

  private refill(): void {
    const nowMs = this.nowMs();
    const seconds = Math.max(0, nowMs - this.lastRefillMs) / 1000;
    this.tokens = Math.min(this.capacity, this.tokens + seconds * this.refillPerSecond);
    this.lastRefillMs = nowMs;
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}
