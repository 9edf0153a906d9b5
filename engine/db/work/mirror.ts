import type { RecordConnection } from '#engine/db/connection.ts';
import { endUnseenRequest } from '#engine/db/orders/buy-requests.ts';
import { isFinalStep, type StepState } from '#engine/db/schema/alphabets.ts';
import { errorText } from '#shared/errors.ts';
import { type ActionRow, action, setActionState } from './actions.ts';
import { settleCommand } from './commands.ts';
import { endHop } from './hop-ends.ts';
import { type StepRow, step, stepByAction, updateStep } from './steps.ts';

/** Where a hop stands when its action stands there. */
export function stateOf(action: ActionRow | undefined): StepState {
  if (action === undefined) return 'QUEUED';
  switch (action.state) {
    case 'READY':
      // A buy order that waits for the phone is READY to go on, but it has been sent.
      if (action.resolution === 'AWAITING_CONFIRMATION') return 'SENT';
      return action.resolution === 'OBSERVED_NOT_APPLIED' ? 'RETRYING' : 'QUEUED';
    case 'RUNNING':
      return 'SENT';
    case 'AWAITING_OBSERVATION':
    case 'DONE':
    case 'FAILED':
      return action.state;
  }
}

/** Brings an open hop to where its action stands. */
export function reflectAction(record: RecordConnection, hop: StepRow, now: string): StepRow {
  if (hop.action_id === null || isFinalStep(hop)) return hop;
  const carried = action(record, hop.action_id);
  const state = stateOf(carried);
  if (state === hop.state) return hop;
  if (state === 'FAILED' || state === 'DONE') {
    const reason = state === 'FAILED' ? (carried?.error ?? hop.reason) : null;
    endHop(record, hop, { state, reason, observationId: carried?.resolved_by_obs }, now);
  } else {
    updateStep(record, hop.id, { state }, now);
  }
  return step(record, hop.id) ?? hop;
}

/** Brings the hop of an action up to date, and with its last open hop the whole command. */
export function mirror(record: RecordConnection, actionId: string, now: string): void {
  record.transaction(() => {
    const hop = stepByAction(record, actionId);
    if (hop === undefined) return;
    if (isFinalStep(hop)) settleCommand(record, hop.command_id);
    else reflectAction(record, hop, now);
  });
}

/**
 * Ends a hop whose action could not be sent. One that has already ended stays as it is, and so does
 * one that waits for the phone: it is posted again by itself.
 */
export function refuse(
  record: RecordConnection,
  actionId: string,
  message: string,
  now: string,
): void {
  record.transaction(() => {
    const hop = stepByAction(record, actionId);
    if (hop === undefined || isFinalStep(hop)) return;
    const refused = action(record, actionId);
    const unsent = refused?.state === 'READY' && refused.resolution !== 'AWAITING_CONFIRMATION';
    if (unsent) setActionState(record, actionId, 'FAILED', now, message);
    if (unsent && refused.kind === 'CREATE_BUY_ORDER') {
      const ending = { state: 'ENDED_NOT_APPLIED', confidence: 'proven', evidence: null } as const;
      endUnseenRequest(record, refused, { ...ending, reason: 'The request was never sent' }, now);
    }
    // What went out, by another task or before its answer could be stored, may have taken effect.
    // Its hop goes on following it, or the trader would ask for the same change again.
    if (unsent || refused?.state === 'FAILED') {
      endHop(record, hop, { state: 'FAILED', reason: message }, now);
    } else {
      mirror(record, actionId, now);
    }
  });
}

/** Who sends: it knows the time, and writes also what can't be written just now. */
interface Sender {
  now(): string;
  writes: { write(work: () => void): Promise<void> };
}

/** Waits for a call that sends an action, and lets the action's hop follow it. */
export async function send<Result>(
  record: RecordConnection,
  actionId: string,
  call: () => Promise<Result>,
  { now, writes }: Sender,
): Promise<Result> {
  let result: Result;
  try {
    result = await call();
  } catch (error) {
    // Who asked should hear of it now. Nobody else would ever end the hop.
    void writes.write(() => refuse(record, actionId, errorText(error), now()));
    throw error;
  }
  await writes.write(() => mirror(record, actionId, now()));
  return result;
}
