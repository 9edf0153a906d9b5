import type { ContractRow } from '#engine/db/csfloat/listings.ts';
import { strategyAuthorityProblem, takeBackForPerson } from '#engine/db/holdings/authority.ts';
import { namingItem } from '#engine/db/holdings/use-guards.ts';
import { later } from '#engine/db/instants.ts';
import { priceChangeIntervalRefusal } from '#engine/db/orders/price-changes.ts';
import { FRESH_MS } from '#engine/db/reads/age.ts';
import { accountRef, latestOfRef, type SurfaceRef } from '#engine/db/reads/surfaces.ts';
import type { Authority } from '#engine/db/schema/alphabets.ts';
import { mainInventoryCapacity } from '#engine/db/work/preconditions.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { errorText } from '#shared/errors.ts';
import { writtenDollars } from '#shared/money/written.ts';
import { connectedNow, requireKey } from '../connection.ts';
import { admittedNow, type CsfloatContext, differentTermsText, giveAction } from '../context.ts';
import { evidenceMaxAgeMs, isCurrent, listingRef } from '../evidence.ts';
import { CsfloatListingPolicy, type ListingUnit, requireListingPrice } from './policy.ts';
import {
  giveListingAction,
  type ListingTerms,
  listingTermsOf,
  WAITS_FOR_EARLIER,
} from './terms.ts';

const csfloatListLimit = 100;

export interface ListCommand {
  commandId: string;
  members: readonly ListingUnit[];
  authority?: Authority;
}

type CheckedUnit = ListingUnit & { assetId: string; casketId?: string };
type RefusedUnit = ListingUnit & { refusal: string };

export const isRefused = (unit: ListingUnit): unit is RefusedUnit => unit.refusal !== undefined;

/** Admits every item that can be listed, and answers a hop for each: a refused one has failed. */
export function queue(context: CsfloatContext, command: ListCommand): StepRow[] {
  const { database, steps, now } = context;
  const { commandId, members, authority } = command;
  if (members.length === 0 || members.length > csfloatListLimit) {
    throw new Error(`Select between 1 and ${csfloatListLimit} items`);
  }
  return database.transaction(() => {
    if (database.command(commandId) === undefined) {
      const problem = strategyAuthorityProblem(database, command);
      if (problem !== null) throw new Error(problem);
      const items = new Set(members.map(({ accountId, localId }) => `${accountId} ${localId}`));
      if (items.size < members.length) throw new Error('Item selected more than once');
      steps.adoptCommand(commandId, 'CSFLOAT_CREATE', now(), authority);
      const units = members.map((member, index) => {
        const unit = checked(context, member);
        if (isRefused(unit)) insertRefused(context, commandId, index, unit);
        else insert(context, commandId, index, unit);
        return unit;
      });
      const admitted = units.filter((unit) => !isRefused(unit));
      if (admitted.length === 0) throw new Error(refusalOfAll(units));
      takeBackForPerson(database, authority, commandId, admitted, now());
    }
    return listingHopsOf(context, command);
  });
}

/** What keeps all of them back alike is the account's matter. Else the first one is named. */
function refusalOfAll(units: readonly (CheckedUnit | RefusedUnit)[]): string {
  const refused = units.filter(isRefused);
  const [first, ...others] = refused;
  if (first === undefined) return '';
  return others.every(({ refusal }) => refusal === first.refusal)
    ? first.refusal
    : namingItem(first.localId, first.refusal);
}

function listingHopsOf(context: CsfloatContext, { commandId, members }: ListCommand): StepRow[] {
  const hopAt = (index: number) => context.steps.step(`${commandId}:${index}`);
  if (hopAt(members.length) !== undefined) throw new Error(differentTermsText);
  return members.map(({ accountId, localId, priceCents }, index) => {
    const hop = hopAt(index);
    const isOfItem = hop?.account_id === accountId && hop.local_id === localId;
    if (isOfItem && listingTermsOf(context, hop).priceCents === priceCents) return hop;
    throw new Error(differentTermsText);
  });
}

function checked(context: CsfloatContext, member: ListingUnit): CheckedUnit | RefusedUnit {
  if (isRefused(member)) return member;
  try {
    return { ...member, ...whereItLies(context, member) };
  } catch (error) {
    return { ...member, refusal: errorText(error) };
  }
}

