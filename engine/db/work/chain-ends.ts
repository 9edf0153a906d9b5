import { endUnheardWait } from '#engine/db/confirmations/waits.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { releaseSlot } from '#engine/db/holdings/slots.ts';
import { endUnseenRequest } from '#engine/db/orders/buy-requests.ts';
import { listingWorkErrors } from '#engine/db/orders/price-changes.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { type ActionRow, actionOfHop, setActionState } from './actions.ts';
import { latestAttempt } from './attempts.ts';
import {
  type CommandMemberRow,
  command,
  isTakenBack,
  setCommandMember,
  setCommandState,
} from './commands.ts';
import { endHop } from './hop-ends.ts';
import { soldAtNewPriceSql } from './member-state.ts';
import { endPreparedMembers } from './members.ts';
import { mirror } from './mirror.ts';
import { giveUpIfCorrected, giveUpUnsent, isCorrected } from './newest-wish.ts';
import { awaitLastSend } from './resolution.ts';
import { hopsOf, type StepRow, settleStep, step, stepParams, steps, updateStep } from './steps.ts';
import { isDelistUnheard, isHopUnsent } from './unsent.ts';

// What ends the hops of a member besides their own proof: a stop of the command, or a sale.

/**
 * Brings a hop to where its action stands. What a stopped command would send again is given up, and so
 * is what would come out of storage for a transfer that has ended.
 */
export function followAction(record: RecordConnection, hop: StepRow, now: string): StepRow {
  const { action_id: actionId } = hop;
  if (actionId === null) return hop;
  return record.transaction(() => {
    if (hop.kind === 'EDIT_PRICE') endPriceEdit(record, step(record, hop.id) ?? hop, now);
    mirror(record, actionId, now);
    // What its venue has put off, or never heard of.
    const answered = step(record, hop.id) ?? hop;
    if (isCorrected(answered)) giveUpUnsent(record, answered, now);
    else if (actionOfHop(record, hop)?.state === 'READY') giveUpIfCorrected(record, hop, now);
    const followed = step(record, hop.id) ?? hop;
    if (!isHopUnsent(record, followed)) return followed;
    if (command(record, followed.command_id)?.state === 'STOPPED') giveUp(record, followed, now);
    else endWithTransfer(record, followed, now);
    return step(record, hop.id) ?? hop;
  });
}

function endWithTransfer(record: RecordConnection, hop: StepRow, now: string): void {
  const { command_id: commandId, account_id: accountId, action_id: actionId, kind } = hop;
  const send = kind === 'RETRIEVE' && step(record, `${commandId}:${accountId}:send`);
  if (!send || !isFinalStep(send) || actionId === null) return;
  setActionState(record, actionId, 'FAILED', now, send.reason);
  releaseSlot(record, accountId, actionId, false);
  settleStep(record, hop.id, 'STOPPED', null, now, send.reason);
}

/**
 * A price change that failed by a sale or by a stop does not fail its hop. One that took effect although it
 * was stopped is no success.
 */
function endPriceEdit(record: RecordConnection, hop: StepRow, now: string): void {
  const change = isFinalStep(hop) ? undefined : actionOfHop(record, hop);
  const { soldDuringChange, stopped, withdrawalUnheard, withdrawnTooLate } = listingWorkErrors;
  if (change?.state === 'DONE' && isTakenBack(record, hop.command_id)) {
    const end = { reason: withdrawnTooLate, observationId: change.resolved_by_obs };
    endHop(record, hop, { state: 'DONE', ...end }, now);
  }
  if (change?.state !== 'FAILED') return;
  const { error } = change;
  const isStopped = command(record, hop.command_id)?.state === 'STOPPED';
  if (error === soldDuringChange && hop.local_id !== null) {
    endBySale(record, { ...hop, local_id: hop.local_id }, now);
  } else if (error === stopped || (error === withdrawalUnheard && isStopped)) {
    const end = { reason: error, observationId: change.resolved_by_obs };
    endHop(record, hop, { state: 'STOPPED', ...end }, now);
  }
}

/**
 * Stops a hop of which nothing is at its venue. What the venue only said that it did not do is still
 * looked for, and keeps its item from the other venues until then.
 */
function giveUp(record: RecordConnection, hop: StepRow, now: string): void {
  const unsent = actionOfHop(record, hop);
  if (unsent?.state === 'READY') {
    setActionState(record, unsent.id, 'FAILED', now, listingWorkErrors.stopped);
    endUnplacedOrder(record, unsent, now);
  }
  const end = { reason: listingWorkErrors.stopped, observationId: unsent?.resolved_by_obs };
  endHop(record, hop, { state: 'STOPPED', ...end }, now);
}

