/*
 * Turns each old store purchase into a command of kind STORE_PURCHASE with up to four hops: init,
 * approve, finalize and cancel. The old record had one state for the whole purchase, so a function
 * per stage works out that hop's state from it, from the transaction id and from the stage's own
 * action. Purchase lines are attached to the init hop, and the reservation is renamed from the
 * purchase id to the command id. The old tables are dropped after all purchases and the remaining
 * actions have been handled.
 */
import type { StepState } from '../alphabets.ts';
import { tableExists } from '../tables.ts';
import { hopStateOfAction, type OldAction, type WorkConversion } from './hops.ts';

interface Purchase {
  id: string;
  command_id: string;
  account_id: string;
  state: string;
  txn_id: string | null;
  error: string | null;
  currency: number | null;
  requested_total_cents: number | null;
  sheet_version: number | null;
  init_action_id: string | null;
  finalize_action_id: string | null;
  cancel_action_id: string | null;
  item_ids_json: string | null;
  resolved_by_obs: number | null;
  created_at: string;
  updated_at: string;
}

interface PurchaseLine {
  account_id: string;
  line_index: number;
  entry_key: string;
  def_index: number;
  quantity: number;
  unit_price_cents: number;
  baseline_quantity: number;
  observed_quantity: number;
}

/**
 * Line order also fixes the order of names in the title built from the lines.
 */
const LINES = 'SELECT * FROM store_purchase_line WHERE purchase_id = ? ORDER BY line_index';

/**
 * A line that would clash with one already stored is skipped and does not stop the upgrade.
 */
const ADD_LINE = `
  INSERT OR IGNORE INTO store_line (
    step_id, account_id, line_index, entry_key, def_index, quantity, unit_price_cents,
    baseline_quantity, observed_quantity
  )
  VALUES (
    @step_id, @account_id, @line_index, @entry_key, @def_index, @quantity, @unit_price_cents,
    @baseline_quantity, @observed_quantity
  )
`;

// The money that is held for a purchase must be found under its new name.
const RENAME_RESERVATION = `
  UPDATE OR IGNORE reservation SET ref_id = ?
  WHERE account_id = ? AND ref_kind = 'STORE_PURCHASE' AND ref_id = ?
`;

/** Makes each purchase from the game's store a command with a hop for each of its stages. */
export function convertStorePurchases(work: WorkConversion): void {
  const { raw } = work;
  if (!tableExists(raw, 'store_purchase')) return;
  const purchases = raw
    .prepare<[], Purchase>('SELECT * FROM store_purchase ORDER BY created_at, id')
    .all();
  for (const purchase of purchases) {
    convertPurchase(work, purchase);
    const { account_id, command_id, id } = purchase;
    raw.prepare(RENAME_RESERVATION).run(command_id, account_id, id);
  }
  // Comes after the loop, when each purchase has its command and hops. The function names the hop
  // for an old action by its kind, and whatever is neither init nor finalize is taken as a cancel.
  work.recover(['store-purchase'], ({ kind }) => ({
    commandKind: 'STORE_PURCHASE',
    kind:
      kind === 'STORE_PURCHASE_INIT'
        ? 'STORE_INIT'
        : kind === 'STORE_PURCHASE_FINALIZE'
          ? 'STORE_FINALIZE'
          : 'STORE_CANCEL',
    localId: null,
    targetId: null,
  }));
  raw.exec('DROP TABLE store_purchase_line');
  raw.exec('DROP TABLE store_purchase');
}

