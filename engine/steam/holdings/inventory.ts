import { setImmediate as othersHadTheirTurn } from 'node:timers/promises';
import { holdsItems } from '#engine/db/holdings/items.ts';
import { isHiddenGcItem } from '#engine/db/holdings/keys.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { noteFault } from '#engine/kernel/faults.ts';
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

/** Somebody has the account's events stored already. */
export class AlreadyListening extends Error {
  override readonly name = 'AlreadyListening';
}

/** Keeps the main inventory of each account: by whole looks, and by what the game tells between. */
export class InventoryService {
  private readonly eventLoops = new Map<string, Loop>();

  constructor(private readonly context: EngineContext) {
    const { database, ports } = context;
    ports.gc.hasItems = (accountId) => holdsItems(database, accountId);
  }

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
    if (this.eventLoops.has(accountId)) {
      throw new AlreadyListening(`GC event loop already active for ${accountId}`);
    }
    const loop = { stopped: false };
    this.eventLoops.set(accountId, loop);
    void this.listen(accountId, loop);
    return () => {
      loop.stopped = true;
    };
  }

  stopAllEventLoops(): void {
    for (const loop of this.eventLoops.values()) loop.stopped = true;
    this.eventLoops.clear();
  }

  applyEvent(accountId: string, event: GcItemEvent): void {
    try {
      this.store(accountId, [event]);
    } catch (error) {
      const { kind: change } = event;
      noteFault(this.context, accountId, 'gc-event-error', { change, message: errorText(error) });
      if (change === 'disconnected') return;
      // Has the whole account looked at, which makes up for it.
      this.context.signals.emit({ kind: 'gc-item', accountId, change });
    }
  }

  /** Stores events in the order in which the game told them. */
  applyEvents(accountId: string, events: readonly GcItemEvent[]): void {
    try {
      this.store(accountId, events);
    } catch {
      // One that cannot be stored must not take the others with it.
      for (const event of events) this.applyEvent(accountId, event);
    }
  }

  private store(accountId: string, events: readonly GcItemEvent[]): void {
    const { database, signals } = this.context;
    const news = database.transaction(() =>
      events.flatMap((event) => storeEvent(this.context, accountId, event)),
    );
    for (const signal of news) signals.emit(signal);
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
      if (this.eventLoops.get(accountId) === loop) this.eventLoops.delete(accountId);
    }
  }
}
