import { steamBuyOrder } from '#engine/db/orders/buy-orders.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { isOfStoppedCommand } from '#engine/db/work/commands.ts';
import { leaveToRetries } from '#engine/db/work/recovery.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { admittedHop, type Decided } from './admitted.ts';

const STOPPED_TOO_LATE =
  'Steam may have cancelled this buy order before that was stopped; wait until Steam shows whether it stands';

const cancelKey = (buyOrderId: string) => `buy-order-cancel:${buyOrderId}`;

/** Takes buy orders off the market. */
export class BuyOrderCancels {
  private readonly work: WorkSteps;

  constructor(private readonly context: EngineContext) {
    this.work = new WorkSteps(context.database);
  }

  /** The cancel that an order has already. */
  outFor(accountId: string, buyOrderId: string): ActionRow | undefined {
    return this.context.database.inFlightAction(accountId, cancelKey(buyOrderId));
  }

  /** The same, as long as it is not stopped. */
  onItsWay(accountId: string, buyOrderId: string): ActionRow | undefined {
    const out = this.outFor(accountId, buyOrderId);
    if (out && isOfStoppedCommand(this.context.database, out.step_id)) {
      throw new Error(STOPPED_TOO_LATE);
    }
    return out;
  }

  queue(
    accountId: string,
    buyOrderId: string,
    decided: Decided = {},
    hashName = steamBuyOrder(this.context.database, accountId, buyOrderId)?.hash_name,
  ): ActionRow {
    const { database, now } = this.context;
    const kind = 'BUY_ORDER_CANCEL';
    const earlier = admittedHop(database, accountId, kind, decided);
    if (earlier) return database.requireAction(earlier.action_id ?? earlier.id);
    database.requireAccount(accountId);
    return database.transaction(() => {
      const about = { accountId, targetId: buyOrderId, now: now() };
      const hop = { ...about, kind, params: { buyOrderId, hashName } } as const;
      const { id: stepId } = this.work.lone(kind, hop, decided.authority, decided.commandId);
      const action = database.enqueueAction({
        ...about,
        actionKind: 'CANCEL_BUY_ORDER',
        resourceKey: cancelKey(buyOrderId),
        params: { buyOrderId },
        stepId,
      });
      this.work.attachAction(stepId, action.id, about.now);
      return action;
    });
  }

  /** Has an order taken off that stands though it was taken back. No request waits for that. */
  queueOwed(accountId: string, buyOrderId: string, hashName: string | null): ActionRow | undefined {
    // Its owner may have been quicker.
    if (this.outFor(accountId, buyOrderId)) return undefined;
    const cancel = this.queue(accountId, buyOrderId, {}, hashName);
    leaveToRetries(this.context.database, cancel.id);
    return cancel;
  }

  send(actionId: string): Promise<MutationAnswer> {
    const { context } = this;
    const call = () => {
      const action = context.database.requireAction(actionId);
      const { buyOrderId } = context.database.actionParams<{ buyOrderId: string }>(action);
      const cancel = () => context.ports.market.cancelBuyOrder(action.account_id, buyOrderId);
      return runMutation(context, action, cancel);
    };
    return this.work.send(actionId, call, context);
  }
}
