import { stallHiddenBy } from '#engine/db/csfloat/connections.ts';
import type { ContractRow } from '#engine/db/csfloat/listings.ts';
import { isPerhapsOf, type UnreadListing } from '#engine/db/csfloat/unread-listings.ts';
import { accountRef } from '#engine/db/reads/surfaces.ts';
import { isFinalStep, type StepKind } from '#engine/db/schema/alphabets.ts';
import { type ActionRow, inFlightActions, isUnresolved } from '#engine/db/work/actions.ts';
import {
  actionAnsweredAt,
  mayShowChange,
  observationWatermark,
  wouldShowChange,
} from '#engine/db/work/evidence.ts';
import { takenMeanwhile } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { ProofNeeds } from '#engine/kernel/refresh/demand.ts';
import { writtenDollars } from '#shared/money/written.ts';
import type { CsfloatContext } from '../context.ts';
import { listingRef } from '../evidence.ts';
import {
  absenceProof,
  absenceWalks,
  earliestEffectOf,
  failChange,
  judgeLeftOut,
  latestEffectOf,
  notAppliedError,
  provesAbsence,
  settleChange,
} from '../proofs.ts';
import { takeBackUnwanted } from './corrections.ts';
import { csfloatListingKinds, listingTermsOf } from './terms.ts';

const ENDED_WORDS = ['sold', 'refunded', 'delisted', 'cancelled'];

const hiddenStallText =
  'The CSFloat stall is away or private, so it cannot show whether the item was listed; open the stall to find out';

const closedByHand = {
  error: 'closed-by-hand',
  reason: 'CSFloat no longer shows this listing, and a person said how it ended',
};

/** The reads that can tell what became of a sent listing, reprice or cancel. */
export function proofOf(context: CsfloatContext, action: ActionRow): ProofNeeds {
  const listingId = context.steps.byAction(action.id)?.target_id;
  const startedAfter = actionAnsweredAt(context.database, action);
  if (listingId) return { kind: 'walks', walks: [{ ref: listingRef(listingId), startedAfter }] };
  const status = { ref: accountRef('csfloat-account-status'), startedAfter };
  return { kind: 'walks', walks: [status, ...absenceWalks(context, action, 'csfloat-stall')] };
}

/**
 * Decides a sent hop by what CSFloat has shown since. A read with a later key counts as well: it
 * is of the same Steam account, and the hop would otherwise hold its item for good.
 */
export function judge(context: CsfloatContext, hop: StepRow, action: ActionRow): void {
  const { ledger } = context;
  if (hop.target_id !== null) {
    const listing = ledger.contract(hop.account_id, hop.target_id);
    // No read will ever show a listing that CSFloat has forgotten.
    if (listing?.confidence === 'asserted') failChange(context, hop, action, closedByHand);
    else if (listing) judgeBy(context, hop, action, listing);
    return;
  }
  const [listing, ...others] = candidatesOf(context, hop, action);
  if (listing === undefined) judgeAbsence(context, hop, action);
  else if (others.length === 0) judgeBy(context, hop, action, listing);
}

/** The listings that a create without a clear answer may have made. */
function candidatesOf(
  context: CsfloatContext,
  hop: StepRow,
  action: ActionRow,
  isClockRight = true,
): ContractRow[] {
  const { database, ledger, steps } = context;
  const { account_id: accountId } = hop;
  const localId = hop.local_id ?? '';
  const attempt = database.latestAttempt(action.id);
  if (attempt === undefined) return [];
  const window = {
    createdAfter: isClockRight ? earliestEffectOf(attempt.started_at) : '',
    knownBefore: observationWatermark(attempt),
  };
  // What is to change this very listing may wait already for what becomes of its request.
  const ofOtherHops = steps
    .stepsFor(accountId, localId)
    .filter(({ kind }) => kind === 'CSFLOAT_CREATE')
    .map(({ target_id }) => target_id);
  // Found by its asset alone: an older listing of the item may name an id that it had before.
  return ledger
    .contractsFor(accountId, '', listingTermsOf(context, hop).assetId, window)
    .filter(
      (row) => row.observation_id > window.knownBefore && !ofOtherHops.includes(row.listing_id),
    );
}

function judgeBy(
  context: CsfloatContext,
  hop: StepRow,
  action: ActionRow,
  listing: ContractRow,
): void {
  const { database, steps, now } = context;
  const terms = listingTermsOf(context, hop);
  const { state, price_cents, observation_id: observationId } = listing;
  const read = database.observation(hop.account_id, observationId);
  if (read === undefined || !mayShowChange(database, action, read)) return;
  const isCreate = hop.kind === 'CSFLOAT_CREATE';
  if (isCreate && listing.asset_id !== terms.assetId) return;

  if (isApplied(hop, state, price_cents === terms.priceCents)) {
    steps.update(hop.id, { target_id: listing.listing_id }, now());
    settleChange(context, hop, action, observationId);
    if (state === 'listed') takeBackUnwanted(context, hop, listing.listing_id);
  } else if (ENDED_WORDS.includes(state)) {
    const error = `Observed ${state}; requested operation did not complete`;
    const reason = `CSFloat listing is ${state}; check sales before using the item`;
    failChange(context, hop, action, { error, reason, observationId });
  } else if (state === 'listed' && provesAbsence(context, action, read)) {
    const isOfCorrection = hop.kind === 'CSFLOAT_CANCEL' && terms.corrects !== undefined;
    if (isOfCorrection) askAgain(context, hop, action, observationId);
    else {
      const reason = otherwiseListedText(hop.kind, price_cents);
      failChange(context, hop, action, { reason, observationId });
    }
  }
}

