import { setImmediate as othersHadTheirTurn } from 'node:timers/promises';
import { isHiddenGcItem } from '#engine/db/holdings/keys.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { noteFault } from '#engine/kernel/faults.ts';
import type { Signal } from '#engine/kernel/signals.ts';
import { errorText } from '#shared/errors.ts';
import type { GcItemEvent } from '#shared/venues/gc-session.ts';
import { storeEvent } from './item-events.ts';
import { lookAt } from './looks.ts';

const CONNECT_MS = 30_000;
/** Events that are stored in one go, some ten milliseconds long, before others have their turn. */
const AT_ONCE = 50;

interface Loop {
  stopped: boolean;
}

/** Keeps the main inventory of each account: by whole looks, and by what the game tells between. */
export class InventoryService {
  private readonly loops = new Map<string, Loop>();

  constructor(private readonly context: EngineContext) {}

  connectGc(accountId: string): Promise<{ connected: true; generation: number }> {
    return this.context.ports.gc.connect(accountId, CONNECT_MS);
  }

  /** Looks at the whole inventory, and answers the observation. */
  async sync(accountId: string): Promise<number> {
    const { database, ports } = this.context;
    const { observationId } = await lookAt(this.context, {
      accountId,
      surface: 'gc-inventory',
      async read() {
        const { items, generation } = await ports.gc.getInventorySnapshot(accountId);
        return { items: items.filter((item) => !isHiddenGcItem(item)), generation };
      },
      judge: ({ items, generation }) => ({
        complete: true,
        totalExpected: items.length,
        generation,
      }),
      store: ({ items }, id) => replaceUnits(database, accountId, 'MAIN', null, items, id, true),
    });
    return observationId;
  }

  /** Stores from now on what the game tells of the account. Answers what ends that. */
  startEventLoop(accountId: string): () => void {
    if (this.loops.has(accountId)) {
      throw new Error(`GC event loop already active for ${accountId}`);
    }
    const loop = { stopped: false };
    this.loops.set(accountId, loop);
    void this.listen(accountId, loop);
    return () => {
      loop.stopped = true;
    };
  }

  stopAllEventLoops(): void {
    for (const loop of this.loops.values()) loop.stopped = true;
    this.loops.clear();
  }

  /** Stores events in the order in which the game told them. */
  applyEvents(accountId: string, events: readonly GcItemEvent[]): void {
    const { database, signals } = this.context;
    let news: Signal[];
    try {
      news = database.transaction(() =>
        events.flatMap((event) => storeEvent(this.context, accountId, event)),
      );
    } catch (error) {
      const [event] = events;
      if (events.length === 1 && event) this.passOver(accountId, event, error);
      // One that cannot be stored must not take the others with it.
      else for (const one of events) this.applyEvents(accountId, [one]);
      return;
    }
    for (const signal of news) signals.emit(signal);
  }

  private passOver(accountId: string, { kind: change }: GcItemEvent, error: unknown): void {
    noteFault(this.context, accountId, 'gc-event-error', { change, message: errorText(error) });
    if (change === 'disconnected') return;
    // Has the whole account looked at, which makes up for it.
    this.context.signals.emit({ kind: 'gc-item', accountId, change });
  }

  private async listen(accountId: string, loop: Loop): Promise<void> {
    const { gc } = this.context.ports;
    try {
      for await (const first of gc.events(accountId)) {
        const events = [first, ...gc.drainEvents(accountId)];
        while (events.length > 0 && !loop.stopped) {
          this.applyEvents(accountId, events.splice(0, AT_ONCE));
          if (events.length > 0) await othersHadTheirTurn();
        }
        if (loop.stopped) return;
      }
    } catch {
      // The session ended before it was listened to. The next connect starts again.
    } finally {
      if (this.loops.get(accountId) === loop) this.loops.delete(accountId);
    }
  }
}
