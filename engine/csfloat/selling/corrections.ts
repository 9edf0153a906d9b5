import { randomUUID } from 'node:crypto';
import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import type { ContractRow } from '#engine/db/csfloat/listings.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { isTakenBack } from '#engine/db/work/commands.ts';
import { isUnwanted } from '#engine/db/work/newest-wish.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { isHopUnsent } from '#engine/db/work/unsent.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import { noteCorrected } from '../changes.ts';
import type { CsfloatContext } from '../context.ts';
import { queueEdit } from './admission.ts';
import {
  csfloatListingKinds,
  giveListingAction,
  type ListingTerms,
  listingTermsOf,
  WAITS_FOR_EARLIER,
} from './terms.ts';

// A price may be corrected before CSFloat has answered the first one. The new one is kept, and goes out
// once it is known what became of the other.

const PRICE_COMMANDS = ['CSFLOAT_CREATE', 'CSFLOAT_REPRICE'];

/** What a person wants for an item now. */
export interface PriceWish {
  accountId: string;
  /** Null for the item of a listing that could not be told. */
  localId: string | null;
  /** Of an edit. */
  listingId?: string;
  /** Null to have the listing taken off. */
  priceCents: number | null;
}

/**
 * Whoever asks for another price no longer wants the old one, which must not go out while the new one is
 * looked into, nor once it was refused. The same price asked for again keeps its place. Answers the hop
 * whose end the new price has to wait for.
 */
export function correctOldPrice(context: CsfloatContext, wish: PriceWish): StepRow | undefined {
  const { database, steps } = context;
  const open = openPrices(context, wish);
  // What takes a wrong price off is wanted whatever comes after it.
  const isTakingOff = ({ kind, action_id }: StepRow) =>
    kind === 'CSFLOAT_CANCEL' && action_id !== null;
  const wishes = open.filter((hop) => !isTakingOff(hop));
  const latest = wishes.find(({ kind }) => csfloatListingKinds.includes(kind));
  const isAskedAgain =
    latest !== undefined &&
    listingTermsOf(context, latest).priceCents === wish.priceCents &&
    !isUnwanted(context.database, latest);
  if (isAskedAgain) return undefined;
  const isOut = (hop: StepRow) =>
    csfloatListingKinds.includes(hop.kind) && !isHopUnsent(database, hop);
  // A correction that has yet to begin leaves what it waits for to the one that takes its place.
  const replaced = latest && steps.step(listingTermsOf(context, latest).corrects ?? '');
  const awaited =
    open.find((hop) => isTakingOff(hop) || isOut(hop)) ??
    (latest?.action_id === null ? replaced : undefined);
  noteCorrected(context, wishes);
  const isLeaving = awaited !== undefined && isTakingOff(awaited);
  return isLeaving && wish.priceCents === null ? undefined : awaited;
}

/** What is still to price the item or the listing, or to take a wrong price off, the latest first. */
function openPrices(
  context: CsfloatContext,
  { accountId, localId, listingId = '' }: PriceWish,
): StepRow[] {
  const { database, steps } = context;
  const hops =
    localId === null
      ? steps.openForTarget(accountId, 'CSFLOAT_REPRICE', listingId)
      : steps.stepsFor(accountId, localId);
  const isPrice = (hop: StepRow) =>
    PRICE_COMMANDS.includes(database.command(hop.command_id)?.kind ?? '');
  const isOfWrongPrice = (hop: StepRow) =>
    hop.kind === 'CSFLOAT_CANCEL' && listingTermsOf(context, hop).corrects !== undefined;
  return hops.filter((hop) => !isFinalStep(hop) && (isPrice(hop) || isOfWrongPrice(hop)));
}

/** The corrections that wait until it is known what became of the price before. */
export function waitingCorrections(context: CsfloatContext, accountId: string): StepRow[] {
  return context.steps
    .openOf(accountId, csfloatListingKinds, csfloatListingKinds)
    .filter((hop) => hop.action_id === null && listingTermsOf(context, hop).corrects !== undefined);
}

/**
 * Takes a listing off that CSFloat made or repriced although nobody wanted that any more, where no other
 * price waits to take its place. A new price that was stopped gives way to the one from before.
 */
export function takeBackUnwanted(context: CsfloatContext, hop: StepRow, listingId: string): void {
  const { id, account_id: accountId } = hop;
  const isConnected = keyedConnection(context.database, accountId) !== undefined;
  if (!isConnected || !isUnwanted(context.database, hop)) return;
  const isReplaced = waitingCorrections(context, accountId).some(
    (correction) => listingTermsOf(context, correction).corrects === id,
  );
  if (isReplaced) return;
  const { priceCentsBefore = null } = listingTermsOf(context, hop);
  const priceCents = isTakenBack(context.database, hop.command_id) ? priceCentsBefore : null;
  const edit = { accountId, listingId, priceCents, force: false, corrects: id };
  queueEdit(context, randomUUID(), edit, 'HUMAN');
}

