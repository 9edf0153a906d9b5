import { awaitingConfirmation, CONFIRMATION_AWAITED_MS } from '#engine/db/confirmations/waits.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { isOfStoppedCommand } from '#engine/db/work/commands.ts';
import { actionAnsweredAt } from '#engine/db/work/evidence.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { noteFault } from '#engine/kernel/faults.ts';
import { type Loop, Loops } from '#engine/kernel/loop.ts';
import { errorText } from '#shared/errors.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { BuyOrderPosts, StillOnPhone } from '../market/buy-orders/posts.ts';

const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 60_000;
/**
 * Steam counts each post among the changes of the market, those of all accounts together, and shuts out
 * who makes too many.
 */
const FOR_EACH_OTHER_MS = 15_000;

/**
 * Places buy orders that a person confirms on the phone. Nothing tells the desk of that, and it alone
 * places nothing: the order has to be posted again, which Steam's own page does every few seconds.
 */
export class BuyOrdersOnPhone {
  private readonly loops = new Loops();
  /** How many orders of each account wait. */
  private readonly waitingOf = new Map<string, number>();
  private readonly posted = new Map<string, StillOnPhone & { atMs: number }>();

  constructor(
    private readonly context: EngineContext,
    private readonly posts: BuyOrderPosts,
  ) {}

  schedule(accountId: string): void {
    const loop = this.loops.begin(accountId);
    if (loop) void this.run(accountId, loop);
  }

  stopAccount(accountId: string): void {
    this.loops.stopAccount(accountId);
  }

  stop(): void {
    this.loops.stop();
  }

  private async run(accountId: string, loop: Loop): Promise<void> {
    const { clock } = this.context.ports;
    try {
      while (!loop.stopped) {
        const waiting = this.waiting(accountId);
        if (waiting.length === 0) return;
        this.waitingOf.set(accountId, waiting.length);
        for (const action of waiting) {
          if (!loop.stopped && this.isDue(action)) await this.post(action);
        }
        await loop.rest(clock, FIRST_PAUSE_MS);
      }
    } catch (error) {
      const message = errorText(error);
      if (!this.loops.stopped)
        noteFault(this.context, accountId, 'buy-order-on-phone-error', { message });
    } finally {
      this.waitingOf.delete(accountId);
      this.loops.end(accountId, loop);
    }
  }

  /** One that was stopped, or that nobody confirmed for long, is left to the walks. */
  private waiting(accountId: string): ActionRow[] {
    const { database, now } = this.context;
    return awaitingConfirmation(database, accountId).filter(
      (action) =>
        !isOfStoppedCommand(database, action.step_id) &&
        !isTimeYet(actionAnsweredAt(database, action), CONFIRMATION_AWAITED_MS, now()),
    );
  }

  /** The longer it waits, and the more others do, the less often it is posted. */
  private isDue(action: ActionRow): boolean {
    const { database } = this.context;
    const askedMs = Date.parse(actionAnsweredAt(database, action));
    const { atMs, retryAfterMs } = this.posted.get(action.id) ?? { atMs: askedMs, retryAfterMs: 0 };
    const all = [...this.waitingOf.values()].reduce((sum, count) => sum + count, 0);
    const forOthersMs = (all - 1) * FOR_EACH_OTHER_MS;
    const longestMs = Math.max(LONGEST_PAUSE_MS, forOthersMs);
    const pauseMs = Math.min((atMs - askedMs) / 4 + forOthersMs, longestMs);
    return isTimeYet(atMs, Math.max(FIRST_PAUSE_MS, pauseMs, retryAfterMs), this.nowMs());
  }

  private async post(action: ActionRow): Promise<void> {
    const { id } = action;
    const waiting = await this.posts.forPhone(id);
    if (waiting === null) this.posted.delete(id);
    else this.posted.set(id, { ...waiting, atMs: this.nowMs() });
  }

  private nowMs(): number {
    return this.context.ports.clock.now().getTime();
  }
}
