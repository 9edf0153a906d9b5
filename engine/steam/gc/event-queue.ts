import type { GcItemEvent } from '#shared/venues/gc-session.ts';

/** What the game told of an account and nobody has taken yet, for one reader. */
export class GameCoordinatorEventQueue implements AsyncIterable<GcItemEvent> {
  private pending: GcItemEvent[] = [];
  private readonly waiting: ((event: GcItemEvent) => void)[] = [];

  push(event: GcItemEvent): void {
    const reader = this.waiting.shift();
    if (reader) reader(event);
    else this.pending.push(event);
  }

  /** Takes all there is at once. */
  drain(): GcItemEvent[] {
    const events = this.pending;
    this.pending = [];
    return events;
  }

  /** Never ends: what has not happened yet is waited for. */
  async *[Symbol.asyncIterator](): AsyncGenerator<GcItemEvent, never> {
    for (;;) {
      yield this.pending.shift() ?? (await new Promise((resolve) => this.waiting.push(resolve)));
    }
  }
}
