import type { ItemRow } from '#engine/db/holdings/items.ts';
import { FRESH_MS, isFreshWithin } from '#engine/db/reads/age.ts';
import { communityRef, mainInventoryRef } from '#engine/db/reads/surfaces.ts';
import { type TransferAsset, TransferBatches } from '#engine/db/trades/transfer-batches.ts';
import { evidenceGrade } from '#engine/db/work/evidence.ts';
import { misplaced } from '#engine/db/work/place-for.ts';
import { mainInventoryCapacity as transferRoom } from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { TransferBlock, TransferPlan } from '#shared/answers/transfers.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import { assetRestrictions, itemRestriction } from './restrictions.ts';

const transferAssetsPerSource = 200;
const transferSourceLimit = 31;
export const transferMemberLimit = transferAssetsPerSource * transferSourceLimit;

/** Steam allows some more. The rest is left to the trader and to deliveries. */
const MOST_LIVE_OFFERS = 20;
const MOST_LIVE_OFFERS_TO_ONE = 4;

const OUT_OF_REACH =
  'Item lies in a storage unit, out of reach while the desk cannot enter CS2; try again after that';

export interface TransferMember {
  accountId: string;
  localId: string;
  quantity?: number;
}

export interface TransferGroup {
  accountId: string;
  assets: TransferAsset[];
}

const DAY_S = 86_400;

const unitsOf = (assets: readonly TransferAsset[]) =>
  assets.reduce((sum, { quantity }) => sum + quantity, 0);
const retrievalsOf = (assets: readonly TransferAsset[]) =>
  assets.filter(({ pendingRetrieval }) => pendingRetrieval).length;

/** Steam holds a trade for whoever of the two has not had a phone authenticator for long enough. */
function heldBecause(senderSeconds: number, destinationSeconds: number): string | null {
  const days = Math.ceil(Math.max(senderSeconds, destinationSeconds) / DAY_S);
  if (days === 0) return null;
  const whose =
    senderSeconds > 0 && destinationSeconds > 0
      ? 'both accounts have'
      : `the ${senderSeconds > 0 ? 'sender' : 'destination'} has`;
  return `Trade hold: ${days} ${days === 1 ? 'day' : 'days'}, as ${whose} not used the phone authenticator for long enough`;
}

/** Says whether and how a selection can go to another own account. It changes nothing. */
export class TransferPlanner {
  private readonly batches: TransferBatches;

  constructor(private readonly context: EngineContext) {
    this.batches = new TransferBatches(context.database);
  }

  /** With the id of an admitted transfer, what that transfer holds does not stand in its own way. */
  plan(
    destinationAccountId: string,
    members: readonly TransferMember[],
    commandId = '',
  ): TransferPlan<TransferGroup> {
    const blocked: TransferBlock[] = [];
    const block = (accountId: string, memberId: string, reason: string | null | false) => {
      if (reason) blocked.push({ accountId, memberId, reason });
    };
    const blockAll = (memberId: string, reason: string | false) =>
      block(destinationAccountId, memberId, reason);

    const isOwned = this.context.database.account(destinationAccountId) !== undefined;
    blockAll('destination', !isOwned && 'Choose an owned destination account');
    const isSelection = members.length > 0 && members.length <= transferMemberLimit;
    blockAll('selection', !isSelection && 'Select items to transfer');
    const { held, leftOut } = this.sorted(members);
    const groups = this.groupsOf(destinationAccountId, held, commandId, block);
    const [gone] = leftOut;
    blockAll('selection', held.length === 0 && gone !== undefined && gone.reason);
    blockAll('selection', groups.length > transferSourceLimit && 'Too many source accounts');
    for (const group of groups) {
      const problems = this.sourceProblems(group, destinationAccountId, commandId);
      for (const [what, reason] of Object.entries(problems)) block(group.accountId, what, reason);
    }

    const assets = groups.flatMap((group) => group.assets);
    const quantity = unitsOf(assets);
    const taken =
      this.takenPlaces(destinationAccountId) -
      this.ownShare(commandId, destinationAccountId, groups);
    blockAll(
      'capacity',
      !this.knowsInventory(destinationAccountId) &&
        'Refresh the destination inventory to check available room',
    );
    blockAll(
      'capacity',
      taken + quantity > transferRoom && 'Destination inventory does not have enough room',
    );
    blockAll(
      'link',
      !this.batches.link(destinationAccountId) &&
        'Steam has not told the trade link of the destination yet; check again in a moment',
    );
    const retrievals = retrievalsOf(assets);
    return { destinationAccountId, groups, blocked, leftOut, quantity, retrievals };
  }

  /** The hold between two accounts, while it was read lately enough to send by. */
  freshHold(accountId: string, destinationAccountId: string) {
    const { database, now } = this.context;
    const hold = this.batches.hold(accountId, destinationAccountId);
    const read = database.observation(accountId, hold?.observation_id);
    return read && isFreshWithin(read, now(), FRESH_MS) ? hold : undefined;
  }

  /** One that is gone does not keep the others back. */
  private sorted(members: readonly TransferMember[]) {
    const held: TransferMember[] = [];
    const leftOut: TransferBlock[] = [];
    for (const member of members) {
      const { accountId, localId } = member;
      const item = this.context.database.itemByLocalId(accountId, localId);
      if (item?.location !== 'MISSING') held.push(member);
      else leftOut.push({ accountId, memberId: localId, reason: misplaced(item) });
    }
    return { held, leftOut };
  }

