import { later } from '#engine/db/instants.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { CommandContext } from '../context.ts';

const ITEM_ARRIVES_WITHIN_MS = 15 * 60_000;

export type Gate =
  | { kind: 'ready' }
  | { kind: 'wait' }
  | { kind: 'sold' }
  /** The item lies where the hop was to put it. */
  | { kind: 'done'; observationId: number | null };

/** Whether a hop may begin, given the one before it. */
export function hopGate(
  context: CommandContext,
  member: CommandMemberRow,
  hop: StepRow,
  previous: StepRow | undefined,
): Gate {
  if (previous === undefined) return { kind: 'ready' };
  if (previous.state !== 'DONE') return { kind: 'wait' };
  const held = previous.kind === 'DELIST' ? afterDelist(context, member, hop, previous) : null;
  if (held !== null) return { kind: held };
  const item = context.database.itemByLocalId(member.account_id, member.local_id);
  if (
    hop.kind === 'STORE' &&
    item?.location === 'CASKET' &&
    item.casket_id === member.destination
  ) {
    return { kind: 'done', observationId: item.location_obs };
  }
  if (item?.asset_id && item.location === 'MAIN') return { kind: 'ready' };
  // An item that was sold or put away between two hops never comes. Its hop begins, and is refused.
  const isOverdue = later(previous.updated_at, ITEM_ARRIVES_WITHIN_MS) <= context.now();
  return { kind: isOverdue ? 'ready' : 'wait' };
}

/** A listing that is gone may have been sold, so the item must be proven to have come back. */
function afterDelist(
  { orders, work }: CommandContext,
  { account_id: accountId, local_id: localId }: CommandMemberRow,
  hop: StepRow,
  delist: StepRow,
): 'wait' | 'sold' | null {
  if (orders.openSteamListingFor(accountId, localId)) return 'wait';
  if (work.soldUnder(delist)) return 'sold';
  if (hop.kind === 'LIST' && orders.commitment(accountId, localId)) return 'wait';
  return work.actionOf(delist)?.resolution === 'OBSERVED_APPLIED' ? null : 'wait';
}
