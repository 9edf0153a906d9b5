import {
  type DiscardReason,
  listingWorkErrors,
  type PriceChangeParams,
} from '#engine/db/orders/price-changes.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { type ActionRow, actionOfHop, actionsOfKinds } from '#engine/db/work/actions.ts';
import { isTakenBack } from '#engine/db/work/commands.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isActionUnsent } from '#engine/db/work/unsent.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import { Alarms } from '../wake-ups/alarms.ts';

const DISCARD = 'DISCARD_SELL_LISTING_PRICE_CHANGE';
const HELD_MS = 30_000;

/** What withdrawing asks of the market service. */
export interface DiscardMarket {
  prices: { repairAll(accountId: string): void };
  discards: {
    /** Answers the change's one discard, queued now or earlier. */
    queue(change: ActionRow, why: DiscardReason): ActionRow;
    send(discardId: string): Promise<unknown>;
    dueAt(discard: ActionRow): number;
    reviveInterrupted(accountId: string): void;
  };
}

export function isPriceOnPhone(change: ActionRow | undefined): change is ActionRow {
  return change?.state === 'AWAITING_OBSERVATION' && change.resolution === 'AWAITING_CONFIRMATION';
}

/** Takes back the prices that Steam may still hold for a confirmation. */
export class Withdrawals {
  private readonly steps: WorkSteps;
  /** By account. A run that has begun may have passed a discard that was queued since. */
  private readonly runs = new Map<string, { ended: Promise<void>; again: boolean }>();
  private readonly alarms: Alarms;
  private stopped = false;

  constructor(
    private readonly context: EngineContext,
    private readonly market: DiscardMarket,
    private readonly sessions: { isSignedOut(accountId: string): boolean },
  ) {
    this.steps = new WorkSteps(context.database);
    this.alarms = new Alarms(context.ports.clock);
  }

  /** The price changes that a stop of the command has to take back. */
  pendingChanges(commandId: string): ActionRow[] {
    return this.steps.steps(commandId).flatMap((hop) => this.pendingChange(hop) ?? []);
  }

  /** Belongs into the transaction that stops their command. The discards go out after it. */
  withdrawOnStop(changes: readonly ActionRow[]): void {
    for (const change of changes) this.market.discards.queue(change, 'stopped');
    for (const accountId of new Set(changes.map((change) => change.account_id))) {
      void this.sendOwedDiscards(accountId);
    }
  }

  /** Takes up what an earlier run of the engine left of the account's price changes. */
  resume(accountId: string): Promise<void> {
    const { database } = this.context;
    this.market.prices.repairAll(accountId);
    this.market.discards.reviveInterrupted(accountId);
    for (const hop of this.steps.open(accountId, ['EDIT_PRICE'])) {
      const change = actionOfHop(database, hop);
      if (isTakenBack(database, hop.command_id) && isPriceOnPhone(change))
        this.market.discards.queue(change, 'stopped');
    }
    return this.sendOwedDiscards(accountId);
  }

  /** Withdraws a change that nobody confirmed in time. The caller holds the account's lock. */
  async withdrawOverdue(change: ActionRow): Promise<void> {
    this.market.discards.queue(change, 'deadline');
    await this.sendReadyDiscards(change.account_id);
  }

  /** Takes the account's lock, so who holds it must not wait for this. It never fails. */
  sendOwedDiscards(accountId: string): Promise<void> {
    if (this.stopped) return Promise.resolve();
    const running = this.runs.get(accountId);
    if (running !== undefined) {
      running.again = true;
      return running.ended;
    }
    if (this.readyDiscards(accountId).length === 0) return Promise.resolve();
    const ended: Promise<void> = this.context.locks
      .run(accountId, () => this.sendReadyDiscards(accountId))
      .finally(() => {
        this.runs.delete(accountId);
        return run.again ? this.sendOwedDiscards(accountId) : undefined;
      })
      // What is still READY is found again after the next walk.
      .catch(() => {});
    const run = { ended, again: false };
    this.runs.set(accountId, run);
    return ended;
  }

  shutdown(): void {
    this.stopped = true;
    this.alarms.stop();
  }

  /** The hop's price change, if Steam holds it or may hold it without having said so. */
  private pendingChange(hop: StepRow): ActionRow | undefined {
    if (hop.kind !== 'EDIT_PRICE' || isFinalStep(hop)) return undefined;
    const { database } = this.context;
    const change = actionOfHop(database, hop);
    if (change?.state !== 'AWAITING_OBSERVATION' || isActionUnsent(database, change)) {
      return undefined;
    }
    const asked = database.actionParams<PriceChangeParams>(change);
    const mayBeHeld = change.resolution === null && asked.priceReceiveCents < asked.fromPriceCents;
    return mayBeHeld || change.resolution === 'AWAITING_CONFIRMATION' ? change : undefined;
  }

  private readyDiscards(accountId: string): ActionRow[] {
    return actionsOfKinds(this.context.database, accountId, 'READY', [DISCARD]);
  }

  private async sendReadyDiscards(accountId: string): Promise<void> {
    const { database, ports } = this.context;
    for (const discard of this.readyDiscards(accountId)) {
      // A discard has few sends, and those of a signed-out account would all be lost.
      if (this.stopped || this.sessions.isSignedOut(accountId)) return;
      const isDue = this.market.discards.dueAt(discard) <= ports.clock.now().getTime();
      if (isDue && (await this.sendDiscard(discard)) !== 'sent') continue;
      if (database.action(discard.id)?.state === 'READY') {
        this.wakeDiscardsAt(accountId, this.market.discards.dueAt(discard));
      }
    }
  }

  private async sendDiscard(discard: ActionRow): Promise<'sent' | 'held' | 'ended'> {
    const { context } = this;
    const { database, governors, ports, now } = context;
    const { id, account_id: accountId } = discard;
    const isReady = () => database.action(id)?.state === 'READY';
    const hop = this.steps.step(discard.step_id ?? '');
    if ((hop && actionOfHop(context.database, hop))?.state !== 'AWAITING_OBSERVATION') {
      if (isReady())
        database.setActionState(id, 'FAILED', now(), listingWorkErrors.endedBeforeDiscard);
      return 'ended';
    }
    try {
      await this.market.discards.send(id);
      return 'sent';
    } catch (error) {
      if (!isReady()) return 'sent';
      // Giving up would leave the lower price one tap away, so the discard waits, also for a breaker.
      database.setActionState(id, 'READY', now(), errorText(error));
      const { breaker } = governors.forMutation(accountId, DISCARD);
      this.wakeDiscardsAt(accountId, breaker.resetsAtMs() ?? ports.clock.now().getTime() + HELD_MS);
      return 'held';
    }
  }

  private wakeDiscardsAt(accountId: string, atMs: number): void {
    this.alarms.set(accountId, atMs, () => void this.sendOwedDiscards(accountId));
  }
}