/** Frees the money of a buy order that is not sent again. */
function endUnplacedOrder(record: RecordConnection, unsent: ActionRow, now: string): void {
  if (unsent.kind !== 'CREATE_BUY_ORDER') return;
  const reason = 'It was taken back before Steam had placed it';
  const ending = { state: 'ENDED_NOT_APPLIED', confidence: 'probable', reason } as const;
  endUnseenRequest(record, unsent, { ...ending, evidence: null }, now);
}

/**
 * Lets a command send nothing more. What it has sent stays open until it is proven. The desk gives a
 * `reason` where nobody has asked for the stop.
 */
export function stopCommand(
  record: RecordConnection,
  commandId: string,
  now: string,
  reason?: string,
): void {
  record.transaction(() => {
    endPreparedMembers(record, commandId, 'STOPPED');
    setCommandState(record, commandId, 'STOPPED', reason);
    for (const hop of steps(record, commandId)) {
      const carried = isFinalStep(hop) ? undefined : actionOfHop(record, hop);
      if (carried !== undefined && endUnheardWait(record, carried, now)) {
        mirror(record, carried.id, now);
      }
      if (carried !== undefined && isDelistUnheard(record, carried)) {
        awaitLastSend(record, carried.id, now);
        mirror(record, carried.id, now);
      }
      // Whatever Steam answers from now on. To what it has taken already, the stop comes too late.
      const sent = carried && reason === undefined ? latestAttempt(record, carried.id) : undefined;
      if (sent !== undefined && sent.outcome !== 'SUBMITTED') {
        const params_json = JSON.stringify({ ...stepParams(hop), isTakenBack: true });
        updateStep(record, hop.id, { params_json }, now);
      }
      // The answer to an offer that is out does no harm twice, and without it the items stay held. Who stops
      // a transfer once more still wants its offer cancelled.
      const isStillOwed = hop.offer_id !== null && (reason !== undefined || hop.kind === 'CANCEL');
      if (!isStillOwed && isHopUnsent(record, hop)) giveUp(record, hop, now);
    }
  });
}

// An item can be sold and come back, so a sale from before the command says nothing of this listing.
const SALE = sql`
  SELECT 1 FROM venue_order
  WHERE account_id = @accountId AND local_id = @localId AND +side = 'SELL'
    AND +state = 'ENDED_FILLED' AND ended_at >= @since
  UNION ALL
  SELECT 1 FROM venue_order
  WHERE account_id = @accountId AND venue = 'steam' AND venue_order_id = @listingId
    AND state = 'ENDED_FILLED'
`;

/** Whether the item sold, on any venue, instead of what this hop was to do to its listing. */
export function soldUnder(record: RecordConnection, hop: StepRow): boolean {
  const listingId = stepParams<{ listingId?: string }>(hop)?.listingId ?? null;
  const { account_id: accountId, local_id: localId, created_at: since } = hop;
  return record.statement(SALE).get({ accountId, localId, listingId, since }) !== undefined;
}

const SOLD_AT_NEW_PRICE = sql`
  SELECT 1 FROM work_step AS s JOIN command_member AS m USING (command_id, account_id, local_id)
  WHERE s.id = ? AND ${soldAtNewPriceSql}
`;

/** Whether an item sold at a price that its trader had taken back. */
function isSoldInVain(record: RecordConnection, { id, command_id: commandId }: StepRow): boolean {
  return (
    isTakenBack(record, commandId) && record.statement(SOLD_AT_NEW_PRICE).get(id) !== undefined
  );
}

/**
 * Ends a member whose item sold while the command worked on its listing. That is no failure, but for a
 * price that was taken back too late.
 */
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
      const told = isSoldInVain(record, hop) ? listingWorkErrors.soldAtWithdrawnPrice : reason;
      endHop(record, hop, { state: 'STOPPED', reason: told, observationId }, now);
    }
    setCommandMember(record, commandId, accountId, localId, { state: 'SOLD' });
    addEvent(record, accountId, 'chain-stopped-by-sale', { commandId, localId }, now);
  });
}

function reasonOfSale({ kind }: StepRow): string {
  if (kind === 'EDIT_PRICE') return listingWorkErrors.soldDuringChange;
  if (kind === 'DELIST') return listingWorkErrors.soldBeforeCancel;
  return 'Sold before the chain reached it';
}
