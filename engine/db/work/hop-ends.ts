import type { RecordConnection } from '#engine/db/connection.ts';
import { releaseUnit } from '#engine/db/holdings/allocations.ts';
import { releaseSlot } from '#engine/db/holdings/slots.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { noteLateFailure, setCommandMember, settleCommand } from './commands.ts';
import { hops, type StepRow, settleStep } from './steps.ts';

interface HopEnd {
  state: 'DONE' | 'FAILED' | 'STOPPED';
  reason?: string | null | undefined;
  /** What showed it. */
  observationId?: number | null | undefined;
}

/**
 * Ends a hop, with all that follows: the later hops of its item are stopped, a retrieval that failed
 * gives its slot back, and the member and the command end when nothing of them is left to do.
 */
export function endHop(
  record: RecordConnection,
  hop: StepRow,
  { state, reason = null, observationId = null }: HopEnd,
  now: string,
): void {
  record.transaction(() => {
    settleStep(record, hop.id, state, observationId, now, reason);
    if (state !== 'DONE') {
      stopLater(record, hop, state === 'FAILED' ? 'An earlier hop failed' : reason, now);
      releaseUnused(record, hop);
    }
    if (state === 'FAILED') noteLateFailure(record, hop.command_id);
    if (state === 'STOPPED') stopMember(record, hop);
    settleCommand(record, hop.command_id);
  });
}

const REQUEST_IS_OUT = sql`
  SELECT 1 FROM action
  WHERE id = ? AND state IN ('RUNNING', 'AWAITING_OBSERVATION', 'DONE')
`;

/** One whose request is out stays open until it is proven. */
function stopLater(
  record: RecordConnection,
  hop: StepRow,
  reason: string | null,
  now: string,
): void {
  // An account accepts the offers of several senders side by side.
  if (hop.kind === 'ACCEPT') return;
  for (const later of hops(record, hop)) {
    if (later.ordinal <= hop.ordinal || isFinalStep(later)) continue;
    if (record.statement(REQUEST_IS_OUT).get(later.action_id) !== undefined) continue;
    settleStep(record, later.id, 'STOPPED', null, now, reason);
  }
}

const HAS_FAILED = sql`SELECT 1 FROM action WHERE id = ? AND state = 'FAILED'`;

function releaseUnused(record: RecordConnection, hop: StepRow): void {
  const { account_id: accountId, action_id: actionId } = hop;
  if (actionId === null || record.statement(HAS_FAILED).get(actionId) === undefined) return;
  releaseSlot(record, accountId, actionId, false);
}

/** Stops the member when nothing else became of it. */
function stopMember(record: RecordConnection, hop: StepRow): void {
  const { command_id: commandId, account_id: accountId, local_id: localId } = hop;
  if (localId === null || hops(record, hop).some(({ state }) => state !== 'STOPPED')) return;
  setCommandMember(record, commandId, accountId, localId, { state: 'STOPPED' });
  releaseUnit(record, accountId, localId, commandId);
}
