import { obstaclesTo } from '#engine/db/holdings/use-guards.ts';
import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import type { SteamListingRow } from '#engine/db/orders/orders.ts';
import { listingWorkErrors } from '#engine/db/orders/price-changes.ts';
import { isMadeByHand } from '#engine/db/orders/turned-up.ts';
import type { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { type ActionRow, actionOfHop } from '#engine/db/work/actions.ts';
import { type AttemptRow, attemptsOf } from '#engine/db/work/attempts.ts';
import { isItemAskedFor } from '#engine/db/work/newest-wish.ts';
import { recordNotApplied } from '#engine/db/work/not-applied.ts';
import { CHANGED_UNSEEN, misplaced } from '#engine/db/work/place-for.ts';
import {
  actionPreconditions,
  preconditionGrades,
  requirePreconditions,
} from '#engine/db/work/preconditions.ts';
import { type StepRow, stepParams } from '#engine/db/work/steps.ts';
import type { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import { SUPERSEDED_REASON } from '#shared/answers/work.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { saysNoSuchItem } from '../client/answers.ts';
import type { Delists } from './delists.ts';
import { type SellParams, SellVerdicts, UNCONFIRMED } from './sell-verdicts.ts';

export function requireSellerPrice(cents: number): void {
  if (!Number.isInteger(cents) || cents <= 0 || cents > LARGEST_CENTS) {
    throw new Error('Seller-receives price must be positive integer cents');
  }
}

/** Whether it is still to be told how a listing that is gone has ended: declined, sold or taken off. */
function isLeftOpen({ state }: SteamListingRow): boolean {
  return state === 'OPEN' || state === 'OPEN_UNTRANSACTABLE' || state === 'PENDING_EXTERNAL';
}

/** Puts items on the market, and finds out whether they got there. */
export class Sells {
  readonly verdicts: SellVerdicts;

  constructor(
    private readonly context: EngineContext,
    private readonly book: VenueOrders,
    private readonly steps: WorkSteps,
    private readonly delists: Delists,
  ) {
    this.verdicts = new SellVerdicts(context, book);
  }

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
      params: {
        priceReceiveCents,
        currency: latestWalletTerms(database, accountId)?.currency,
      } satisfies SellParams,
      now: now(),
      stepId,
    });
  }

  async send(actionId: string): Promise<MutationAnswer> {
    const { context } = this;
    const { database, ports, now } = context;
    const action = database.requireAction(actionId);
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
      if (answer.kind !== 'DEFINITIVELY_REJECTED') return answer;
      const { said, raw } = answer;
      const notNow = { kind: 'AMBIGUOUS', cause: 'unclassified', retryAfterMs: 0 } as const;
      // Its owner put a sticker on it in that moment. Steam takes it under its new id.
      const hasChanged = database.itemByLocalId(accountId, localId)?.asset_id !== assetId;
      if (hasChanged) return { ...notNow, raw };
      // While he plays, the desk hears of a sticker, or of a storage unit, only afterwards.
      const isUnseen = saysNoSuchItem(said) && !this.verdicts.isGameThere(action);
      return isUnseen ? { ...notNow, said, cameToNothing: CHANGED_UNSEEN, raw } : answer;
    };
    const record = (answer: MutationAnswer, at: string) => {
      // What an earlier attempt may have put on the market all the same, only a walk can tell.
      const isRefused = ({ outcome }: AttemptRow) => outcome === 'DEFINITIVELY_REJECTED';
      if (attemptsOf(database, actionId).every(isRefused)) {
        this.book.endRefusedRequest(action, at);
      }
      if (answer.kind === 'AMBIGUOUS' && answer.untilConfirmed) {
        this.book.reachPhoneLimit(accountId, at);
      }
    };
    return runMutation(context, action, send, { validate, record });
  }

  /** Judges a waiting request by a fresh, complete walk. */
  judge(action: ActionRow, walk: ObservationRow): void {
    this.asOne(walk, () => this.judgeBy(action, walk));
  }

  private judgeBy(action: ActionRow, walk: ObservationRow): void {
    const { database, now } = this.context;
    const { id: actionId, account_id: accountId, target_id: localId } = action;
    const verdict = this.verdicts.of(action, walk);
    switch (verdict.kind) {
      case 'too-early':
        break;
      case 'waits-for-phone':
        database.markObservedApplied(actionId, walk.id);
        break;
      case 'listed':
        database.resolveAction(action, walk.id, true, now());
        break;
      case 'not-as-asked': {
        const { reason, reasonOnceOff } = verdict;
        const isTakenOff = reasonOnceOff && this.takeOffWith(action, walk, reasonOnceOff);
        if (!isTakenOff) this.fail(action, walk, reason);
        break;
      }
      case 'never-listed':
        recordNotApplied(database, action, walk.id, 'Steam never showed the listing');
        break;
      case 'perhaps-sold':
        database.addEventOnce(
          accountId,
          'listing-unresolved-sale-race',
          { actionId, localId },
          now(),
        );
    }
  }

  /** Tells of listings that are for sale though their requests were given up. */
  tellTurnedUp(walk: ObservationRow): void {
    for (const hop of this.book.turnedUp(walk.account_id, walk.id)) {
      this.book.tellTurnedUp(hop, walk.id, this.context.now());
    }
  }

  /** Takes off what stands though nobody wants it any more, unless what is asked for since does so. */
  takeOffUnwanted(walk: ObservationRow): void {
    for (const hop of this.book.unwantedListings(walk.account_id, walk.id)) {
      this.asOne(walk, () => {
        const action = actionOfHop(this.context.database, hop);
        const listingId = action ? this.ownUnwanted(action, hop) : null;
        if (listingId === null) return;
        const end = stepParams<{ isTakenBack?: boolean }>(hop)?.isTakenBack
          ? ({ state: 'STOPPED', reason: listingWorkErrors.stopped } as const)
          : ({ state: 'FAILED', reason: SUPERSEDED_REASON } as const);
        this.tellOfTakingOff(hop);
        this.steps.end(hop, { ...end, observationId: walk.id }, this.context.now());
        this.delists.queueOwed(walk.account_id, listingId);
      });
    }
  }

  /** Whoever corrected the price, in vain, would go on reading that the listing is as it was. */
  private tellOfTakingOff({ id, account_id: accountId, local_id: localId }: StepRow): void {
    const [latest] = this.steps.stepsFor(accountId, localId ?? '');
    if (latest === undefined || latest.id === id) return;
    if (latest.kind !== 'EDIT_PRICE' || latest.state !== 'FAILED') return;
    this.steps.update(latest.id, { reason: listingWorkErrors.correctedInVain }, this.context.now());
  }

  /**
   * Judges a listing together with its delist. Where that can't be queued it is judged anew by the next
   * walk, and meanwhile keeps no other waiting.
   */
  private asOne({ account_id: accountId }: ObservationRow, judge: () => void): void {
    const { database, now } = this.context;
    try {
      database.asOne(judge);
    } catch (error) {
      if (isUnwritable(error)) throw error;
      // Each settle meets the same obstacle until it is gone.
      const detail = { reconciler: 'sells', message: errorText(error) };
      database.addEventOnce(accountId, 'settle-error', detail, now());
    }
  }

  /** Fails a request and takes off what it made. Answers false where that may not be the desk's to do. */
  private takeOffWith(action: ActionRow, walk: ObservationRow, reason: string): boolean {
    const hop = action.step_id === null ? undefined : this.steps.step(action.step_id);
    const listingId = hop ? this.ownUnwanted(action, hop) : null;
    if (!hop || listingId === null) return false;
    this.fail(action, walk, reason);
    this.steps.end(hop, { state: 'FAILED', reason, observationId: walk.id }, this.context.now());
    this.delists.queueOwed(action.account_id, listingId);
    return true;
  }

  /** The listing to take off that is surely the desk's own, unless what is asked for since does so. */
  private ownUnwanted(action: ActionRow, hop: StepRow): string | null {
    const { database } = this.context;
    const { account_id: accountId, local_id: localId, command_id: commandId } = hop;
    if (isItemAskedFor(database, accountId, localId ?? '', commandId)) return null;
    if (hop.kind === 'EDIT_PRICE') return hop.target_id;
    const listing = this.verdicts.listingOf(action);
    if (!listing?.venue_order_id || isMadeByHand(database, action, listing)) return null;
    return listing.venue_order_id;
  }

  /** Ends a waiting request whose listing has come and gone. */
  followEnding(action: ActionRow, walk: ObservationRow): void {
    const listing = this.verdicts.listingOf(action);
    if (listing?.gone_obs == null || isLeftOpen(listing)) return;
    // What the history knows of, a sale or a cancellation, had been confirmed.
    const wasConfirmed =
      listing.raw_bucket !== 'PENDING_CONFIRMATION' || listing.confidence === 'proven';
    if (listing.state === 'ENDED_CANCELLED_BY_US') {
      this.fail(action, walk, SUPERSEDED_REASON);
    } else if (!wasConfirmed) {
      this.fail(action, walk, UNCONFIRMED);
    } else if (listing.state.startsWith('ENDED_CANCELLED')) {
      this.fail(action, walk, listingWorkErrors.takenOffUnseen);
    } else {
      this.suspendGoal(action);
      this.context.database.resolveAction(action, walk.id, true, this.context.now());
    }
  }

  private suspendGoal({ account_id: accountId, desired_id: goalId }: ActionRow): void {
    if (goalId === null) return;
    const reason = 'Listing ended outside this goal; review before relisting';
    this.context.database.suspendGoal(accountId, goalId, reason, this.context.now());
  }

  private fail(action: ActionRow, walk: ObservationRow, reason: string): void {
    const { database } = this.context;
    const now = this.context.now();
    database.transaction(() => {
      this.suspendGoal(action);
      database.failActionOnObservation(action.id, walk.id, reason, now);
      this.book.endNotApplied(action, walk.id, now);
    });
  }

  private assetInMain(accountId: string, localId: string): string {
    const item = this.context.database.itemByLocalId(accountId, localId);
    if (item === undefined) throw new Error(`Unknown item ${localId}`);
    if (item.location !== 'MAIN' || item.asset_id === null) {
      throw new Error(misplaced(item));
    }
    return item.asset_id;
  }
}
