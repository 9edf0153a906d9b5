import type { CommandContext } from '../context.ts';
import type { Turn } from './round.ts';

/**
 * Has a listing taken off before `hop` lists its item, where an earlier request made it and nobody knew
 * so when this one was asked for. Answers whether there is one.
 */
export function takeOffFirst(
  context: CommandContext,
  { hop, action }: Pick<Turn, 'hop'> & Partial<Turn>,
): boolean {
  const { database, orders, steps, now } = context;
  // While this waited for its turn, it may have been stopped, or replaced by a newer price.
  if (action && database.action(action.id)?.state !== 'READY') return false;
  const listingId = orders.listingInTheWay(hop);
  if (listingId === null) return false;
  const { id, command_id: commandId, account_id: accountId, local_id: localId, ordinal } = hop;
  database.transaction(() => {
    if (action) database.setActionState(action.id, 'FAILED', now(), 'superseded');
    const later = { ordinal: ordinal + 1, state: 'QUEUED', action_id: null, reason: null } as const;
    steps.update(id, later, now());
    const about = { commandId, accountId, localId, ordinal, params: { listingId } };
    steps.insert({ id: `${id}:${ordinal}`, kind: 'DELIST', ...about, now: now() });
  });
  context.wakeAt({ commandId, accountId }, context.ports.clock.now().getTime());
  return true;
}