/** For an item that can be listed. What stands against that is thrown. */
function whereItLies(
  context: CsfloatContext,
  member: ListingUnit,
): Pick<CheckedUnit, 'assetId' | 'casketId'> {
  const { database } = context;
  const { accountId, localId } = member;
  const item = database.itemByLocalId(accountId, localId);
  if (member.corrects !== undefined) {
    // The item passed when the first price went out, and is looked into again before this one does.
    requireListingPrice(member.priceCents);
    requireKey(context, accountId);
    return { assetId: item?.asset_id ?? '' };
  }
  const policy = new CsfloatListingPolicy(context);
  if (item?.location !== 'CASKET') return { assetId: policy.validate(member) };
  const stored = policy.validateForRetrieve(member);
  const taken = database.countMainItems(accountId) + database.reservedMainSlots(accountId);
  if (taken >= mainInventoryCapacity) {
    throw new Error('Main inventory is full; free a slot before listing from storage');
  }
  return stored;
}

/** Its hop says why, beside those of the items that are being listed. */
function insertRefused(
  { database, connections, ledger, steps, now }: CsfloatContext,
  commandId: string,
  index: number,
  { accountId, localId, priceCents, refusal }: RefusedUnit,
): void {
  const id = `${commandId}:${index}`;
  const params: ListingTerms = {
    operationId: id,
    generation: connections.connection(accountId)?.generation ?? 0,
    policyVersion: ledger.policy().version,
    assetId: database.itemByLocalId(accountId, localId)?.asset_id ?? '',
    listingId: null,
    priceCents,
    isRefused: true,
  };
  const hop = { id, commandId, accountId, localId, ordinal: 0, params, now: now() };
  steps.insert({ ...hop, kind: 'CSFLOAT_CREATE' });
  steps.settle(id, 'FAILED', null, now(), refusal);
}

function insert(
  context: CsfloatContext,
  commandId: string,
  index: number,
  unit: CheckedUnit,
): void {
  const { database, steps, now } = context;
  const { accountId, localId, assetId, casketId, priceCents, corrects } = unit;
  const id = `${commandId}:${index}`;
  const params: ListingTerms = {
    ...admittedNow(context, accountId, id),
    assetId,
    listingId: null,
    priceCents,
    ...(corrects !== undefined && { corrects }),
  };
  const hop = { commandId, accountId, localId, params, now: now() };
  if (corrects !== undefined) {
    steps.insert({ ...hop, id, ordinal: 0, kind: 'CSFLOAT_CREATE', reason: WAITS_FOR_EARLIER });
    return;
  }
  if (casketId === undefined) {
    giveListingAction(context, steps.insert({ ...hop, id, ordinal: 0, kind: 'CSFLOAT_CREATE' }));
    return;
  }
  const retrieve = steps.insert({
    ...hop,
    id: `${id}:retrieve`,
    ordinal: 0,
    kind: 'RETRIEVE',
    params: { ...params, casketId },
  });
  const move = giveAction(context, retrieve, {
    actionKind: 'RETRIEVE_FROM_CASKET',
    targetId: localId,
    resourceKey: `item:${localId}`,
    params: { casketId, assetId },
  });
  database.reserveMainSlot(accountId, move.id);
  steps.insert({ ...hop, id: `${id}:await`, ordinal: 1, kind: 'CSFLOAT_AWAIT_VENUE' });
  steps.insert({ ...hop, id, ordinal: 2, kind: 'CSFLOAT_CREATE' });
}

export interface Edit {
  accountId: string;
  listingId: string;
  /** Null cancels the listing. */
  priceCents: number | null;
  force: boolean;
  /** The hop of an earlier price that this one corrects. */
  corrects?: string | undefined;
}

