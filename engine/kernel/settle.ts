import { associateLate } from '#engine/db/csfloat/identity.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import type { EngineContext, SettleFacade } from './context.ts';
import { offErrand } from './errand.ts';
import { noteFault } from './faults.ts';
import type { Services } from './services.ts';
import type { Signal } from './signals.ts';

/** What was observed of an account since it was last settled. */
interface Debt {
  surfaces: Set<string>;
  /** The items the game coordinator spoke of, as long as it spoke of nothing else. */
  items: Set<string> | 'all';
}

interface AccountState {
  owed: Debt | undefined;
  queued: boolean;
  running: boolean;
  holds: number;
  waiters: (() => void)[];
}

const casketMoves = new Set(['STORE_IN_CASKET', 'RETRIEVE_FROM_CASKET']);

/**
 * Decides when waiting work is judged: once for each burst of observations, every service in the
 * same order and in one transaction, and the services that drive further work afterwards.
 */
export class SettleCoordinator implements SettleFacade {
  private readonly accounts = new Map<string, AccountState>();
  private readonly unsubscribe: () => void;
  private stopped = false;

  constructor(
    private readonly context: EngineContext,
    private readonly services: () => Services,
    private readonly wake: (accountId: string, surfaces: ReadonlySet<string>) => void,
  ) {
    this.unsubscribe = context.signals.subscribe((signal) => this.onSignal(signal));
  }

  async settled(accountId: string): Promise<void> {
    const state = this.state(accountId);
    if (this.stopped || state.holds > 0) return;
    if (!state.owed && !state.queued && !state.running) return;
    // Work that an earlier settle failed to judge waits for someone who cares.
    this.queue(accountId, state);
    await new Promise<void>((release) => state.waiters.push(release));
  }

  settleNow(accountId: string): void {
    const state = this.state(accountId);
    const settled = this.settle(accountId, state);
    if (state.owed && settled) this.queue(accountId, state);
    else this.release(state);
  }

  async hold<Result>(accountId: string, work: () => Promise<Result>): Promise<Result> {
    const state = this.state(accountId);
    state.holds += 1;
    try {
      return await work();
    } finally {
      state.holds -= 1;
      if (state.owed || state.waiters.length > 0) this.queue(accountId, state);
    }
  }

  stop(): void {
    this.stopped = true;
    this.unsubscribe();
    for (const state of this.accounts.values()) this.release(state);
  }

  private onSignal(signal: Signal): void {
    const { accountId } = signal;
    if (signal.kind === 'observed' && signal.complete) {
      this.owe(accountId, signal.surface, signal.scopeId);
    } else if (signal.kind === 'mutation-settled' && casketMoves.has(signal.actionKind)) {
      if (signal.targetId !== null) this.owe(accountId, 'gc-event', signal.targetId);
    }
  }

  private owe(accountId: string, surface: string, item: string | undefined): void {
    const state = this.state(accountId);
    state.owed ??= { surfaces: new Set(), items: new Set() };
    state.owed.surfaces.add(surface);
    if (surface !== 'gc-event' || item === undefined) state.owed.items = 'all';
    else if (state.owed.items !== 'all') state.owed.items.add(item);
    this.queue(accountId, state);
  }

  /** Lets the code that brought the news finish first, so that a burst gives one settle. */
  private queue(accountId: string, state: AccountState): void {
    if (state.queued || state.running || state.holds > 0) return;
    state.queued = true;
    queueMicrotask(() => {
      state.queued = false;
      this.drain(accountId, state);
    });
  }

  private drain(accountId: string, state: AccountState): void {
    // The end of the hold queues the account again.
    if (state.holds > 0 && !this.stopped) return;
    while (state.owed && !this.stopped) {
      if (!this.settle(accountId, state)) break;
    }
    this.release(state);
  }

  /** Judges everything once. What could not be judged stays owed, and the answer is false. */
  private settle(accountId: string, state: AccountState): boolean {
    const debt = state.owed;
    state.owed = undefined;
    state.running = true;
    try {
      this.context.database.transaction(() => this.reconcile(accountId, debt?.items ?? 'all'));
      if (!this.stopped) offErrand(() => this.wake(accountId, debt?.surfaces ?? new Set()));
      return true;
    } catch (error) {
      this.report(accountId, 'settle', error);
      state.owed = merged(debt, state.owed);
      return false;
    } finally {
      state.running = false;
    }
  }

  private reconcile(accountId: string, items: Debt['items']): void {
    const services = this.services();
    const step = (name: string, judge: () => void) => {
      try {
        judge();
      } catch (error) {
        // What the others wrote would be half of it. All is judged again once the record takes it.
        if (isUnwritable(error)) throw error;
        this.report(accountId, name, error);
      }
    };
    const itemIds = items === 'all' ? undefined : [...items];
    step('storage', () => services.storageService.reconcile(accountId, itemIds));
    step('csfloat-items', () => associateLate(this.context.database, accountId));
    const seen = this.context.database.latestObservation(accountId, 'steam-market');
    if (seen?.complete === 1) {
      step('market', () => services.marketService.reconcile(seen));
      step('buy-orders', () => services.buyOrderService.reconcile(seen));
    }
    step('in-game-store', () => services.inGameStore.reconcile(accountId));
    step('csfloat-selling', () => services.csfloatSelling.reconcile(accountId));
    step('csfloat-buying', () => services.csfloatBuying.reconcile(accountId));
    step('confirmations', () => services.confirmations.reconcile(accountId));
  }

  private report(accountId: string, reconciler: string, error: unknown): void {
    noteFault(this.context, accountId, 'settle-error', { reconciler, message: errorText(error) });
  }

  private release(state: AccountState): void {
    const waiters = state.waiters;
    state.waiters = [];
    for (const release of waiters) release();
  }

  private state(accountId: string): AccountState {
    let state = this.accounts.get(accountId);
    if (state === undefined) {
      state = { owed: undefined, queued: false, running: false, holds: 0, waiters: [] };
      this.accounts.set(accountId, state);
    }
    return state;
  }
}

function merged(older: Debt | undefined, newer: Debt | undefined): Debt | undefined {
  if (!older || !newer) return older ?? newer;
  const items =
    older.items === 'all' || newer.items === 'all'
      ? 'all'
      : new Set([...older.items, ...newer.items]);
  return { surfaces: new Set([...older.surfaces, ...newer.surfaces]), items };
}
