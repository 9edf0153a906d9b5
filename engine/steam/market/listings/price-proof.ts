import { later } from '#engine/db/instants.ts';
import { PRICE_CHANGE_COOLDOWN_MS } from '#engine/db/orders/listings.ts';
import { hasEnded, type SteamListingRow } from '#engine/db/orders/orders.ts';
import {
  listingWorkErrors,
  type PriceChangeParams,
  readPriceChangeAnswer,
} from '#engine/db/orders/price-changes.ts';
import type { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import {
  actionAnsweredAt,
  marketShowsBy,
  mayShowChange,
  wouldShowChange,
} from '#engine/db/work/evidence.ts';
import { recordNotApplied } from '#engine/db/work/not-applied.ts';
import type { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { type ProofNeeds, walksAfter } from '#engine/kernel/refresh/demand.ts';
import { parseJson } from '#shared/json.ts';
import { writtenAmount } from '#shared/money/written.ts';
import type { PriceChangeAnswer } from '#shared/venues/steam-market.ts';
import { type DiscardParams, type Discards, noSendHeard } from './discards.ts';

/** Steam's codes for a price that it will not take later either. */
const finalRefusals: ReadonlyMap<number | null, string> = new Map([
  [11, 'price-edit-unavailable'],
  [78, 'price-over-wallet-limit'],
  [80, 'price-change-unavailable'],
]);

const neitherPrice = ({ price_cents: cents, currency }: SteamListingRow): string =>
  `Steam shows the listing at a seller price of ${writtenAmount(cents ?? 0, currency)}, neither the price it had nor the price asked for`;

/** Decides the price changes that Steam's answer left open, by what walks show of their listings. */
export class PriceProof {
  constructor(
    private readonly context: EngineContext,
    private readonly book: VenueOrders,
    private readonly steps: WorkSteps,
    private readonly discards: Discards,
  ) {}

  needs(change: ActionRow): ProofNeeds {
    if (change.resolution === 'AWAITING_CONFIRMATION') {
      const byMail = this.answerOf(change).confirmation === 'email';
      const how = byMail ? 'with the link Steam sent by e-mail' : 'in the Steam mobile app';
      return { kind: 'person', what: `Confirm the price change ${how}` };
    }
    if (change.resolution === 'DISCARD_SENT') return this.discards.needs(this.discards.of(change));
    return walksAfter(actionAnsweredAt(this.context.database, change), [marketRef]);
  }

  /** Only a fresh walk says anything of a price; a sale ends the change by any. */
  judge(change: ActionRow, walk: ObservationRow, isFresh: boolean): void {
    const { database } = this.context;
    const listing = this.book.steamListing(change.account_id, this.paramsOf(change).listingId);
    if (listing === undefined) return;
    if (listing.state === 'ENDED_FILLED') {
      this.fail(change, listing.end_evidence ?? walk.id, listingWorkErrors.soldDuringChange);
    } else if (isFresh && mayShowChange(database, change, walk)) {
      if (change.resolution === 'DISCARD_SENT') this.judgeWithdrawn(change, listing, walk);
      else this.judgeSent(change, listing, walk);
    }
  }

  private judgeSent(change: ActionRow, listing: SteamListingRow, walk: ObservationRow): void {
    const { database } = this.context;
    const { listingId, priceReceiveCents, fromPriceCents } = this.paramsOf(change);
    const isAfterAnswer = wouldShowChange(database, change, walk);
    if (hasEnded(listing)) {
      if (isAfterAnswer) this.fail(change, walk.id, listingWorkErrors.leftMarket);
      return;
    }
    const shownCents = priceShown(listing, walk);
    if (shownCents === null) return;
    const awaitsPerson = change.resolution === 'AWAITING_CONFIRMATION';
    if (shownCents === priceReceiveCents) {
      if (!awaitsPerson) {
        const readyAt = later(actionAnsweredAt(database, change), PRICE_CHANGE_COOLDOWN_MS);
        this.book.setRepriceReadyAt(change.account_id, listingId, readyAt);
      }
      database.resolveAction(change, walk.id, true, this.context.now());
      return;
    }
    const isTooEarly = !isAfterAnswer || walk.started_at < marketShowsBy(database, change);
    if (awaitsPerson || isTooEarly) return;

    const { venueCode } = this.answerOf(change);
    const refusal = finalRefusals.get(venueCode);
    const isPutOff = database.latestAttempt(change.id)?.retry_after != null;
    if (refusal !== undefined) {
      this.fail(change, walk.id, refusal);
    } else if (shownCents !== fromPriceCents) {
      this.fail(change, walk.id, neitherPrice(listing));
    } else if (priceReceiveCents < fromPriceCents && !isPutOff) {
      // Steam may hold the lower price for a confirmation that nobody was told of.
      this.discards.queue(change, 'unanswered', walk.id);
    } else {
      const what =
        venueCode === null
          ? 'Steam still shows the listing at its old price'
          : `Steam did not change the price (it answered with code ${venueCode})`;
      recordNotApplied(database, change, walk.id, what);
    }
  }

  private judgeWithdrawn(change: ActionRow, listing: SteamListingRow, walk: ObservationRow): void {
    const { database, now } = this.context;
    const discard = this.discards.of(change);
    if (discard === undefined) return;
    const { why } = database.actionParams<DiscardParams>(discard);
    if (hasEnded(listing)) {
      const isStopped = why === 'stopped';
      this.fail(change, walk.id, listingWorkErrors[isStopped ? 'stopped' : 'leftMarket']);
      // A stop is no failure of the hop: its command has the word for it.
      if (!isStopped) this.steps.mirror(change.id, now());
      return;
    }
    const shownCents = priceShown(listing, walk);
    const { priceReceiveCents, fromPriceCents } = this.paramsOf(change);
    if (shownCents === priceReceiveCents) {
      database.resolveAction(change, walk.id, true, now());
      return;
    }
    const settlesAfter = this.discards.settlesAfter(discard);
    if (shownCents === null || !settlesAfter || walk.started_at <= settlesAfter) return;
    if (discard.state === 'FAILED' && discard.error === noSendHeard) {
      this.fail(change, walk.id, listingWorkErrors.withdrawalUnheard);
    } else if (why !== 'deadline') {
      this.fail(change, walk.id, why === 'stopped' ? listingWorkErrors.stopped : 'unanswered');
    } else {
      const inEffect = this.answerOf(change).priceReceiveCents ?? fromPriceCents;
      const isUnchanged = shownCents === inEffect || shownCents === fromPriceCents;
      this.fail(change, walk.id, isUnchanged ? 'not-confirmed' : neitherPrice(listing));
    }
  }

  private fail(change: ActionRow, observationId: number, error: string): void {
    const { database, now } = this.context;
    database.failActionOnObservation(change.id, observationId, error, now());
  }

  private answerOf(change: ActionRow): PriceChangeAnswer {
    const attempt = this.context.database.latestAttempt(change.id);
    return readPriceChangeAnswer(parseJson(attempt?.response_ref));
  }

  private paramsOf(change: ActionRow): PriceChangeParams {
    return this.context.database.actionParams<PriceChangeParams>(change);
  }
}

function priceShown(listing: SteamListingRow, walk: ObservationRow): number | null {
  return listing.gone_obs === null && listing.last_seen_obs === walk.id
    ? listing.price_cents
    : null;
}
