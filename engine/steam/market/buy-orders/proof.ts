import { OwedConfirmations } from '#engine/db/confirmations/owed-confirmations.ts';
import { CONFIRMATION_AWAITED_MS } from '#engine/db/confirmations/waits.ts';
import { later } from '#engine/db/instants.ts';
import { namedBuyOrder } from '#engine/db/orders/buy-requests.ts';
import { hasEnded, type VenueOrderRow } from '#engine/db/orders/orders.ts';
import { isMadeByHand } from '#engine/db/orders/turned-up.ts';
import { wouldTellOfUnseen } from '#engine/db/orders/untold-ends.ts';
import { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { freshnessOf, marketHistoryRef, marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { attemptsOf } from '#engine/db/work/attempts.ts';
import { followAction } from '#engine/db/work/chain-ends.ts';
import { isOfStoppedCommand, isTakenBack } from '#engine/db/work/commands.ts';
import { actionAnsweredAt, marketShowsBy, wouldShowChange } from '#engine/db/work/evidence.ts';
import { mayStillBeMade, recordNotApplied } from '#engine/db/work/not-applied.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { ProofNeeds } from '#engine/kernel/refresh/demand.ts';
import type { BuyOrderCancels } from './cancels.ts';

const UNDECIDED_MS = 24 * 3_600_000;

const WITHOUT_PROOF =
  'Nothing showed within 24 hours what became of the buy order. Look for it on Steam before placing it again.';

/** Decides by walks what became of the buy orders and cancels that were sent. */
export class BuyOrderProof {
  private readonly orders: VenueOrders;
  private readonly work: WorkSteps;
  private readonly confirmations: OwedConfirmations;

  constructor(
    private readonly context: EngineContext,
    private readonly cancels: BuyOrderCancels,
  ) {
    this.orders = new VenueOrders(context.database);
    this.work = new WorkSteps(context.database);
    this.confirmations = new OwedConfirmations(context.database);
  }

  needs(action: ActionRow): ProofNeeds {
    const startedAfter = this.waitsSince(action);
    const walks = [{ ref: marketRef, startedAfter }];
    const walk = this.context.database.latestObservation(action.account_id, 'steam-market');
    const wasMissed = walk?.complete === 1 && walk.started_at >= startedAfter;
    if (action.kind === 'CREATE_BUY_ORDER' && wasMissed) {
      walks.push({ ref: marketHistoryRef, startedAfter: walk.finished_at });
    }
    return { kind: 'walks', walks };
  }

  reconcile(walk: ObservationRow): void {
    const { database, now } = this.context;
    const { account_id: accountId } = walk;
    for (const action of this.confirmations.awaitingConfirmation(accountId)) {
      this.judgeAwaited(action, walk);
      this.work.mirror(action.id, now());
    }
    const kinds = ['CREATE_BUY_ORDER', 'CANCEL_BUY_ORDER'];
    for (const action of database.awaitingActionsOfKinds(accountId, kinds)) {
      if (walk.finished_at < this.waitsSince(action)) continue;
      if (action.kind === 'CREATE_BUY_ORDER') this.judgeCreate(action, walk);
      else this.judgeCancel(action, walk);
      // What was stopped is not sent again.
      const hop = this.work.byAction(action.id);
      if (hop) followAction(database, hop, now());
    }
  }

  /** For an order that waited for the phone this is when the wait ended, not when Steam answered. */
  private waitsSince(action: ActionRow): string {
    const { database, now } = this.context;
    // A time that is yet to come is from before the clock was set back.
    return action.updated_at <= now() ? action.updated_at : actionAnsweredAt(database, action);
  }

  private judgeAwaited(action: ActionRow, walk: ObservationRow): void {
    if (this.orders.byAction(action.account_id, action.id)?.venue_order_id) {
      this.placed(action, walk);
    } else if (
      this.hasWaited(action, CONFIRMATION_AWAITED_MS) ||
      isOfStoppedCommand(this.context.database, action.step_id)
    ) {
      const now = this.context.now();
      this.confirmations.stopAwaitingConfirmation(action.id, now);
      if (action.step_id !== null) this.work.update(action.step_id, { reason: null }, now);
    }
  }

  private judgeCreate(action: ActionRow, walk: ObservationRow): void {
    const { database, now } = this.context;
    const { account_id: accountId, id: actionId } = action;
    const request = this.orders.byAction(accountId, actionId);
    if (request?.venue_order_id) {
      this.placed(action, walk);
      return;
    }
    if (!wouldShowChange(database, action, walk)) return;
    const verdict = request ? this.judgeUnseen(action, request, walk) : 'undecidable';
    if (verdict !== 'undecidable' || !this.hasWaited(action, UNDECIDED_MS)) return;
    database.failActionOnObservation(actionId, walk.id, WITHOUT_PROOF, now());
    const ending = { state: 'ENDED_LOST', confidence: 'unknown', reason: WITHOUT_PROOF } as const;
    this.orders.endUnseenRequest(action, { ...ending, evidence: walk.id }, now());
  }

  /** An order that the walk lacks was never placed, or was bought up before the walk came. */
  private judgeUnseen(
    action: ActionRow,
    request: VenueOrderRow,
    walk: ObservationRow,
  ): 'decided' | 'proof-to-come' | 'undecidable' {
    const { database, signals, now } = this.context;
    const { account_id: accountId, id: actionId } = action;
    const { hash_name: hashName, price_cents: unitPriceCents, quantity } = request;
    const candidates = this.orders.lookalikesOf(request);
    if (candidates.length > 0) {
      const doubt = { actionId, hashName, unitPriceCents, quantity, candidates };
      database.addEventOnce(accountId, 'buy-order-attribution-ambiguous', doubt, now());
      return 'undecidable';
    }
    // It may stand there in a form that can't be read yet.
    if (this.orders.unreadOrders(accountId, 'BUY').length > 0) return 'undecidable';
    const attempt = database.latestAttempt(actionId);
    const history = database.latestObservation(accountId, marketHistoryRef.surface);
    if (attempt === undefined || history?.complete === 0) return 'undecidable';
    // A history from before the walk may lack the very purchases that took the order off the page.
    const isFresh = freshnessOf(history, marketHistoryRef.surface, now()) === 'FRESH';
    if (!history || !isFresh || history.id < walk.id || history.started_at < walk.finished_at) {
      return 'proof-to-come';
    }
    const isTooEarly = walk.started_at < marketShowsBy(database, action);
    // What Steam would not take has bought nothing, whatever else its owner buys in these minutes.
    const isPutOff = attemptsOf(database, actionId).every((one) => one.retry_after !== null);
    if (isPutOff || !this.orders.mayHaveBought(action, request)) {
      // Just after a change Steam may show an old page, and the trader would order a second time.
      if (isTooEarly || !this.wasMissedBefore(action, walk)) return 'proof-to-come';
      const isHeard = attempt.retry_after !== null || wouldTellOfUnseen(database, history, action);
      if (!isHeard) return 'proof-to-come';
      recordNotApplied(database, action, walk.id, 'Steam never showed the buy order');
      return 'decided';
    }
    if (this.orders.wasBoughtUp(action, request, attempt)) {
      const buyOrderId = namedBuyOrder(attempt);
      this.orders.endBoughtUp(action, request, buyOrderId, history.id, now());
      database.resolveAction(action, history.id, true, now());
      signals.emit({ kind: 'order-changed', accountId, side: 'BUY', state: 'FILLED' });
      return 'decided';
    }
    if (isTooEarly) return 'proof-to-come';
    const reason = 'a purchase in the attempt window may be this order';
    database.addEventOnce(accountId, 'buy-order-create-unresolved', { actionId, reason }, now());
    return 'undecidable';
  }

  private wasMissedBefore(action: ActionRow, walk: ObservationRow): boolean {
    const { database } = this.context;
    const earlier = database.previousCompleteObservation(walk.account_id, walk.surface, walk.id);
    return earlier !== undefined && wouldShowChange(database, action, earlier);
  }

  private judgeCancel(action: ActionRow, walk: ObservationRow): void {
    const { database, now } = this.context;
    const { buyOrderId } = database.actionParams<{ buyOrderId: string }>(action);
    const order = this.orders.steamBuyOrder(action.account_id, buyOrderId);
    if (order && !hasEnded(order)) {
      const isShown = order.last_seen_obs === walk.id && wouldShowChange(database, action, walk);
      if (isShown && !mayStillBeMade(database, action, walk)) {
        recordNotApplied(database, action, walk.id, 'Steam still shows the buy order');
      }
    } else if (order && (order.filled ?? 0) >= order.quantity) {
      const error = 'order-filled-before-cancel-observed';
      database.failActionOnObservation(action.id, walk.id, error, now());
    } else {
      database.resolveAction(action, walk.id, true, now());
    }
  }

  private placed(action: ActionRow, walk: ObservationRow): void {
    const { database, now } = this.context;
    database.resolveAction(action, walk.id, true, now());
    this.orders.rebindReservation(action);
    const order = this.orders.byAction(action.account_id, action.id);
    const hop = this.work.byAction(action.id);
    if (!order || hasEnded(order) || !hop || !isTakenBack(database, hop.command_id)) return;
    // It was taken back before any walk had shown it.
    if (isMadeByHand(database, action, order)) return;
    this.cancels.queueOwed(order.account_id, order.venue_order_id ?? '', order.hash_name);
  }

  private hasWaited(action: ActionRow, ms: number): boolean {
    return later(actionAnsweredAt(this.context.database, action), ms) <= this.context.now();
  }
}
