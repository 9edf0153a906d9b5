import type { StepState } from '../alphabets.ts';
import { tableExists } from '../tables.ts';
import {
  type ConvertedHop,
  casketOf,
  earlierHopFailed,
  hopStateOfAction,
  type OldAction,
  type WorkConversion,
} from './hops.ts';

interface Operation {
  id: string;
  command_id: string;
  account_id: string;
  local_id: string | null;
  kind: string;
  state: string;
  action_id: string | null;
  retrieve_action_id: string | null;
  loose_obs: number | null;
  visibility_deadline_at: string | null;
  asset_id: string | null;
  listing_id: string | null;
  order_id: string | null;
  trade_id: string | null;
  offer_id: string | null;
  price_cents: number | null;
  quantity: number | null;
  generation: number | null;
  policy_version: number | null;
  error: string | null;
  created_at: string;
  updated_at: string;
}

const DELIVERY_KINDS = [
  'CSFLOAT_ACCEPT',
  'CSFLOAT_SEND',
  'CSFLOAT_NOTIFY',
  'CSFLOAT_CANNOT_DELIVER',
];

/** Makes each piece of work on CSFloat a command with its hops. */
export function convertCsfloatOperations(work: WorkConversion): void {
  const { raw } = work;
  if (!tableExists(raw, 'csfloat_operation')) return;
  const operations = raw
    .prepare<[], Operation>('SELECT * FROM csfloat_operation ORDER BY created_at, id')
    .all();
  const delivering = new Set<string>();
  for (const operation of operations) {
    const { command_id: id, kind, created_at: createdAt } = operation;
    work.addCommand({ id, kind: `CSFLOAT_${kind}`, createdAt });
    if (kind === 'DELIVER') {
      // A delivery looks for its hops by its command. Only one can have them there.
      convertDelivery(work, operation, delivering.has(id) ? operation.id : id);
      delivering.add(id);
    } else if (kind === 'CREATE' && operation.retrieve_action_id !== null) {
      convertListingFromStorage(work, operation);
    } else {
      convertSingle(work, operation);
    }
    if (operation.state === 'CANCELLED') stopUnsent(work, operation);
  }
  work.recover(['csfloat-operation', 'csfloat-delivery'], ({ kind, target_id: localId }) => {
    const hop = { kind, localId, targetId: null };
    if (kind === 'RETRIEVE_FROM_CASKET') {
      return { ...hop, kind: 'RETRIEVE', commandKind: 'CSFLOAT_CREATE' };
    }
    return { ...hop, commandKind: DELIVERY_KINDS.includes(kind) ? 'CSFLOAT_DELIVER' : kind };
  });
  raw.exec('DROP TABLE csfloat_operation');
}

const UNSENT_HOPS = `
  SELECT hop.id, hop.action_id FROM work_step AS hop LEFT JOIN action ON action.id = hop.action_id
  WHERE hop.command_id = @commandId AND (hop.id = @id OR hop.params_json ->> '$.operationId' = @id)
    AND hop.state IN ('QUEUED', 'RETRYING') AND hop.kind <> 'CSFLOAT_CANNOT_DELIVER'
    AND IFNULL(action.state, '') NOT IN ('RUNNING', 'AWAITING_OBSERVATION')
`;

/** Left queued, what was cancelled would be sent. What is out already stays to be proven. */
function stopUnsent({ raw }: WorkConversion, { command_id, id, error }: Operation): void {
  const hops = raw
    .prepare<[object], { id: string; action_id: string | null }>(UNSENT_HOPS)
    .all({ commandId: command_id, id });
  for (const hop of hops) {
    raw
      .prepare(`UPDATE work_step SET state = 'STOPPED', reason = ? WHERE id = ?`)
      .run(error, hop.id);
    raw
      .prepare(
        `UPDATE action SET state = 'FAILED', error = 'command-stopped' WHERE id = ? AND state = 'READY'`,
      )
      .run(hop.action_id);
    raw
      .prepare(`UPDATE reservation SET state = 'RELEASED' WHERE ref_id = ? AND state = 'ACTIVE'`)
      .run(hop.action_id);
  }
}

function hopOf(operation: Operation) {
  const { command_id, account_id, local_id, created_at, updated_at } = operation;
  return { command_id, account_id, local_id, created_at, updated_at };
}

function hopStateOfOperation({ state }: Operation): StepState {
  switch (state) {
    case 'AWAITING_OBSERVATION':
    case 'DONE':
    case 'FAILED':
      return state;
    default:
      return 'QUEUED';
  }
}

function listingTerms(operation: Operation) {
  return {
    operationId: operation.id,
    assetId: operation.asset_id,
    listingId: operation.listing_id,
    priceCents: operation.price_cents,
    generation: operation.generation,
    policyVersion: operation.policy_version,
  };
}

