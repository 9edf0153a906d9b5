import { LEAVING } from '#engine/db/holdings/use-guards.ts';
import { askedLongAgo } from '#engine/db/orders/asked-long-ago.ts';
import { hasEnded, type SteamListingRow } from '#engine/db/orders/orders.ts';
import { listingWorkErrors } from '#engine/db/orders/price-changes.ts';
import type { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { mainInventoryRef, marketHistoryRef, marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt, locationGrade, wouldShowChange } from '#engine/db/work/evidence.ts';
import { supersedeOlder } from '#engine/db/work/newest-wish.ts';
import { mayStillBeMade, recordNotApplied } from '#engine/db/work/not-applied.ts';
import { leaveToRetries } from '#engine/db/work/recovery.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { changeOut } from '#engine/db/work/unsent.ts';
import type { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import { type ProofNeeds, walksAfter } from '#engine/kernel/refresh/demand.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { heldAfterEnding } from '../history/classify.ts';
import type { Discards } from './discards.ts';

interface DelistParams {
  listingId: string;
}

/** Takes listings off the market, and finds out whether they left by that or were sold first. */
export class Delists {
  constructor(
    private readonly context: EngineContext,
    private readonly book: VenueOrders,
    private readonly steps: WorkSteps,
    private readonly discards: Discards,
  ) {}

  /** The delist of its own that a listing has already, as long as that is not stopped. */
  onItsWay(accountId: string, listingId: string): ActionRow | undefined {
    const { database } = this.context;
    const resource = `item:${this.localIdOf(accountId, listingId)}`;
    const out = database.inFlightAction(accountId, resource);
    const hop = out?.kind === 'REMOVE_SELL_LISTING' && this.steps.byAction(out.id);
    const command = hop && database.command(hop.command_id);
    return command && command.kind === 'DELIST' && command.state !== 'STOPPED' ? out : undefined;
  }

  /**
   * Queues a delist as a command of its own. While a price is out, it waits until it is known what became
   * of that, and has no action yet.
   */
  queueLone(accountId: string, listingId: string): ActionRow | undefined {
    const { database, now } = this.context;
    const localId = this.localIdOf(accountId, listingId);
    const out = changeOut(database, accountId, `item:${localId}`);
    if (out?.kind === 'REMOVE_SELL_LISTING') throw new Error(LEAVING);
    const about = { accountId, localId, targetId: listingId, params: { listingId }, now: now() };
    return database.transaction(() => {
      const hop = this.steps.lone('DELIST', { kind: 'DELIST', ...about });
      if (out === undefined) return this.begin(hop);
      supersedeOlder(database, hop.command_id, { accountId, localId }, now());
      // Nobody is to confirm a price any more for what is taken off.
      if (out.resolution === 'AWAITING_CONFIRMATION') this.discards.queue(out, 'stopped');
      return undefined;
    });
  }

  /** Has a listing taken off that was made though its request was stopped. No request waits for that. */
  queueOwed(accountId: string, listingId: string): void {
    const action = this.queueLone(accountId, listingId);
    if (action) leaveToRetries(this.context.database, action.id);
  }

  /** Begins the delists that waited for a price, once it is known what became of that. */
  beginWaiting(accountId: string): void {
    const { database } = this.context;
    for (const hop of this.steps.openOf(accountId, ['DELIST'])) {
      const localId = hop.local_id ?? hop.target_id;
      if (hop.action_id !== null || changeOut(database, accountId, `item:${localId}`)) continue;
      leaveToRetries(database, this.begin(hop).id);
    }
  }

  /** However long it has waited, it was asked for then. */
  private begin({ id, account_id, target_id, created_at }: StepRow): ActionRow {
    const action = this.queue(account_id, target_id ?? '', id, created_at);
    this.steps.attachAction(id, action.id, this.context.now());
    return action;
  }

  queue(accountId: string, listingId: string, stepId: string, now = this.context.now()): ActionRow {
    const localId = this.localIdOf(accountId, listingId);
    return this.context.database.enqueueAction({
      accountId,
      actionKind: 'REMOVE_SELL_LISTING',
      targetId: localId,
      resourceKey: `item:${localId}`,
      params: { listingId } satisfies DelistParams,
      now,
      stepId,
    });
  }

  send(actionId: string): Promise<MutationAnswer> {
    const { context } = this;
    const call = () => {
      const action = context.database.requireAction(actionId);
      // Its owner may have kept the listing meanwhile, and priced it anew.
      const tooOld = askedLongAgo(action.created_at, context.now());
      if (tooOld !== null) throw new Error(tooOld);
      return runMutation(context, action, () =>
        context.ports.market.removeListing(action.account_id, this.listingIdOf(action)),
      );
    };
    return this.steps.send(actionId, call, context);
  }

  needs(action: ActionRow): ProofNeeds {
    const answeredAt = actionAnsweredAt(this.context.database, action);
    const listing = this.book.steamListing(action.account_id, this.listingIdOf(action));
    // Of an item that the game does not show, only the history tells whether it was sold.
    const isUnknown = listing?.gone_obs != null && listing.local_id === null;
    return walksAfter(answeredAt, [marketRef, isUnknown ? marketHistoryRef : mainInventoryRef]);
  }

  /** Judges a waiting delist by a fresh, complete walk. */
  judge(action: ActionRow, walk: ObservationRow): void {
    const { database } = this.context;
    const now = this.context.now();
    const { account_id: accountId } = action;
    const listingId = this.listingIdOf(action);
    const listing = this.book.steamListing(accountId, listingId);
    if (listing === undefined || !wouldShowChange(database, action, walk)) return;
    if (listing.gone_obs === null) {
      if (listing.last_seen_obs !== walk.id) return;
      if (mayStillBeMade(database, action, walk)) return;
      recordNotApplied(database, action, walk.id, 'Steam still shows the listing');
      return;
    }
    if (listing.state === 'ENDED_FILLED' || listing.state === 'QUARANTINED') return;
    if (this.isItemBack(action, listing, now)) {
      database.resolveAction(action, walk.id, true, now);
    } else if (this.itemOf(listing)?.location !== 'MAIN') {
      database.addEventOnce(accountId, 'delist-unresolved-sale-race', { listingId }, now);
    }
  }

  /**
   * Ends a waiting delist by how its listing ended, where no inventory will ever show the item
   * again: it was sold, has moved on, or belongs to another game.
   */
  followEnding(action: ActionRow, walk: ObservationRow): void {
    const { database } = this.context;
    const now = this.context.now();
    const listing = this.book.steamListing(action.account_id, this.listingIdOf(action));
    if (listing === undefined || !hasEnded(listing)) return;
    if (listing.state !== 'ENDED_FILLED') {
      // The next hop needs the item. What the market kept comes back under an id that only a look shows.
      const look = database.latestCompleteObservation(action.account_id, mainInventoryRef.surface);
      const isLookedFor = look !== undefined && wouldShowChange(database, action, look);
      const isAway = this.itemOf(listing)?.location === 'MISSING';
      if (isAway && !isLookedFor && this.isCarriedOn(action)) return;
      if (wouldShowChange(database, action, walk)) {
        database.resolveAction(action, walk.id, true, now);
      }
    } else if (!this.isCarriedOn(action)) {
      const evidence = listing.end_evidence ?? walk.id;
      database.failActionOnObservation(
        action.id,
        evidence,
        listingWorkErrors.soldBeforeCancel,
        now,
      );
      this.steps.mirror(action.id, now);
    }
  }

  /** Whether a running chain of hops holds the delist. Its command ends the whole chain by the sale. */
  private isCarriedOn(action: ActionRow): boolean {
    const hop = this.steps.byAction(action.id);
    const command = hop && this.context.database.command(hop.command_id);
    return command !== undefined && command.kind !== 'DELIST' && command.state !== 'STOPPED';
  }

  private isItemBack(action: ActionRow, listing: SteamListingRow, now: string): boolean {
    const { database } = this.context;
    const localId = this.itemOf(listing)?.local_id;
    if (localId === undefined) return false;
    const place = locationGrade(database, action.account_id, localId, 'MAIN', now, action);
    // A look from before the listing left would show the item though it was sold a moment later.
    const hold = heldAfterEnding(database, { ...listing, local_id: localId }, now);
    return place.grade === 'SATISFIED' && hold.kind === 'held';
  }

  private itemOf({ account_id: accountId, local_id, asset_id }: SteamListingRow) {
    const { database } = this.context;
    if (local_id !== null) return database.itemByLocalId(accountId, local_id);
    return asset_id === null ? undefined : database.itemByAssetId(accountId, asset_id);
  }

  /** For an item that the desk has never seen, as the market keeps it, its listing's number stands. */
  private localIdOf(accountId: string, listingId: string): string {
    const listing = this.book.steamListing(accountId, listingId);
    if (listing === undefined) throw new Error(`Unknown listing ${listingId}`);
    return listing.local_id ?? listingId;
  }

  private listingIdOf(action: ActionRow): string {
    return this.context.database.actionParams<DelistParams>(action).listingId;
  }
}
