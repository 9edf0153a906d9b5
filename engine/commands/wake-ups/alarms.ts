import type { Clock } from '#engine/kernel/clock.ts';

/** One alarm for each key, at the earliest time that anyone asked for. */
export class Alarms {
  private readonly pending = new Map<string, { atMs: number; off: AbortController }>();
  private stopped = false;

  constructor(private readonly clock: Clock) {}

  set(key: string, atMs: number, ring: () => void): void {
    const earlier = this.pending.get(key);
    if (this.stopped || (earlier !== undefined && earlier.atMs <= atMs)) return;
    earlier?.off.abort();
    const off = new AbortController();
    this.pending.set(key, { atMs, off });
    this.clock
      .sleep(Math.max(0, atMs - this.clock.now().getTime()), off.signal)
      .then(() => {
        if (off.signal.aborted) return;
        this.pending.delete(key);
        ring();
      })
      // The next read of the account wakes the same work.
      .catch(() => {});
  }

  stop(): void {
    this.stopped = true;
    for (const { off } of this.pending.values()) off.abort();
    this.pending.clear();
  }
}