/** The item had to come out of its storage unit, and CSFloat had to see it, before it was listed. */
function convertListingFromStorage(work: WorkConversion, operation: Operation): void {
  const { id, error } = operation;
  const retrieve = work.action(operation.retrieve_action_id);
  const retrieved = hopStateOfAction(retrieve);
  const seen = visibilityState(operation, retrieved);
  const listed: StepState =
    retrieved === 'FAILED' || seen === 'FAILED'
      ? 'STOPPED'
      : operation.action_id === null
        ? 'QUEUED'
        : hopStateOfOperation(operation);
  const terms = listingTerms(operation);
  const reasonOf = (state: StepState) => {
    if (state === 'STOPPED') return earlierHopFailed;
    return state === 'FAILED' ? error : null;
  };
  work.addHop({
    ...hopOf(operation),
    id: `${id}:retrieve`,
    ordinal: 0,
    kind: 'RETRIEVE',
    state: retrieved,
    action: retrieve,
    reason: retrieved === 'FAILED' ? (error ?? retrieve?.error ?? null) : null,
    params_json: JSON.stringify({ ...terms, casketId: casketOf(retrieve) }),
  });
  work.addHop({
    ...hopOf(operation),
    id: `${id}:await`,
    ordinal: 1,
    kind: 'CSFLOAT_AWAIT_VENUE',
    state: seen,
    reason:
      seen === 'AWAITING_OBSERVATION'
        ? 'Waiting for CSFloat to see the retrieved item'
        : reasonOf(seen),
    params_json: JSON.stringify(terms),
    observation_id: seen === 'DONE' ? operation.loose_obs : null,
    deadline_at: seen === 'AWAITING_OBSERVATION' ? operation.visibility_deadline_at : null,
  });
  work.addHop({
    ...hopOf(operation),
    id,
    ordinal: 2,
    kind: 'CSFLOAT_CREATE',
    target_id: operation.listing_id,
    state: listed,
    action: work.action(operation.action_id),
    reason: reasonOf(listed),
    params_json: JSON.stringify(terms),
  });
}

function visibilityState(operation: Operation, retrieved: StepState): StepState {
  if (retrieved === 'FAILED') return 'STOPPED';
  if (operation.state === 'RETRIEVING') return 'QUEUED';
  if (operation.state === 'AWAITING_VENUE') return 'AWAITING_OBSERVATION';
  if (operation.action_id !== null) return 'DONE';
  return operation.state === 'FAILED' ? 'FAILED' : 'QUEUED';
}

function convertSingle(work: WorkConversion, operation: Operation): void {
  const isListing = ['CREATE', 'REPRICE', 'CANCEL'].includes(operation.kind);
  const action = work.action(operation.action_id);
  const state = hopStateOfOperation(operation);
  work.addHop({
    ...hopOf(operation),
    id: operation.id,
    ordinal: 0,
    kind: `CSFLOAT_${operation.kind}`,
    target_id: isListing ? operation.listing_id : operation.order_id,
    state,
    action,
    reason: state === 'FAILED' ? operation.error : null,
    params_json: isListing
      ? JSON.stringify(listingTerms(operation))
      : (action?.params_json ?? JSON.stringify(buyOrderTerms(operation))),
  });
}

function buyOrderTerms(operation: Operation) {
  return {
    operationId: operation.id,
    orderId: operation.order_id,
    maxPriceCents: operation.price_cents,
    quantity: operation.quantity,
    constraints: null,
    propertiesJson: null,
    generation: operation.generation,
    policyVersion: operation.policy_version,
  };
}

const ACTIONS_OF_RESOURCE = `
  SELECT * FROM action WHERE account_id = ? AND resource_key = ? ORDER BY created_at, rowid
`;

function convertDelivery(work: WorkConversion, operation: Operation, prefix: string): void {
  const actionsOf = work.raw.prepare<[string, string], OldAction>(ACTIONS_OF_RESOURCE);
  const sent = DELIVERY_KINDS.map((kind, ordinal) => ({
    kind,
    ordinal,
    actions: actionsOf.all(operation.account_id, `csfloat-delivery:${operation.id}:${kind}`),
  })).filter(({ actions }) => actions.length > 0);
  const hop = {
    ...hopOf(operation),
    target_id: operation.trade_id,
    params_json: JSON.stringify({
      operationId: operation.id,
      tradeId: operation.trade_id,
      listingId: operation.listing_id,
      assetId: operation.asset_id,
      generation: operation.generation,
      policyVersion: operation.policy_version,
    }),
  } satisfies Partial<ConvertedHop>;

  if (sent.length === 0) {
    work.addHop({
      ...hop,
      id: `${prefix}:CSFLOAT_SEND`,
      ordinal: 1,
      kind: 'CSFLOAT_SEND',
      state: 'QUEUED',
      reason: operation.state === 'BLOCKED' ? operation.error : null,
    });
    return;
  }
  sent.forEach(({ kind, ordinal, actions }, index) => {
    const newest = actions.at(-1);
    const state = deliveryState(kind, hopStateOfAction(newest), operation.state);
    const isBlocked = index === sent.length - 1 && operation.state === 'BLOCKED';
    const ownReason = state === 'STOPPED' || isBlocked ? operation.error : null;
    const id = `${prefix}:${kind}`;
    work.addHop({
      ...hop,
      id,
      ordinal,
      kind,
      offer_id: kind === 'CSFLOAT_SEND' ? operation.offer_id : null,
      state,
      action: newest,
      reason: state === 'FAILED' ? (newest?.error ?? operation.error) : ownReason,
    });
    for (const older of actions.slice(0, -1)) work.bind(older, id);
  });
}

function deliveryState(kind: string, sent: StepState, operationState: string): StepState {
  const isOver = operationState === 'CANCELLED';
  if (kind === 'CSFLOAT_SEND') {
    if (operationState === 'DONE') return 'DONE';
    // That the offer was made does not say that the buyer has the item.
    if (!isOver && (sent === 'DONE' || sent === 'AWAITING_OBSERVATION')) {
      return 'AWAITING_OBSERVATION';
    }
  }
  const isOpen = sent === 'QUEUED' || sent === 'SENT' || sent === 'AWAITING_OBSERVATION';
  return isOver && isOpen && kind !== 'CSFLOAT_CANNOT_DELIVER' ? 'STOPPED' : sent;
}