export function queueEdit(
  context: CsfloatContext,
  commandId: string,
  edit: Edit,
  authority: Authority,
): StepRow {
  const { database, ledger, steps, now } = context;
  const { accountId, listingId, priceCents, force, corrects } = edit;
  const kind = priceCents === null ? 'CSFLOAT_CANCEL' : 'CSFLOAT_REPRICE';
  return database.transaction(() => {
    const known = database.command(commandId);
    if (known !== undefined) {
      const hop = steps.step(commandId);
      if (hop?.account_id === accountId && known.kind === kind) {
        const terms = listingTermsOf(context, hop);
        if (terms.listingId === listingId && terms.priceCents === priceCents) return hop;
      }
      throw new Error(differentTermsText);
    }
    const stated = ledger.contract(accountId, listingId);
    const localId = stated?.local_id ?? null;
    const members = [{ accountId, localId }];
    const problem = strategyAuthorityProblem(database, { authority, force, members });
    if (problem !== null) throw new Error(problem);
    if (corrects !== undefined && priceCents !== null) requireListingPrice(priceCents);
    const listing = corrects !== undefined && stated ? stated : validateEdit(context, edit);
    const params: ListingTerms = {
      ...admittedNow(context, accountId, commandId),
      assetId: listing.asset_id ?? '',
      listingId,
      priceCents,
      ...(priceCents !== null && { priceCentsBefore: listing.price_cents }),
      ...(force && priceCents !== null && { force }),
      ...(corrects !== undefined && { corrects }),
    };
    steps.adoptCommand(commandId, kind, now(), authority);
    const about = { accountId, localId, targetId: listingId, params, now: now() };
    const reason = corrects === undefined ? null : WAITS_FOR_EARLIER;
    const hop = steps.insert({ id: commandId, commandId, ordinal: 0, kind, reason, ...about });
    if (corrects === undefined) giveListingAction(context, hop);
    takeBackForPerson(database, authority, commandId, members, now());
    return hop;
  });
}

/** Asked when an edit is admitted, and again just before it goes out. */
export function validateEdit(context: CsfloatContext, edit: Edit): ContractRow {
  const { ledger, now } = context;
  const { accountId, listingId, priceCents, force, corrects } = edit;
  const listing = activeListing(context, edit, FRESH_MS);
  if (!listing || !connectedNow(context, accountId)) {
    throw new Error('Refresh this active fixed-price CSFloat listing first');
  }
  // What nobody wants is taken off also while the stall leaves it out.
  if (!ledger.inStall(accountId, listingId) && (priceCents !== null || corrects === undefined)) {
    throw new Error('Listing is no longer in the authenticated own book');
  }
  if (priceCents === null) return listing;
  requireListingPrice(priceCents);
  const refusal = priceChangeIntervalRefusal({
    venue: 'csfloat',
    lastChangedAt: ledger.lastPriceChangeAt(accountId, listingId),
    currentCents: listing.price_cents,
    requestedCents: priceCents,
    now: now(),
    forced: force,
    inPlace: true,
  });
  if (refusal === null) return listing;
  // Whoever mistyped the last price must not wait while it sells.
  const wayOut = `Delist it if it must not sell at ${writtenDollars(listing.price_cents)}`;
  throw new Error(priceCents > listing.price_cents ? `${refusal}. ${wayOut}` : refusal);
}

/** What must be read again before `validateEdit` can pass. */
export function staleOfEdit(context: CsfloatContext, edit: Edit): SurfaceRef[] {
  const { database, ledger } = context;
  const { accountId, listingId } = edit;
  const stall = accountRef('csfloat-stall');
  // A listing that is not ours must not come on file by being asked about.
  if (!ledger.contract(accountId, listingId)) return [stall];
  const isShown = ledger.inStall(accountId, listingId);
  if (activeListing(context, edit, evidenceMaxAgeMs)) return isShown ? [] : [stall];
  // One read of the stall tells all its listings anew. Only what it does not tell is asked for alone.
  const lately = later(context.now(), -evidenceMaxAgeMs);
  const latest = latestOfRef(database, accountId, stall);
  const isStallTold = latest !== undefined && latest.started_at >= lately;
  if (isShown) return [isStallTold ? listingRef(listingId) : stall];
  return [listingRef(listingId), stall];
}

/** Whether a read has failed that would tell. A listing that has left the stall needs none of its own. */
export function isEditUnread(context: CsfloatContext, edit: Edit): boolean {
  const { accountId, listingId } = edit;
  const isShown = context.ledger.inStall(accountId, listingId);
  return staleOfEdit(context, edit)
    .filter(({ surface }) => isShown || surface === 'csfloat-stall')
    .map((ref) => latestOfRef(context.database, accountId, ref))
    .some((read) => !isCurrent(context, read, evidenceMaxAgeMs));
}

function activeListing(context: CsfloatContext, { accountId, listingId }: Edit, maxAgeMs: number) {
  const listing = context.ledger.contract(accountId, listingId);
  if (listing?.type !== 'buy_now' || listing.state !== 'listed') return undefined;
  const read = context.database.observation(accountId, listing.observation_id);
  return isCurrent(context, read, maxAgeMs) ? listing : undefined;
}