/** Takes up each correction that has nothing left to wait for. */
export function takeUpCorrections(context: CsfloatContext, accountId: string): void {
  const { database, steps, now } = context;
  for (const hop of waitingCorrections(context, accountId)) {
    const corrected = steps.step(listingTermsOf(context, hop).corrects ?? '');
    if (corrected !== undefined && !isFinalStep(corrected)) continue;
    try {
      database.transaction(() => takeUp(context, hop, corrected));
    } catch (error) {
      if (isUnwritable(error)) throw error;
      steps.end(hop, { state: 'FAILED', reason: errorText(error) }, now());
    }
  }
}

function takeUp(context: CsfloatContext, hop: StepRow, corrected: StepRow | undefined): void {
  const { steps, now } = context;
  const { priceCents } = listingTermsOf(context, hop);
  const listing = hop.kind === 'CSFLOAT_CANCEL' ? undefined : standingListing(context, hop);
  const wrongCents = corrected && listingTermsOf(context, corrected).priceCents;
  steps.update(hop.id, { reason: null }, now());
  if (corrected?.kind === 'CSFLOAT_CANCEL' && corrected.state !== 'DONE') {
    const price = `$${((listing?.price_cents ?? 0) / 100).toFixed(2)}`;
    const stands = listing ? `The item is still listed at ${price}, as it was not taken off: ` : '';
    const end = corrected.state === 'STOPPED' ? 'its delisting was stopped' : corrected.reason;
    steps.end(hop, { state: 'FAILED', reason: `${stands}${end}` }, now());
  } else if (listing !== undefined && listing.price_cents === priceCents) {
    steps.update(hop.id, { target_id: listing.listing_id }, now());
    steps.end(hop, { state: 'DONE', observationId: listing.observation_id }, now());
  } else if (listing !== undefined && listing.price_cents === wrongCents) {
    if (hop.local_id !== null) takeOffFirst(context, hop, listing);
    else takeOff(context, hop, listing);
  } else if (corrected?.kind === 'CSFLOAT_CANCEL' && hop.kind === 'CSFLOAT_REPRICE') {
    giveListingAction(context, listAnew(context, hop, corrected.id));
  } else {
    giveListingAction(context, hop);
  }
}

function standingListing(context: CsfloatContext, hop: StepRow): ContractRow | undefined {
  const { account_id: accountId, local_id: localId, target_id: listingId } = hop;
  if (localId === null) return context.ledger.contract(accountId, listingId ?? '');
  const { assetId } = listingTermsOf(context, hop);
  return context.ledger
    .unsettledContracts(accountId, localId, assetId, false)
    .find(({ state }) => state === 'listed');
}

/** An item that could not be told can't be listed anew. */
function takeOff(context: CsfloatContext, hop: StepRow, listing: ContractRow): void {
  const terms = { ...listingTermsOf(context, hop), priceCentsBefore: listing.price_cents };
  const off = { kind: 'CSFLOAT_CANCEL', params_json: JSON.stringify(terms) } as const;
  context.steps.update(hop.id, off, context.now());
  giveListingAction(context, { ...hop, ...off });
}

/**
 * A listing keeps its price for an hour, and CSFloat may refuse the new one. So the one at the wrong price
 * is taken off, and the item listed anew. That is a command of its own: whoever stops the new price, or
 * asked for it too long ago, wants the wrong one no more than before.
 */
function takeOffFirst(context: CsfloatContext, hop: StepRow, listing: ContractRow): void {
  const { account_id: accountId } = hop;
  const { listing_id: listingId } = listing;
  const { corrects } = listingTermsOf(context, hop);
  const edit = { accountId, listingId, priceCents: null, force: false, corrects };
  const off = queueEdit(context, randomUUID(), edit, 'HUMAN');
  takeUp(context, off, undefined);
  listAnew(context, hop, off.id);
  context.steps.update(hop.id, { reason: WAITS_FOR_EARLIER }, context.now());
}

/** The new price of a listing that is taken off becomes that of another. */
function listAnew(context: CsfloatContext, hop: StepRow, corrects: string): StepRow {
  const terms: ListingTerms = {
    ...listingTermsOf(context, hop),
    corrects,
    priceCentsBefore: undefined,
  };
  const anew = {
    kind: 'CSFLOAT_CREATE',
    target_id: null,
    params_json: JSON.stringify(terms),
  } as const;
  context.steps.update(hop.id, anew, context.now());
  return { ...hop, ...anew };
}