/** What is for sale at a wrong price is not left so because CSFloat did not hear the first request. */
function askAgain(
  { database, steps, now }: CsfloatContext,
  hop: StepRow,
  action: ActionRow,
  observationId: number,
): void {
  database.transaction(() => {
    database.failActionOnObservation(action.id, observationId, notAppliedError, now());
    steps.update(hop.id, { state: 'QUEUED', action_id: null }, now());
  });
}

function otherwiseListedText(kind: StepKind, cents: number): string {
  const price = writtenDollars(cents);
  switch (kind) {
    case 'CSFLOAT_CANCEL':
      return 'A CSFloat read after the delist still showed the listing up, so nothing was delisted';
    case 'CSFLOAT_REPRICE':
      return `A CSFloat read after the reprice still showed it at ${price}, so the price did not change`;
    default:
      // Whoever changed the price, the item must be free to be repriced or taken down.
      return `CSFloat shows the item listed at ${price}, which is not the price asked for; reprice or delist it`;
  }
}

function isApplied({ kind }: StepRow, state: string, isAtPrice: boolean): boolean {
  if (kind === 'CSFLOAT_CANCEL') return state === 'delisted' || state === 'cancelled';
  return isAtPrice && (state === 'listed' || (state === 'sold' && kind === 'CSFLOAT_CREATE'));
}

/** Judges anew what was said not to be listed, and shows after all. */
export function judgeLeftOutListings(context: CsfloatContext, accountId: string): boolean {
  const { database, steps } = context;
  return judgeLeftOut(context, accountId, 'CSFLOAT_CREATE', {
    isShown(hop, action) {
      // What is under way with the item meets its listing first.
      const localId = hop.local_id ?? '';
      const isOpen = (one: StepRow) => !isFinalStep(one) && csfloatListingKinds.includes(one.kind);
      const isBusy = inFlightActions(database, accountId, `item:${localId}`).some(isUnresolved);
      if (isBusy || steps.stepsFor(accountId, localId).some(isOpen)) return false;
      const [listing, ...others] = candidatesOf(context, hop, action);
      const sentAt = database.latestAttempt(action.id)?.started_at ?? '';
      return (
        listing?.state === 'listed' &&
        others.length === 0 &&
        listing.price_cents === listingTermsOf(context, hop).priceCents &&
        Date.parse(listing.opened_at) <= Date.parse(latestEffectOf(sentAt))
      );
    },
    isOvertaken(hop) {
      const localId = hop.local_id ?? '';
      const wishes = steps.stepsFor(accountId, localId);
      const termsOf = (one: StepRow) => listingTermsOf(context, one);
      const lastPriced = wishes.find(({ kind }) => kind === hop.kind) ?? hop;
      // Whoever asked for another price does not want this one, also where the other was refused.
      if (termsOf(lastPriced).priceCents !== termsOf(hop).priceCents) return true;
      const newest = wishes.find((one) => !termsOf(one).isRefused);
      if (newest?.kind === hop.kind) return false;
      return takenMeanwhile(database, hop.command_id, { accountId, localId }) === 'replaced';
    },
    judge,
  });
}

function judgeAbsence(context: CsfloatContext, hop: StepRow, action: ActionRow): void {
  const { database, ledger } = context;
  const { account_id: accountId } = hop;
  const proof =
    wasStallOpen(context, hop, action) && absenceProof(context, action, 'csfloat-stall');
  if (!proof) return;
  // To a clock that is ahead, the listing seems older than its request.
  const [listing, ...others] = candidatesOf(context, hop, action, false);
  if (listing && others.length === 0) {
    judgeBy(context, hop, action, listing);
    return;
  }
  const { assetId } = listingTermsOf(context, hop);
  if (ledger.unsettledContracts(accountId, '', assetId, false).length > 0) return;
  // It may stand there in a form that can't be read yet.
  const defIndex = database.itemByLocalId(accountId, hop.local_id ?? '')?.def_index;
  const isPerhapsIt = (one: UnreadListing) => isPerhapsOf(one, { assetId, defIndex });
  if (ledger.unreadListings(accountId).some(isPerhapsIt)) return;
  const reason =
    'Complete CSFloat reads after the listing showed neither it nor a sale of it, so nothing was listed; it is not sent again';
  failChange(context, hop, action, { reason, observationId: proof.id });
}

/**
 * Whether the latest read of the stall could show the listing: one that is away or private shows
 * nothing, whatever stands in it. The hop keeps the status read that found the stall open again.
 */
function wasStallOpen(context: CsfloatContext, hop: StepRow, action: ActionRow): boolean {
  const { connections, database, steps, now } = context;
  const { account_id: accountId } = hop;
  const status = connections.currentStatus(accountId);
  const statusRead = database.observation(accountId, status?.observation_id);
  if (statusRead === undefined) return false;
  if (stallHiddenBy(database, accountId) !== null) {
    if (hop.reason !== hiddenStallText) steps.update(hop.id, { reason: hiddenStallText }, now());
    return false;
  }
  if (hop.reason === hiddenStallText) {
    steps.update(hop.id, { reason: null, observation_id: statusRead.id }, now());
    return false;
  }
  const openedAt = database.observation(accountId, hop.observation_id)?.finished_at ?? '';
  const readAt = database.latestCompleteObservation(accountId, 'csfloat-stall')?.started_at ?? '';
  return readAt >= openedAt && wouldShowChange(database, action, statusRead);
}
