import type { TradingDatabase } from '#engine/db/database.ts';
import { obstaclesTo } from '#engine/db/holdings/use-guards.ts';
import { later } from '#engine/db/instants.ts';
import type { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { mainInventoryRef, marketHistoryRef, marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt, evidenceGrade, provesAction } from '#engine/db/work/evidence.ts';
import { recordNotApplied } from '#engine/db/work/not-applied.ts';
import {
  actionPreconditions,
  preconditionGrades,
  requirePreconditions,
} from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import { type ProofNeeds, walksAfter } from '#engine/kernel/refresh/demand.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

const SALE_TOLD_WITHIN_MS = 3_600_000;
/** Just after a change Steam may show an old page. */
const SHOWN_WITHIN_MS = 20_000;
/** For so long, a page without the listing says less than Steam's own yes. */
const TAKEN_IS_SHOWN_WITHIN_MS = 5 * 60_000;

interface SellParams {
  priceReceiveCents: number;
}

export function requireSellerPrice(cents: number): void {
  if (!Number.isInteger(cents) || cents <= 0 || cents > LARGEST_CENTS) {
    throw new Error('Seller-receives price must be positive integer cents');
  }
}

export function actionById(database: TradingDatabase, actionId: string): ActionRow {
  const action = database.action(actionId);
  if (action === undefined) throw new Error(`Unknown action ${actionId}`);
  return action;
}

/** Puts items on the market, and finds out whether they got there. */
export class Sells {
  constructor(
    private readonly context: EngineContext,
    private readonly book: VenueOrders,
  ) {}

  queue(accountId: string, localId: string, priceReceiveCents: number, stepId: string): ActionRow {
    const { database, now } = this.context;
    requireSellerPrice(priceReceiveCents);
    this.assetInMain(accountId, localId);
    const [obstacle] = obstaclesTo(database, accountId, localId, 'steam-list');
    if (obstacle !== undefined) throw new Error(obstacle.refusal);
    return database.enqueueAction({
      accountId,
      actionKind: 'CREATE_SELL_LISTING',
      targetId: localId,
      resourceKey: `item:${localId}`,
      params: { priceReceiveCents } satisfies SellParams,
      now: now(),
      stepId,
    });
  }

  async send(actionId: string): Promise<MutationAnswer> {
    const { context } = this;
    const { database, ports, now } = context;
    const action = actionById(database, actionId);
    const { account_id: accountId, target_id: localId } = action;
    const assetId = this.assetInMain(accountId, localId);
    const { priceReceiveCents } = database.actionParams<SellParams>(action);
    const validate = () => {
      const words = actionPreconditions.CREATE_SELL_LISTING;
      requirePreconditions(preconditionGrades(database, accountId, localId, words, now()));
      if (database.itemByLocalId(accountId, localId)?.asset_id !== assetId) {
        throw new Error('Item asset changed before listing');
      }
    };
    const send = async (): Promise<MutationAnswer> => {
      const answer = await ports.market.createSellListing(accountId, assetId, priceReceiveCents);
      // Its owner put a sticker on it in that moment. Steam takes it under its new id.
      const hasChanged = database.itemByLocalId(accountId, localId)?.asset_id !== assetId;
      return answer.kind === 'DEFINITIVELY_REJECTED' && hasChanged
        ? { kind: 'AMBIGUOUS', cause: 'unclassified', retryAfterMs: 0, raw: answer.raw }
        : answer;
    };
    const record = (answer: MutationAnswer, at: string) => {
      if (answer.kind === 'AMBIGUOUS' && answer.untilConfirmed) {
        this.book.reachPhoneLimit(accountId, at);
      }
    };
    return runMutation(context, action, send, { validate, record });
  }

  needs(action: ActionRow): ProofNeeds {
    if (this.listingOf(action)?.raw_bucket === 'PENDING_CONFIRMATION') {
      return { kind: 'person', what: 'Confirm the listing in the Steam mobile app' };
    }
    const refs = [marketRef, mainInventoryRef];
    if (!this.isInMain(action)) refs.push(marketHistoryRef);
    return walksAfter(actionAnsweredAt(this.context.database, action), refs);
  }

  /** Judges a waiting request by a fresh, complete walk. */
  judge(action: ActionRow, walk: ObservationRow): void {
    const { database } = this.context;
    const listing = this.listingOf(action);
    if (listing === undefined) {
      if (provesAction(database, action, walk, true)) this.judgeAbsent(action, walk);
      return;
    }
    if (listing.last_seen_obs !== walk.id || !provesAction(database, action, walk, false)) return;
    if (listing.raw_bucket === 'PENDING_CONFIRMATION') {
      database.markObservedApplied(action.id, walk.id);
    } else {
      database.resolveAction(action, walk.id, true, this.context.now());
    }
  }

  private judgeAbsent(action: ActionRow, walk: ObservationRow): void {
    const { database } = this.context;
    const now = this.context.now();
    const { id: actionId, account_id: accountId, target_id: localId } = action;
    const sentAt = database.latestAttempt(actionId)?.started_at ?? action.created_at;
    const wasShown =
      action.resolution === 'OBSERVED_APPLIED' ||
      this.book.listingFirstSeenSince(accountId, localId, sentAt);
    if (wasShown) {
      if (action.desired_id !== null) {
        const reason = 'Listing ended outside this goal; review before relisting';
        database.suspendGoal(accountId, action.desired_id, reason, now);
      }
      database.resolveAction(action, walk.id, true, now);
      return;
    }
    // Taken for proof, an old page would have the item listed a second time.
    if (walk.started_at < this.shownBy(action)) return;
    // A listing that sold at once is as absent as one that never was, but its item has left.
    const inventory = evidenceGrade(database, accountId, mainInventoryRef, now, true, action);
    if (inventory.grade !== 'SATISFIED') return;
    if (inventory.value.started_at < this.missedSince(action, walk)) return;
    if (this.isUnsold(action)) {
      recordNotApplied(database, action, walk.id, 'Steam never showed the listing');
    } else {
      database.addEventOnce(accountId, 'listing-unresolved-sale-race', { actionId, localId }, now);
    }
  }

  /** From when on a walk shows the listing, if there is one. */
  private shownBy(action: ActionRow): string {
    const { database } = this.context;
    const isTaken = database.latestAttempt(action.id)?.outcome === 'SUBMITTED';
    const withinMs = isTaken ? TAKEN_IS_SHOWN_WITHIN_MS : SHOWN_WITHIN_MS;
    return later(actionAnsweredAt(database, action), withinMs);
  }

  /**
   * The walk before this one counts too. On their own cadences each look at the inventory can come
   * just before the listings, and then none would ever follow a walk that is still fresh.
   */
  private missedSince(action: ActionRow, walk: ObservationRow): string {
    const { database } = this.context;
    const previous = database.previousCompleteObservation(walk.account_id, walk.surface, walk.id);
    return (previous && provesAction(database, action, previous, true) ? previous : walk)
      .started_at;
  }

  /** The item is still owned, or it has left and the history, given time, has named no sale of it. */
  private isUnsold(action: ActionRow): boolean {
    const { database } = this.context;
    const place = database.itemByLocalId(action.account_id, action.target_id)?.location;
    if (place === 'MAIN' || place === 'CASKET') return true;
    const history = database.latestCompleteObservation(action.account_id, marketHistoryRef.surface);
    const toldBy = later(actionAnsweredAt(database, action), SALE_TOLD_WITHIN_MS);
    return history !== undefined && history.started_at > toldBy;
  }

  private listingOf(action: ActionRow) {
    const { database } = this.context;
    const { account_id: accountId, target_id: localId } = action;
    const { priceReceiveCents } = database.actionParams<SellParams>(action);
    const listing = this.book.openSteamListingAt(accountId, localId, priceReceiveCents);
    // An old page can bring back the listing that the item had before.
    const isEarlier =
      listing && listing.action_id !== action.id && listing.opened_at < action.created_at;
    return isEarlier ? undefined : listing;
  }

  private isInMain({ account_id, target_id }: ActionRow): boolean {
    return this.context.database.itemByLocalId(account_id, target_id)?.location === 'MAIN';
  }

  private assetInMain(accountId: string, localId: string): string {
    const item = this.context.database.itemByLocalId(accountId, localId);
    if (item === undefined) throw new Error(`Unknown item ${localId}`);
    if (item.location !== 'MAIN' || item.asset_id === null) {
      throw new Error('Item is not available in main inventory');
    }
    return item.asset_id;
  }
}
