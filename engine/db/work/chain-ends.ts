import type { RecordConnection } from '#engine/db/connection.ts';
import { releaseSlot } from '#engine/db/holdings/slots.ts';
import { listingWorkErrors } from '#engine/db/orders/price-changes.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { type ActionRow, action, setActionState } from './actions.ts';
import {
  type CommandMemberRow,
  command,
  setCommandMember,
  setCommandState,
  settleCommand,
} from './commands.ts';
import { endPreparedMembers } from './members.ts';
import { mirror, stopUnsent } from './mirror.ts';
import { hopsOf, type StepRow, settleStep, step, stepParams, steps } from './steps.ts';
import { stopChain } from './stops.ts';

// How the hops of a member end other than by proof: by a failure, by a stop, or by a sale.

export function actionOfHop(record: RecordConnection, hop: StepRow): ActionRow | undefined {
  return hop.action_id === null ? undefined : action(record, hop.action_id);
}

export function isProvenAbsent({ state, resolution }: ActionRow): boolean {
  return state === 'READY' && resolution === 'OBSERVED_NOT_APPLIED';
}

/**
 * Brings a hop to where its action stands, with all that follows from it: a retrieval that failed
 * gives its slot back, and what a stopped command would have to send again is given up.
 */
export function followAction(record: RecordConnection, hop: StepRow, now: string): StepRow {
  const { action_id: actionId } = hop;
  if (actionId === null) return hop;
  return record.transaction(() => {
    if (hop.kind === 'EDIT_PRICE') endPriceEdit(record, step(record, hop.id) ?? hop, now);
    mirror(record, actionId, now);
    const followed = step(record, hop.id) ?? hop;
    if (followed.state === 'FAILED') releaseSlot(record, hop.account_id, actionId, false);
    if (followed.state !== 'RETRYING' || command(record, hop.command_id)?.state !== 'STOPPED') {
      return followed;
    }
    giveUp(record, followed, now);
    return step(record, hop.id) ?? hop;
  });
}

/** A price change that failed by a sale or by a stop does not fail its hop. */
function endPriceEdit(record: RecordConnection, hop: StepRow, now: string): void {
  const change = isFinalStep(hop) ? undefined : actionOfHop(record, hop);
  if (change?.state !== 'FAILED') return;
  const { soldDuringChange, stopped, withdrawalUnheard } = listingWorkErrors;
  const { error } = change;
  const isStopped = command(record, hop.command_id)?.state === 'STOPPED';
  if (error === soldDuringChange && hop.local_id !== null) {
    endBySale(record, { ...hop, local_id: hop.local_id }, now);
  } else if (error === stopped || (error === withdrawalUnheard && isStopped)) {
    stopChain(record, hop, error, change.resolved_by_obs, now);
  }
}

/** Stops a hop that the venue never heard of, or is proven not to have taken. */
function giveUp(record: RecordConnection, hop: StepRow, now: string): void {
  const unsent = actionOfHop(record, hop);
  if (unsent?.state === 'READY') {
    setActionState(record, unsent.id, 'FAILED', now, listingWorkErrors.stopped);
    releaseSlot(record, hop.account_id, unsent.id, false);
  }
  stopChain(record, hop, listingWorkErrors.stopped, unsent?.resolved_by_obs ?? null, now);
}

/** Lets a command send nothing more. What it has sent stays open until it is proven. */
export function stopCommand(record: RecordConnection, commandId: string, now: string): void {
  record.transaction(() => {
    endPreparedMembers(record, commandId, 'STOPPED');
    setCommandState(record, commandId, 'STOPPED');
    for (const hop of stopUnsent(record, commandId, now)) giveUp(record, hop, now);
    for (const hop of steps(record, commandId)) {
      const carried = isFinalStep(hop) ? undefined : actionOfHop(record, hop);
      if (carried !== undefined && isProvenAbsent(carried)) giveUp(record, hop, now);
    }
  });
}

// An item can be sold and come back, so a sale from before the command says nothing of this listing.
const SALE = sql`
  SELECT 1 FROM venue_order
  WHERE account_id = ? AND local_id = ? AND +side = 'SELL' AND +state = 'ENDED_FILLED'
    AND (venue_order_id = ? OR ended_at >= ?)
`;

/** Whether the item sold, on any venue, instead of what this hop was to do to its listing. */
export function soldUnder(record: RecordConnection, hop: StepRow): boolean {
  const listingId = stepParams<{ listingId?: string }>(hop)?.listingId ?? null;
  const sale = record.statement(SALE).get(hop.account_id, hop.local_id, listingId, hop.created_at);
  return sale !== undefined;
}

/** Ends a member whose item sold while the command worked on its listing. That is no failure. */
export function endBySale(
  record: RecordConnection,
  member: Pick<CommandMemberRow, 'command_id' | 'account_id' | 'local_id'>,
  now: string,
): void {
  const { command_id: commandId, account_id: accountId, local_id: localId } = member;
  record.transaction(() => {
    for (const hop of hopsOf(record, commandId, accountId, localId)) {
      if (isFinalStep(hop)) continue;
      const reason = reasonOfSale(hop);
      const carried = actionOfHop(record, hop);
      if (carried !== undefined && carried.state !== 'DONE' && carried.state !== 'FAILED') {
        setActionState(record, carried.id, 'FAILED', now, reason);
      }
      const observationId = carried?.error === reason ? carried.resolved_by_obs : null;
      settleStep(record, hop.id, 'STOPPED', observationId, now, reason);
    }
    setCommandMember(record, commandId, accountId, localId, { state: 'SOLD' });
    addEvent(record, accountId, 'chain-stopped-by-sale', { commandId, localId }, now);
    settleCommand(record, commandId);
  });
}

function reasonOfSale({ kind }: StepRow): string {
  if (kind === 'EDIT_PRICE') return listingWorkErrors.soldDuringChange;
  if (kind === 'DELIST') return listingWorkErrors.soldBeforeCancel;
  return 'Sold before the chain reached it';
}
