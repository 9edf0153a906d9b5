import { strategyAuthorityProblem } from '#engine/db/holdings/authority.ts';
import { type ItemRow, isTradeProtected } from '#engine/db/holdings/items.ts';
import { isCannotTradeRow } from '#engine/db/holdings/keys.ts';
import { casketQuantity } from '#engine/db/holdings/stacks.ts';
import { type ItemUse, itemUseRefusal, namingItem } from '#engine/db/holdings/use-guards.ts';
import { AssetEvidenceStore } from '#engine/db/trades/evidence.ts';
import { storageUnitCapacity } from '#engine/db/work/preconditions.ts';
import type { SteamCommandKind } from '#engine/db/work/stages.ts';
import { type CommandContext, isGcConnected } from '../context.ts';
import { hopsFor, isMoveHop } from './hops.ts';
import {
  delistChainProblem,
  newListingProblem,
  priceEditProblem,
  waitingPriceEditProblem,
} from './listing-problems.ts';
import type { CommandInput, MemberInput } from './members.ts';
import { overfilledAccount } from './room.ts';

type Terms = Pick<CommandInput, 'kind' | 'authority' | 'force'>;

/** At dispatch the authority has been settled, and the dispatch connects the game itself. */
type Mode = 'submit' | 'dispatch';

const USES: Readonly<Record<SteamCommandKind, ItemUse>> = {
  LIST: 'steam-list',
  RELIST: 'steam-relist',
  REPRICE: 'steam-reprice',
  DELIST_TO_STORE: 'delist-to-store',
  STORE: 'storage',
  TRANSFER: 'storage',
  RETRIEVE: 'retrieval',
};

/** The first reason why these members cannot be admitted, in a sentence; null when there is none. */
export function preflight(
  context: CommandContext,
  terms: Terms,
  members: readonly MemberInput[],
  mode: Mode,
): string | null {
  const { database } = context;
  const { kind } = terms;
  const refused = mode === 'submit' && strategyAuthorityProblem(database, { ...terms, members });
  if (refused) return refused;
  const retrieved: MemberInput[] = [];
  for (const member of members) {
    const item = database.itemByLocalId(member.accountId, member.localId);
    if (item === undefined) return `Unknown item ${member.localId}`;
    const problem =
      itemProblem(context, kind, member, item) ??
      holderProblem(context, kind, member) ??
      (mode === 'submit' ? connectionProblem(context, kind, item) : null) ??
      termsProblem(context, kind, member, item);
    if (problem !== null) return problem;
    // Stored items that are to be listed are taken out as far as there is room, one by one.
    const isCounted = kind !== 'LIST' || mode === 'dispatch';
    if (isCounted && hopsFor(kind, item)[0] === 'RETRIEVE') retrieved.push(member);
  }
  const full = overfilledAccount(context, retrieved);
  return full === undefined ? null : `Retrieve would exceed main inventory capacity on ${full}`;
}

export function fillsMainInventory(kind: SteamCommandKind): boolean {
  return kind === 'RETRIEVE' || kind === 'TRANSFER';
}

function itemProblem(
  context: CommandContext,
  kind: SteamCommandKind,
  member: MemberInput,
  item: ItemRow,
): string | null {
  const { account_id: accountId, local_id: localId, asset_id: assetId, location } = item;
  if ((kind === 'LIST' || kind === 'STORE') && isCannotTradeRow(item)) {
    return `Item ${localId} is marked untradable by Steam`;
  }
  const { sourceCasketId = item.casket_id } = member;
  const notInSource =
    location !== 'CASKET' || assetId === null || item.casket_id !== sourceCasketId
      ? `Item ${localId} is not in the casket`
      : null;
  switch (kind) {
    case 'STORE':
      if (location !== 'MAIN' || assetId === null)
        return `Item ${localId} is not in main inventory`;
      if (isTradeProtected(item, context.now())) return 'Trade-protected items cannot be stored';
      return member.destinationCasketId ? null : 'STORE requires destinationCasketId';
    case 'RETRIEVE':
    case 'TRANSFER':
      return notInSource;
    case 'LIST': {
      if (location === 'MISSING') return `Item ${localId} is missing`;
      const told = new AssetEvidenceStore(context.database).community(accountId, assetId ?? '');
      if (told?.marketable === 0) return `Item ${localId} is not marketable on Steam`;
      return location === 'CASKET' ? notInSource : null;
    }
    case 'REPRICE':
      return waitingPriceEditProblem(context, item);
    case 'RELIST':
    case 'DELIST_TO_STORE':
      return null;
  }
}

/** The item is promised to somebody, or other work has it. */
function holderProblem(
  { database, now }: CommandContext,
  kind: SteamCommandKind,
  { accountId, localId, consent }: MemberInput,
): string | null {
  const refusal = itemUseRefusal(database, accountId, localId, USES[kind], now(), { consent });
  return refusal && namingItem(localId, refusal);
}

function connectionProblem(
  context: CommandContext,
  kind: SteamCommandKind,
  item: ItemRow,
): string | null {
  const { account_id: accountId } = item;
  if (hopsFor(kind, item).some(isMoveHop) && !isGcConnected(context, accountId)) {
    return `CS2 is not connected for ${accountId}; connect it and press again`;
  }
  return context.sessions.isSignedOut(accountId)
    ? `${accountId} is signed out; connect it and press again`
    : null;
}

/** What is asked for is incomplete, or cannot be had. */
function termsProblem(
  context: CommandContext,
  kind: SteamCommandKind,
  member: MemberInput,
  item: ItemRow,
): string | null {
  switch (kind) {
    case 'RETRIEVE':
      return null;
    case 'STORE':
      return destinationProblem(context, kind, member);
    case 'TRANSFER':
      return transferProblem(context, member, item);
    case 'LIST':
      return newListingProblem(context, member, item);
    case 'RELIST':
      return delistChainProblem(context, kind, member);
    case 'DELIST_TO_STORE':
      return delistChainProblem(context, kind, member) ?? destinationProblem(context, kind, member);
    case 'REPRICE':
      return priceEditProblem(context, member);
  }
}

/** A storage unit that is not there can never be looked into, so a move would wait for good. */
function destinationProblem(
  { database }: CommandContext,
  kind: SteamCommandKind,
  { accountId, destinationCasketId: destination }: MemberInput,
): string | null {
  if (!destination) return `${kind} requires destinationCasketId`;
  const unit = database.storageUnit(accountId, destination);
  return unit === undefined ? `Unknown destination unit ${destination}` : null;
}

function transferProblem(context: CommandContext, member: MemberInput, item: ItemRow) {
  const { database } = context;
  const { accountId, destinationCasketId: destination = '', quantity = 1 } = member;
  if (destination === item.casket_id) return 'TRANSFER destination must differ from source';
  const unit = database.storageUnit(accountId, destination);
  if (unit === undefined) return destinationProblem(context, 'TRANSFER', member);
  if (database.observation(accountId, unit.contents_obs)?.complete !== 1) {
    return `Destination ${destination} contents are not a complete observation`;
  }
  return casketQuantity(database, accountId, destination) + quantity > storageUnitCapacity
    ? `Destination ${destination} cannot hold the requested quantity`
    : null;
}
