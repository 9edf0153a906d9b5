import type { ItemRow } from '#engine/db/holdings/items.ts';
import type { Consent } from '#engine/db/holdings/use-guards.ts';
import { mayComeBack } from '#engine/db/holdings/with-market.ts';
import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import type { PriceChangeParams } from '#engine/db/orders/price-changes.ts';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { awaitsPriceRequest } from '#engine/db/work/open-requests.ts';
import { type ItemMove, placeFor } from '#engine/db/work/place-for.ts';
import type { SteamCommandKind } from '#engine/db/work/stages.ts';
import { type StepRow, stepParams } from '#engine/db/work/steps.ts';
import type { CommandContext } from '../context.ts';
import { NO_PRICE } from './listing-problems.ts';
import type { MemberInput } from './members.ts';

type HopKind = 'STORE' | 'RETRIEVE' | 'LIST' | 'DELIST' | 'EDIT_PRICE';

/** The terms of a hop, as they were when its member was admitted. Each kind has some of them. */
export interface HopParams extends Partial<PriceChangeParams> {
  casketId?: string;
  consent?: Consent[];
  forListing?: true;
}

export function isMoveHop(kind: StepKind): boolean {
  return kind === 'STORE' || kind === 'RETRIEVE';
}

/** What a hop is to move, as its member was admitted; nothing for a hop that is no move. */
export function moveOf(hop: StepRow): ItemMove | undefined {
  if (!isMoveHop(hop.kind)) return undefined;
  const kind = hop.kind === 'STORE' ? 'STORE_IN_CASKET' : 'RETRIEVE_FROM_CASKET';
  return { kind, casketId: stepParams<HopParams>(hop)?.casketId ?? '' };
}

/** What is done to an item, in order. */
export function hopsFor(
  kind: SteamCommandKind,
  item: ItemRow | undefined,
  destination: string | undefined,
): HopKind[] {
  switch (kind) {
    case 'RETRIEVE':
      return [kind];
    case 'STORE':
    case 'TRANSFER':
      // Its owner may have moved it himself since he asked for this.
      return item?.location === 'CASKET' && item.casket_id !== destination
        ? ['RETRIEVE', 'STORE']
        : ['STORE'];
    case 'LIST':
      return item?.location === 'CASKET' ? ['RETRIEVE', 'LIST'] : ['LIST'];
    case 'RELIST':
      return ['DELIST', 'LIST'];
    case 'DELIST_TO_STORE':
      return ['DELIST', 'STORE'];
    case 'REPRICE':
      return ['EDIT_PRICE'];
  }
}

/**
 * Gives a member its hops, and the first of them its action: all of it, or nothing. A move that has
 * been made already needs none, nor does a price that stands.
 */
export function admitMember(
  context: CommandContext,
  commandId: string,
  kind: SteamCommandKind,
  member: MemberInput,
): void {
  const { database, steps, now } = context;
  const { accountId, localId } = member;
  database.transaction(() => {
    const item = database.itemByLocalId(accountId, localId);
    database.setCommandMember(commandId, accountId, localId, { state: 'QUEUED' });
    for (const [ordinal, hopKind] of hopsFor(kind, item, member.destinationCasketId).entries()) {
      const params = hopParams(context, kind, hopKind, member, item);
      const hop = steps.insert({
        id: `${commandId}:${localId}:${ordinal}`,
        commandId,
        accountId,
        localId,
        ordinal,
        kind: hopKind,
        targetId: hopKind === 'EDIT_PRICE' ? params.listingId : null,
        params,
        now: now(),
      });
      const move = moveOf(hop);
      const isThere =
        hopKind === 'EDIT_PRICE'
          ? params.fromPriceCents === params.priceReceiveCents
          : move !== undefined && placeFor(move, item) === 'done';
      const waits =
        awaitsPriceRequest(database, kind, member) || mayComeBack(database, accountId, localId);
      if (ordinal === 0 && !isThere && !waits) admitHop(context, hop, localId);
    }
  });
}

function hopParams(
  { database, orders }: CommandContext,
  commandKind: SteamCommandKind,
  kind: HopKind,
  member: MemberInput,
  item: ItemRow | undefined,
): HopParams {
  const { accountId, localId, priceReceiveCents } = member;
  const listingNow = () => orders.openSteamListingFor(accountId, localId);
  switch (kind) {
    case 'STORE':
      return { casketId: member.destinationCasketId, consent: member.consent };
    case 'RETRIEVE':
      return {
        casketId: item?.casket_id ?? member.sourceCasketId,
        ...(commandKind === 'LIST' && { forListing: true }),
      };
    case 'LIST':
      return { priceReceiveCents };
    case 'DELIST':
      return { listingId: listingNow()?.venue_order_id ?? undefined };
    case 'EDIT_PRICE': {
      const listing = listingNow();
      return {
        listingId: listing?.venue_order_id ?? undefined,
        priceReceiveCents,
        fromPriceCents: listing?.price_cents ?? undefined,
        currency: latestWalletTerms(database, accountId)?.currency,
      };
    }
  }
}

export const NO_DESTINATION = 'Choose a storage unit for it first';

/** Queues the action of a hop whose turn has come. */
export function admitHop(context: CommandContext, hop: StepRow, localId: string): void {
  const { database, steps, now } = context;
  database.transaction(() => steps.attachAction(hop.id, queue(context, hop, localId).id, now()));
}

function queue(context: CommandContext, hop: StepRow, localId: string): ActionRow {
  const { database, market, orders, steps, storage } = context;
  const { account_id: accountId, id } = hop;
  const params = steps.params<HopParams>(hop) ?? {};
  const { casketId, listingId, priceReceiveCents, fromPriceCents, currency } = params;
  switch (hop.kind) {
    case 'STORE':
      if (!casketId) throw new Error(NO_DESTINATION);
      return storage.queueStoreStep(accountId, localId, casketId, id, params.consent);
    case 'RETRIEVE': {
      const source = casketId ?? database.itemByLocalId(accountId, localId)?.casket_id;
      if (!source) throw new Error('Item lies in no storage unit');
      const action = storage.queueRetrieveStep(accountId, localId, source, id, params.forListing);
      database.reserveMainSlot(accountId, action.id);
      return action;
    }
    case 'LIST':
      if (!priceReceiveCents) throw new Error(NO_PRICE);
      return market.sells.queue(accountId, localId, priceReceiveCents, id);
    case 'DELIST': {
      const open = orders.openSteamListingFor(accountId, localId)?.venue_order_id ?? listingId;
      if (!open) throw new Error(`Item ${localId} has no open listing`);
      return market.delists.queue(accountId, open, id);
    }
    case 'EDIT_PRICE': {
      if (!listingId || !priceReceiveCents || fromPriceCents === undefined || !currency) {
        throw new Error(`Item ${localId} has no open listing to change the price of`);
      }
      const change = { listingId, priceReceiveCents, fromPriceCents, currency };
      return market.prices.queue(accountId, localId, change, id);
    }
    default:
      throw new Error(`Not a hop of a Steam command: ${hop.kind}`);
  }
}
