/*
 * Turns the rows of `transfer_batch` into commands with ordered hops, and then drops that table.
 * Each row yields a RETRIEVE hop for each retrieval whose action still exists, one SEND hop with a
 * detail row, and an ACCEPT or CANCEL hop where such an action is found. Hop states come partly
 * from the batch and partly from the actions, because an ended batch overrules work that was still
 * open. Actions are recovered only after all batches are converted, so that the batches claim
 * theirs first.
 */
import { tableExists } from '../tables.ts';
import { casketOf, hopStateOfAction, type OldAction, type WorkConversion } from './hops.ts';

/**
 * One sending account within a command; several rows can share a `command_id`.
 */
interface Batch {
  command_id: string;
  account_id: string;
  destination_account_id: string;
  state: string;
  reason: string | null;
  offer_id: string | null;
  send_action_id: string | null;
  accept_action_id: string | null;
  cancel_action_id: string | null;
  /**
   * A JSON array of action ids. Its order becomes the order of the RETRIEVE hops.
   */
  retrieve_action_ids_json: string;
  destination_baseline_json: string;
  accepted_at: string | null;
  accepted_obs: number | null;
  completed_source_obs: number | null;
  completed_destination_obs: number | null;
}

/**
 * `OR IGNORE` skips a row that would break a uniqueness or NOT NULL rule, where a plain insert
 * would abort the upgrade.
 */
const ADD_DETAIL = `
  INSERT OR IGNORE INTO transfer_detail (
    step_id, account_id, destination_account_id, destination_baseline_json, accepted_at,
    accepted_obs, completed_source_obs, completed_destination_obs
  )
  VALUES (
    @step_id, @account_id, @destination_account_id, @destination_baseline_json, @accepted_at,
    @accepted_obs, @completed_source_obs, @completed_destination_obs
  )
`;

/** Makes each transfer between own accounts a command, with hops for each account that sends. */
export function convertTransferBatches(work: WorkConversion): void {
  const { raw } = work;
  // Without the old table there is nothing to convert, and the recovery below is skipped too.
  if (!tableExists(raw, 'transfer_batch')) return;
  const batches = raw
    .prepare<[], Batch>('SELECT * FROM transfer_batch ORDER BY command_id, account_id')
    .all();
  for (const batch of batches) convertBatch(work, batch);
  // Names the hop for an action by its kind; any kind not listed counts as a retrieval, whose
  // target is the item itself. SEND gets no target, just as in `convertBatch`.
  work.recover(['transfer', 'trade.accept', 'trade.cancel'], ({ kind, target_id: targetId }) => {
    const commandKind = 'ACCOUNT_TRANSFER';
    switch (kind) {
      case 'trade.send':
        return { commandKind, kind: 'SEND', localId: null, targetId: null };
      case 'trade.accept':
        return { commandKind, kind: 'ACCEPT', localId: null, targetId };
      case 'trade.cancel':
        return { commandKind, kind: 'CANCEL', localId: null, targetId };
      default:
        return { commandKind, kind: 'RETRIEVE', localId: targetId, targetId };
    }
  });
  raw.exec('DROP TABLE transfer_batch');
}

function convertBatch(work: WorkConversion, batch: Batch): void {
  const { command_id, account_id, destination_account_id, state, offer_id } = batch;
  const key = `${command_id}:${account_id}`;
  // `DONE` is not counted here, as it is handled apart wherever this is used.
  const hasEnded = state === 'ENDED' || state === 'FAILED';
  const send = work.action(batch.send_action_id);
  // A batch without a send action has no time of its own to offer, so it gets the epoch.
  const created_at = send?.created_at ?? '1970-01-01T00:00:00.000Z';
  work.addCommand({ id: command_id, kind: 'ACCOUNT_TRANSFER', createdAt: created_at });

  const retrieveIds = JSON.parse(batch.retrieve_action_ids_json || '[]') as string[];
  // Ids without an action drop out before numbering, so ordinals have no gaps:
  // `["retrieve","forgotten"]` leaves one retrieval at 0 and puts SEND at 1.
  const retrieves = retrieveIds
    .map((id) => work.action(id))
    .filter((action) => action !== undefined);
  retrieves.forEach((action, ordinal) => {
    const retrieved = hopStateOfAction(action);
    work.addHop({
      id: `${key}:retrieve:${action.target_id}`,
      command_id,
      account_id,
      local_id: action.target_id,
      ordinal,
      kind: 'RETRIEVE',
      state: retrieved === 'QUEUED' && hasEnded ? 'STOPPED' : retrieved,
      action,
      reason: retrieved === 'FAILED' ? action.error : null,
      params_json: JSON.stringify({
        casketId: casketOf(action),
        destinationAccountId: destination_account_id,
      }),
      created_at: action.created_at,
      updated_at: action.updated_at,
    });
  });

  const sendId = `${key}:send`;
  // Written even without a send action, since the batch alone decides its state and the detail row
  // needs a hop to name.
  work.addHop({
    id: sendId,
    command_id,
    account_id,
    offer_id,
    ordinal: retrieves.length,
    kind: 'SEND',
    state: sendState(state, hasEnded),
    action: send,
    reason: batch.reason,
    params_json: JSON.stringify({ destinationAccountId: destination_account_id }),
    observation_id: batch.completed_destination_obs ?? undefined,
    created_at,
    updated_at: send?.updated_at ?? created_at,
  });
  work.raw.prepare<[object]>(ADD_DETAIL).run({ ...batch, step_id: sendId });

  const about = {
    command_id,
    target_id: offer_id,
    offer_id,
    params_json: JSON.stringify({
      sourceAccountId: account_id,
      destinationAccountId: destination_account_id,
    }),
  };
  const answerTo = (action: OldAction) => ({
    ...about,
    action,
    created_at: action.created_at,
    updated_at: action.updated_at,
  });
  // Belongs to the receiving account. In an ended batch a refused accept stays FAILED, while any
  // other becomes STOPPED, even one whose action was DONE.
  const accept = work.action(batch.accept_action_id);
  if (accept !== undefined) {
    const accepted = hopStateOfAction(accept);
    const isLeft = hasEnded && accepted !== 'FAILED';
    work.addHop({
      ...answerTo(accept),
      id: `${key}:accept`,
      account_id: destination_account_id,
      ordinal: retrieves.length + 1,
      kind: 'ACCEPT',
      state: state === 'DONE' ? 'DONE' : isLeft ? 'STOPPED' : accepted,
      reason: accepted === 'FAILED' ? accept.error : null,
    });
  }
  // Keeps the state of its action even when the batch has ended. Its ordinal leaves room for an
  // accept whether or not there is one.
  const cancel = work.action(batch.cancel_action_id);
  if (cancel !== undefined) {
    const cancelled = hopStateOfAction(cancel);
    work.addHop({
      ...answerTo(cancel),
      id: `${key}:cancel`,
      account_id,
      ordinal: retrieves.length + 2,
      kind: 'CANCEL',
      state: cancelled,
      reason: cancelled === 'FAILED' ? 'Cancellation refused; observing the offer' : null,
    });
  }
}

/**
 * Order matters: an `ENDED` batch gives FAILED just as a `FAILED` one does. Before sending, the
 * hop is QUEUED; any other state means that the offer is out and its outcome has yet to be seen.
 */
function sendState(batchState: string, hasEnded: boolean) {
  if (batchState === 'DONE') return 'DONE';
  if (hasEnded) return 'FAILED';
  return batchState === 'READY' || batchState === 'RETRIEVING' ? 'QUEUED' : 'AWAITING_OBSERVATION';
}
