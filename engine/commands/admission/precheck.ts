import { connection } from '#engine/db/csfloat/connections.ts';
import { type ItemRow, isTradeProtected } from '#engine/db/holdings/items.ts';
import { isCannotTradeRow, STORAGE_UNIT_DEF } from '#engine/db/holdings/keys.ts';
import { type Obstacle, obstaclesTo } from '#engine/db/holdings/use-guards.ts';
import type { StoreClaim, StorePrecheck } from '#shared/answers/commands.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { type CommandContext, takesMoves } from '../context.ts';
import { roomIn } from './room.ts';

export type PrecheckRequest = Omit<CommandOf<'store.precheck'>, 'type'>;

type Verdict =
  | { kind: 'leave-out'; reason: string }
  | { kind: 'storable'; claims: { reason: string; claim: StoreClaim }[] };

const OUT_OF_GAME: Verdict = {
  kind: 'leave-out',
  reason: 'on an account not connected to CS2',
};

/** What a person should know before these items are stored. Changes nothing. */
export function storePrecheck(context: CommandContext, request: PrecheckRequest): StorePrecheck {
  const { database } = context;
  const members = askedMembers(context, request);
  const accounts = [...new Set(members.map(({ accountId }) => accountId))].sort();
  const leaveOut: StorePrecheck['leaveOut'] = [];
  const decide: StorePrecheck['decide'] = [];
  const gcDown = accounts.filter((accountId) => !takesMoves(context, accountId));
  for (const { accountId, localId } of members) {
    // It keeps nothing of the other accounts from being stored.
    const verdict = gcDown.includes(accountId)
      ? OUT_OF_GAME
      : verdictOn(context, database.itemByLocalId(accountId, localId));
    if (verdict.kind === 'leave-out') leaveOut.push({ accountId, localId, reason: verdict.reason });
    else decide.push(...verdict.claims.map((claim) => ({ accountId, localId, ...claim })));
  }
  return {
    asked: members.length,
    leaveOut,
    decide,
    asOf: accounts.flatMap((accountId) => readsBehind(context, accountId)),
    room: accounts.flatMap((accountId) => {
      const unit = database.storageUnit(accountId, request.destinations[accountId] ?? '');
      if (unit === undefined) return [];
      return {
        accountId,
        casketId: unit.casket_id,
        label: unit.label,
        room: roomIn(context, unit),
      };
    }),
    gcDown,
  };
}

function askedMembers({ database }: CommandContext, { members, manifestToken }: PrecheckRequest) {
  if (manifestToken === undefined) return members ?? [];
  return database
    .draftMembers(manifestToken)
    .map(({ accountId, memberId, localId = memberId }) => ({ accountId, localId }));
}

function verdictOn(context: CommandContext, item: ItemRow | undefined): Verdict {
  if (item === undefined) return { kind: 'leave-out', reason: "not in this account's record" };
  const reason = itemObstacle(context, item);
  if (reason !== null) return { kind: 'leave-out', reason };

  const claims = new Map<StoreClaim, string>();
  for (const obstacle of obstaclesTo(context.database, item.account_id, item.local_id, 'storage')) {
    const { consent: claim } = obstacle;
    if (claim === undefined) return { kind: 'leave-out', reason: shortly(obstacle) };
    if (!claims.has(claim)) claims.set(claim, shortly(obstacle));
  }
  return {
    kind: 'storable',
    claims: [...claims].map(([claim, reason]) => ({ claim, reason })),
  };
}

/** The words that stand in a list, under a heading that says what is to be decided. */
function shortly({ holder, refusal, consent }: Obstacle): string {
  if (holder.kind === 'steam-listing') return 'listed on the Steam market';
  if (holder.kind === 'trade-offer') return `in trade offer ${holder.offerId}`;
  if (holder.kind === 'transfer') return `being transferred to ${holder.destination}`;
  if (consent === 'csfloat-listed') return 'listed on CSFloat';
  if (consent === 'csfloat-owed') return 'sold on CSFloat and owed to the buyer';
  return refusal;
}

/** What the item itself is the reason for. */
function itemObstacle({ now }: CommandContext, item: ItemRow): string | null {
  if (item.def_index === STORAGE_UNIT_DEF) return 'a storage unit';
  if (item.location === 'CASKET') return 'already in storage';
  if (item.location !== 'MAIN' || item.asset_id === null) return 'not in inventory';
  if (isTradeProtected(item, now())) return 'trade-protected';
  return isCannotTradeRow(item) ? 'marked untradable by Steam' : null;
}

function readsBehind({ database }: CommandContext, accountId: string): StorePrecheck['asOf'] {
  const surfaces = ['steam-market', 'steam-trade-offers'];
  if (connection(database, accountId)) surfaces.push('csfloat-stall', 'csfloat-trades');
  return surfaces.map((surface) => ({
    accountId,
    surface,
    finishedAt: database.latestCompleteObservation(accountId, surface)?.finished_at ?? null,
  }));
}
