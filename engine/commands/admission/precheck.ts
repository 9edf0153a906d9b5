import { connection } from '#engine/db/csfloat/connections.ts';
import { type ItemRow, isTradeProtected } from '#engine/db/holdings/items.ts';
import { isCannotTradeRow, STORAGE_UNIT_DEF } from '#engine/db/holdings/keys.ts';
import { csfloatCommitmentRefusal } from '#engine/db/holdings/use-guards.ts';
import type { StoreClaim, StorePrecheck } from '#shared/answers/commands.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { type CommandContext, isGcConnected } from '../context.ts';
import { type PledgeOf, pledgesNow } from './pledges.ts';
import { roomIn } from './room.ts';

export type PrecheckRequest = Omit<CommandOf<'store.precheck'>, 'type'>;

type Verdict =
  | { kind: 'leave-out'; reason: string }
  | { kind: 'storable'; claims: { reason: string; claim: StoreClaim }[] };

const LISTED = { reason: 'listed on CSFloat', claim: 'csfloat-listed' } as const;
const OWED = { reason: 'sold on CSFloat and owed to the buyer', claim: 'csfloat-owed' } as const;

/** What a person should know before these items are stored. Changes nothing. */
export function storePrecheck(context: CommandContext, request: PrecheckRequest): StorePrecheck {
  const { database } = context;
  const members = askedMembers(context, request);
  const accounts = [...new Set(members.map(({ accountId }) => accountId))].sort();
  const pledgeOf = pledgesNow(context);
  const leaveOut: StorePrecheck['leaveOut'] = [];
  const decide: StorePrecheck['decide'] = [];
  for (const { accountId, localId } of members) {
    const verdict = verdictOn(context, database.itemByLocalId(accountId, localId), pledgeOf);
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
    gcDown: accounts.filter((accountId) => !isGcConnected(context, accountId)),
  };
}

function askedMembers({ database }: CommandContext, { members, manifestToken }: PrecheckRequest) {
  if (manifestToken === undefined) return members ?? [];
  return database
    .draftMembers(manifestToken)
    .map(({ accountId, memberId, localId = memberId }) => ({ accountId, localId }));
}

function verdictOn(
  context: CommandContext,
  item: ItemRow | undefined,
  pledgeOf: PledgeOf,
): Verdict {
  if (item === undefined) return { kind: 'leave-out', reason: "not in this account's record" };
  const reason = obstacle(context, item);
  if (reason !== null) return { kind: 'leave-out', reason };

  const pledge = pledgeOf(item);
  const pledged = pledge
    ? [{ reason: `in trade offer ${pledge.offerId}`, claim: 'trade-pledged' as const }]
    : [];
  const refusalDespite = (consent: StoreClaim[]) =>
    csfloatCommitmentRefusal(
      context.database,
      item.account_id,
      item.local_id,
      'storage',
      '',
      consent,
    );
  const refusal = refusalDespite([]);
  if (refusal === null) return { kind: 'storable', claims: pledged };
  const least = [[LISTED], [OWED], [LISTED, OWED]].find(
    (claims) => refusalDespite(claims.map(({ claim }) => claim)) === null,
  );
  return least
    ? { kind: 'storable', claims: [...pledged, ...least] }
    : { kind: 'leave-out', reason: refusal };
}

/** What no consent can overcome. */
function obstacle({ orders, now }: CommandContext, item: ItemRow): string | null {
  if (item.def_index === STORAGE_UNIT_DEF) return 'a storage unit';
  if (item.location === 'CASKET') return 'already in storage';
  if (item.location !== 'MAIN' || item.asset_id === null) return 'not in inventory';
  if (isTradeProtected(item, now())) return 'trade-protected';
  if (isCannotTradeRow(item)) return 'marked untradable by Steam';
  const listing = orders.commitment(item.account_id, item.local_id, item.asset_id, 'steam');
  return listing ? 'listed on the Steam market' : null;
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
