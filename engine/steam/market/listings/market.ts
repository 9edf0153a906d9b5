/*
 * Brings the market's sells, delists, price changes and discards together around one VenueOrders
 * and one WorkSteps, and sends each action to the part that handles its kind. A walk or a wallet
 * read only answers an observation; settling what waits is left to reconcile, which takes the row
 * of a complete walk. There the parts run in a fixed order and the waiting actions are read anew
 * for each stage, so a later stage works on what the earlier ones left.
 */
import { releaseSettledListingReservations } from '#engine/db/holdings/allocations.ts';
import { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { suspendDriftedGoals } from '#engine/db/work/drift.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { ProofNeeds, ProofOwner } from '#engine/kernel/refresh/demand.ts';
import { freshWalk } from '../history/classify.ts';
import type { MarketHistoryService } from '../history/history.ts';
import { Delists } from './delists.ts';
import { DISCARD, Discards } from './discards.ts';
import { PRICE_CHANGE, PriceChanges } from './price-changes.ts';
import { PriceProof } from './price-proof.ts';
import { Sells } from './sells.ts';
import { ListingsWalk, lookAtWallet } from './walk.ts';

const SELL = 'CREATE_SELL_LISTING';
const DELIST = 'REMOVE_SELL_LISTING';

/** What each account has listed on the Community Market, and every change to that. */
export class MarketService implements ProofOwner {
  readonly sells: Sells;
  readonly delists: Delists;
  readonly prices: PriceChanges;
  /** They take back a price that waits for the phone. */
  readonly discards: Discards;
  private readonly priceProof: PriceProof;

  constructor(
    private readonly context: EngineContext,
    readonly history: MarketHistoryService,
  ) {
    const book = new VenueOrders(context.database);
    const steps = new WorkSteps(context.database);
    // The order of building matters: discards go into three of the other parts, and the sells are
    // given the delists.
    this.discards = new Discards(context);
    this.delists = new Delists(context, book, steps, this.discards);
    this.sells = new Sells(context, book, steps, this.delists);
    this.prices = new PriceChanges(context, book, steps, this.discards);
    this.priceProof = new PriceProof(context, book, steps, this.discards);
  }

  /** Walks the account's listings and buy orders, and answers the observation. */
  sync(accountId: string, pageSize = 500): Promise<number> {
    return new ListingsWalk(this.context, this.history, accountId, pageSize).run();
  }

  /** Reads the wallet, and answers the observation. */
  syncWallet(accountId: string): Promise<number> {
    return lookAtWallet(this.context, accountId);
  }

  /**
   * An action of a kind that is not handled here asks for no proof.
   */
  needs(action: ActionRow): ProofNeeds {
    switch (action.kind) {
      case SELL:
        return this.sells.verdicts.needs(action);
      case DELIST:
        return this.delists.needs(action);
      case PRICE_CHANGE:
        return this.priceProof.needs(action);
      case DISCARD:
        return this.discards.needs(action);
      default:
        return { kind: 'none' };
    }
  }

  /** Judges all that waits of an account by the newest walk of its listings, which was complete. */
  reconcile(walk: ObservationRow): void {
    const { database, now } = this.context;
    const { account_id: accountId } = walk;
    // False as well when no walk is fresh. If walk 41 comes in while 42 is the fresh one, sells
    // and delists are not judged and the history ends nothing, yet the remaining steps still run.
    const isFresh = freshWalk(database, accountId, marketRef, now())?.id === walk.id;
    const waiting = (...kinds: string[]) => database.awaitingActionsOfKinds(accountId, kinds);

    for (const action of isFresh ? waiting(SELL, DELIST) : []) {
      (action.kind === SELL ? this.sells : this.delists).judge(action, walk);
    }
    this.sells.tellTurnedUp(walk);
    this.sells.takeOffUnwanted(walk);
    suspendDriftedGoals(database, accountId);
    if (isFresh) this.history.endMissing(walk);

    for (const sell of waiting(SELL)) this.sells.followEnding(sell, walk);
    releaseSettledListingReservations(database, accountId);
    for (const delist of waiting(DELIST)) this.delists.followEnding(delist, walk);
    // Repair comes first and the list is read again after it, so a change that no longer waits is
    // not judged. An older walk does not skip the judging; the judge is told of it.
    for (const { id } of waiting(PRICE_CHANGE)) this.prices.repair(id);
    for (const change of waiting(PRICE_CHANGE)) this.priceProof.judge(change, walk, isFresh);
    this.discards.reconcile(accountId, walk);
    // Last, so that a delist begun here is not judged by a walk that was made before it.
    this.delists.beginWaiting(accountId);
  }
}