function convertPurchase(work: WorkConversion, purchase: Purchase): void {
  const { command_id, account_id, txn_id, error, created_at, updated_at } = purchase;
  const lines = work.raw.prepare<[string], PurchaseLine>(LINES).all(purchase.id);
  // The title shows a count only above one: three of 'k' and one of 'm' give 'k × 3, m'.
  const hashName = lines
    .map(({ entry_key, quantity }) => (quantity > 1 ? `${entry_key} × ${quantity}` : entry_key))
    .join(', ');
  const finalize = work.action(purchase.finalize_action_id);
  const cancel = work.action(purchase.cancel_action_id);
  work.addCommand({ id: command_id, kind: 'STORE_PURCHASE', createdAt: created_at });

  // Shared by all hops and spread first, so a hop can override a field. Finalize and cancel do so
  // with the creation time of their own action.
  const hop = { command_id, account_id, target_id: txn_id, created_at, updated_at };
  const terms = { purchaseId: command_id, txnId: txn_id, hashName };
  // Gives the resolving observation only to a hop that is settled. A hop still under way must not
  // look proven by it.
  const provenWhen = (isSettled: boolean) =>
    isSettled && purchase.resolved_by_obs !== null ? purchase.resolved_by_obs : undefined;

  const begun = initState(purchase);
  // The old record kept one error for the whole purchase. Without a transaction id no later stage
  // can have caused it, so it belongs to an init that is still waiting for its answer. Once an id
  // exists, the error is left to the later hops.
  const isUnanswered = begun === 'AWAITING_OBSERVATION' && txn_id === null;
  const initId = `${command_id}:STORE_INIT`;
  work.addHop({
    ...hop,
    id: initId,
    ordinal: 0,
    kind: 'STORE_INIT',
    state: begun,
    action: work.action(purchase.init_action_id),
    reason: begun === 'FAILED' || isUnanswered ? error : null,
    params_json: JSON.stringify({
      purchaseId: command_id,
      currency: purchase.currency,
      requestedTotalCents: purchase.requested_total_cents,
      sheetVersion: purchase.sheet_version,
      hashName,
    }),
    observation_id: provenWhen(begun === 'DONE' || begun === 'FAILED' || begun === 'STOPPED'),
  });
  const addLine = work.raw.prepare<[object]>(ADD_LINE);
  // Lines hang on the init hop, so that hop has to be added before them.
  for (const line of lines) addLine.run({ ...line, step_id: initId });

  // Without a transaction id there was nothing to approve, so the hop is left out. Ordinals are
  // fixed per stage and may have gaps: a purchase cancelled before any finalize has 0, 1 and 3.
  if (txn_id !== null) {
    const approved = approveState(purchase, finalize);
    work.addHop({
      ...hop,
      id: `${command_id}:STORE_APPROVE`,
      ordinal: 1,
      kind: 'STORE_APPROVE',
      state: approved,
      reason: approved === 'QUEUED' || approved === 'FAILED' ? error : null,
      params_json: JSON.stringify(terms),
    });
  }
  // The hop exists only if a finalize action does. An empty or null list of item ids becomes an
  // empty array, but malformed JSON throws.
  if (finalize !== undefined) {
    const finalized = finalizeState(purchase, finalize);
    work.addHop({
      ...hop,
      id: `${command_id}:STORE_FINALIZE`,
      ordinal: 2,
      kind: 'STORE_FINALIZE',
      state: finalized,
      action: finalize,
      reason: finalized === 'FAILED' || finalized === 'AWAITING_OBSERVATION' ? error : null,
      params_json: JSON.stringify({
        ...terms,
        itemIds: JSON.parse(purchase.item_ids_json || '[]'),
      }),
      observation_id: provenWhen(finalized === 'DONE'),
      created_at: finalize.created_at,
    });
  }
  if (cancel !== undefined) {
    const cancelled = cancelState(purchase, cancel);
    // The error is passed on only for states that leave something to explain, so a cancel that is
    // DONE or still QUEUED carries no reason.
    const isTold = ['FAILED', 'STOPPED', 'AWAITING_OBSERVATION'].includes(cancelled);
    work.addHop({
      ...hop,
      id: `${command_id}:STORE_CANCEL`,
      ordinal: 3,
      kind: 'STORE_CANCEL',
      state: cancelled,
      action: cancel,
      reason: isTold ? error : null,
      params_json: JSON.stringify(terms),
      observation_id: provenWhen(cancelled === 'DONE'),
      created_at: cancel.created_at,
    });
  }
}

/**
 * UNRESOLVED splits on the transaction id: without one the init itself failed, and with one it was
 * answered and waits for an observation. States that belong to later stages, such as FINALISING,
 * fall to the default.
 */
function initState({ state, txn_id }: Purchase): StepState {
  switch (state) {
    case 'COMPLETED':
      return 'DONE';
    case 'REJECTED':
      return 'FAILED';
    case 'CANCELLED':
      return 'STOPPED';
    case 'ADMITTED':
      return 'QUEUED';
    case 'INITIALISING':
      return 'SENT';
    case 'UNRESOLVED':
      return txn_id === null ? 'FAILED' : 'AWAITING_OBSERVATION';
    default:
      return 'AWAITING_OBSERVATION';
  }
}

/**
 * Finalizing comes after approval, so a finalize action proves approval whatever became of the
 * purchase, and that is tested first. An UNRESOLVED purchase with a finalize therefore has approve
 * DONE and finalize FAILED, and the error goes to the latter. While approval is awaited, a
 * recorded error puts the hop back to QUEUED with that error as its reason.
 */
function approveState({ state, error }: Purchase, finalize: OldAction | undefined): StepState {
  if (state === 'COMPLETED' || state === 'FINALISING' || finalize !== undefined) return 'DONE';
  switch (state) {
    case 'CANCELLED':
      return 'STOPPED';
    case 'AWAITING_APPROVAL':
      return error === null ? 'AWAITING_OBSERVATION' : 'QUEUED';
    case 'CANCELLING':
    case 'UNRESOLVED':
      return 'FAILED';
    default:
      return 'AWAITING_OBSERVATION';
  }
}

/**
 * A purchase that has ended decides the state by itself. The action's own progress matters only
 * while the purchase is FINALISING.
 */
function finalizeState({ state }: Purchase, finalize: OldAction): StepState {
  switch (state) {
    case 'COMPLETED':
      return 'DONE';
    case 'CANCELLED':
      return 'STOPPED';
    case 'UNRESOLVED':
      return 'FAILED';
    case 'FINALISING':
      return hopStateOfAction(finalize);
    default:
      return 'AWAITING_OBSERVATION';
  }
}

/**
 * The outcome is seen from the cancel's side: a cancelled purchase makes it DONE, and a completed
 * one makes it STOPPED, as the cancel came too late. During CANCELLING, an action that has not
 * left the queue stays QUEUED, and any other waits for an observation. In the remaining states the
 * action speaks for itself.
 */
function cancelState({ state }: Purchase, cancel: OldAction): StepState {
  const sent = hopStateOfAction(cancel);
  switch (state) {
    case 'CANCELLED':
      return 'DONE';
    case 'CANCELLING':
      return sent === 'QUEUED' ? 'QUEUED' : 'AWAITING_OBSERVATION';
    case 'COMPLETED':
      return 'STOPPED';
    default:
      return sent;
  }
}