  private groupsOf(
    destinationAccountId: string,
    members: readonly TransferMember[],
    commandId: string,
    block: (accountId: string, memberId: string, reason: string | null) => void,
  ): TransferGroup[] {
    const { database, now } = this.context;
    const named = new Set(members.map(({ accountId }) => accountId));
    const sources = new Map(
      database
        .listAccounts()
        .filter(({ id }) => named.has(id) && id !== destinationAccountId)
        .map(({ id }) => [id, assetRestrictions(this.context, id, commandId)]),
    );
    const accepted = new Map<string, Map<string, TransferAsset>>();

    const take = ({ accountId, localId, quantity = 1 }: TransferMember): string | null => {
      const assetRestriction = sources.get(accountId);
      if (!assetRestriction) return 'Source must be a different owned account';
      if (quantity !== 1) return 'Invalid transfer quantity';
      const item = database.itemByLocalId(accountId, localId);
      if (!item) return 'Item is no longer owned';
      const restriction = itemRestriction(item, now());
      if (restriction !== null) return restriction;
      if (item.asset_id === null) return 'Item has no current inventory asset';
      const asset = assetOf(item, item.asset_id);
      // One that was admitted before waits for the game by itself.
      if (
        asset.pendingRetrieval &&
        commandId === '' &&
        this.context.ports.gc.isOutOfReach(accountId)
      ) {
        return OUT_OF_REACH;
      }
      const assets = accepted.get(accountId) ?? new Map<string, TransferAsset>();
      const refusal =
        assetRestriction(item, asset) ??
        (assets.has(asset.assetId) ? 'Item selected more than once' : null);
      if (refusal === null) accepted.set(accountId, assets.set(asset.assetId, asset));
      return refusal;
    };

    for (const member of members) block(member.accountId, member.localId, take(member));
    return [...accepted].map(([accountId, assets]) => ({
      accountId,
      assets: [...assets.values()],
    }));
  }

  private sourceProblems(
    { accountId, assets }: TransferGroup,
    destinationAccountId: string,
    commandId: string,
  ): Record<string, string | null | false> {
    const retrievals = retrievalsOf(assets);
    return {
      selection:
        assets.length > transferAssetsPerSource &&
        `Select at most ${transferAssetsPerSource} assets per source account`,
      inventory: !this.knowsInventory(accountId) && 'Refresh the source inventory before sending',
      offers:
        !this.batches.fresh(accountId, 'steam-trade-offers', this.context.now()) &&
        'Refresh source trade offers before sending',
      hold: this.holdReason(accountId, destinationAccountId),
      budget: this.budgetReason(accountId, destinationAccountId, commandId),
      room:
        retrievals > 0 &&
        this.takenPlaces(accountId) + retrievals > transferRoom &&
        'Source inventory has no room to retrieve into',
    };
  }

  private holdReason(accountId: string, destinationAccountId: string): string | null {
    const hold = this.freshHold(accountId, destinationAccountId);
    if (!hold) return 'Check trade hold durations before sending';
    return heldBecause(hold.my_seconds, hold.their_seconds);
  }

  private budgetReason(
    accountId: string,
    destinationAccountId: string,
    commandId: string,
  ): string | null {
    const steamId64 = this.context.database.account(destinationAccountId)?.steam_id64 ?? '';
    if (!/^\d{17}$/.test(steamId64)) return 'Invalid destination identity';
    const live = this.batches.liveSentOffers(accountId);
    const unseen = this.batches
      .open()
      .filter((batch) => batch.account_id === accountId && batch.command_id !== commandId)
      .filter((batch) => !live.some(({ offer_id }) => offer_id === batch.offer_id));
    const toDestination =
      live.filter((offer) => offer.counterparty_steam_id64 === steamId64).length +
      unseen.filter((batch) => batch.destination_account_id === destinationAccountId).length;
    if (toDestination >= MOST_LIVE_OFFERS_TO_ONE) {
      return `${toDestination} offers to this account are open, and the desk sends no more at once; end one of them first`;
    }
    return live.length + unseen.length >= MOST_LIVE_OFFERS
      ? `${live.length + unseen.length} trade offers are open, and the desk sends no more at once; end one of them first`
      : null;
  }

  private knowsInventory(accountId: string): boolean {
    const { database, ports, now } = this.context;
    const looks = ports.gc.isOutOfReach(accountId)
      ? [mainInventoryRef, communityRef]
      : [mainInventoryRef];
    return looks.some(
      (look) => evidenceGrade(database, accountId, look, now()).grade === 'SATISFIED',
    );
  }

  private takenPlaces(accountId: string): number {
    const { database } = this.context;
    return database.countMainItems(accountId) + database.reservedMainSlots(accountId);
  }

  /** The places of the destination that are already kept for these very sources of the command. */
  private ownShare(
    commandId: string,
    destinationAccountId: string,
    groups: readonly TransferGroup[],
  ): number {
    const own = this.batches
      .open()
      .filter((batch) => batch.command_id === commandId)
      .filter((batch) => batch.destination_account_id === destinationAccountId)
      .filter((batch) => groups.some(({ accountId }) => accountId === batch.account_id));
    return unitsOf(own.flatMap((batch) => this.batches.assets(commandId, batch.account_id)));
  }
}

export function assetOf(item: ItemRow, assetId: string): TransferAsset {
  return {
    appId: CS2,
    contextId: '2',
    assetId,
    quantity: 1,
    localId: item.local_id,
    stableKey: item.stable_key,
    unitKind: item.unit_kind,
    defIndex: item.def_index,
    quality: item.quality,
    sourceQuantity: item.quantity,
    ...(item.location === 'CASKET' &&
      item.casket_id !== null && { pendingRetrieval: true, casketId: item.casket_id }),
  };
}
