import { type Obstacle, obstaclesTo } from '#engine/db/holdings/use-guards.ts';
import { mayComeBack } from '#engine/db/holdings/with-market.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
import { openPriceRequest } from '#engine/db/work/open-requests.ts';
import { placeFor } from '#engine/db/work/place-for.ts';
import { type StepRow, stepParams } from '#engine/db/work/steps.ts';
import { isTimeYet } from '#shared/instants.ts';
import { type HopParams, moveOf } from '../admission/hops.ts';
import type { CommandContext } from '../context.ts';

const ITEM_IS_FREE_WITHIN_MS = 15 * 60_000;

type Gate =
  | { kind: 'ready' }
  /** Perhaps for an earlier request, which this one corrects. */
  | { kind: 'wait'; for?: ActionRow }
  | { kind: 'sold' }
  /** The item lies where the hop was to put it, or has the price that it was to get. */
  | { kind: 'done'; observationId: number | null };

/** Whether a hop may begin, given the one before it. */
export function hopGate(
  context: CommandContext,
  member: CommandMemberRow,
  hop: StepRow,
  previous: StepRow | undefined,
): Gate {
  const { database, orders, work, now } = context;
  const { account_id: accountId, local_id: localId } = member;
  const item = database.itemByLocalId(accountId, localId);
  const move = moveOf(hop);
  const isThere = move !== undefined && placeFor(move, item) === 'done';
  const reached: Gate = { kind: 'done', observationId: item?.location_obs ?? null };
  if (previous === undefined) {
    if (isThere) return reached;
    // Steam is never asked for two prices at once. However old, a correction takes the wrong price off.
    const open = openPriceRequest(database, accountId, localId);
    if (open) return { kind: 'wait', for: open };
    if (move === undefined && work.soldUnder(hop)) return { kind: 'sold' };
    if (hop.kind === 'LIST' && isLeavingMarket(context, hop)) return { kind: 'wait' };
    const listing = hop.kind === 'EDIT_PRICE' && orders.openSteamListingFor(accountId, localId);
    const isPriced =
      listing && listing.price_cents === stepParams<HopParams>(hop)?.priceReceiveCents;
    return isPriced ? { kind: 'done', observationId: listing.last_seen_obs } : { kind: 'ready' };
  }
  if (previous.state !== 'DONE') return { kind: 'wait' };
  // An item that somebody listed, sold or put away between two hops is theirs. Its hop begins and is
  // refused: left waiting, it would act on its old terms whenever the item came free.
  const isOverdue = isTimeYet(previous.updated_at, ITEM_IS_FREE_WITHIN_MS, now());
  const taken: Gate = { kind: isOverdue ? 'ready' : 'wait' };

  // A listing that is gone may have been sold, so the item must be proven to have come back.
  if (previous.kind === 'DELIST') {
    if (orders.openSteamListingFor(accountId, localId)) return taken;
    if (work.soldUnder(previous)) return { kind: 'sold' };
    const use = hop.kind === 'LIST' ? 'steam-list' : 'storage';
    const asking = { askedBy: hop.command_id, consent: stepParams<HopParams>(hop)?.consent };
    const obstacles = obstaclesTo(database, accountId, localId, use, asking);
    // Whether a listing that is gone was sold, the market history may tell only within the hour.
    const isUntold = ({ holder }: Obstacle) => holder.kind === 'steam-listing' && holder.isUntold;
    if (obstacles.length > 0) return obstacles.every(isUntold) ? { kind: 'wait' } : taken;
    if (work.actionOf(previous)?.resolution !== 'OBSERVED_APPLIED') return { kind: 'wait' };
  }
  if (isThere) return reached;
  if (mayComeBack(database, accountId, localId)) return { kind: 'wait' };
  return item?.asset_id && item.location === 'MAIN' ? { kind: 'ready' } : taken;
}

/** Whether the item is being taken off the market for an earlier request, or is not back from there yet. */
function isLeavingMarket(
  { database }: CommandContext,
  { account_id: accountId, local_id: localId }: StepRow,
): boolean {
  if (localId === null) return false;
  const isLeaving = ({ holder }: Obstacle) => holder.kind === 'sent-change' && holder.isDelist;
  return (
    mayComeBack(database, accountId, localId) ||
    obstaclesTo(database, accountId, localId, 'steam-list').some(isLeaving)
  );
}
