import type { TradingDatabase } from '#engine/db/database.ts';
import { type ItemRow, isTradeProtected } from '#engine/db/holdings/items.ts';
import { retrievalsUnderWay } from '#engine/db/holdings/slots.ts';
import type { Consent } from '#engine/db/holdings/use-guards.ts';
import { type ActionRow, setActionParams } from '#engine/db/work/actions.ts';
import { type ItemMove, misplaced, placeFor } from '#engine/db/work/place-for.ts';
import {
  actionPreconditions,
  INVENTORY_IS_FULL,
  mainInventoryCapacity,
  type Precondition,
  preconditionGrades,
  requirePreconditions,
} from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { executeMutation } from '#engine/kernel/executor/executor.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

/** What a move is about. The item may change while it waits, so its asset is looked up at the send. */
export interface MoveParams {
  casketId: string;
  /** What the person agreed to when the item was already promised to something. */
  consent?: readonly Consent[];
  /** The item comes out to be sold, so it must be free to sell. */
  forListing?: true;
}

export type MoveAction = ActionRow & { kind: ItemMove['kind'] };

export function isMove(action: ActionRow): action is MoveAction {
  return action.kind === 'STORE_IN_CASKET' || action.kind === 'RETRIEVE_FROM_CASKET';
}

/** Queues the storing of an item for a hop of a command. */
export function queueStoreStep(
  { database, now }: EngineContext,
  accountId: string,
  localId: string,
  casketId: string,
  stepId: string,
  consent: readonly Consent[] = [],
): ActionRow {
  const kind = 'STORE_IN_CASKET';
  const item = itemOf(database, accountId, localId);
  const place = placeFor({ kind, casketId }, item);
  if (place === 'gone' || place === 'elsewhere') throw new Error(misplaced(item));
  if (isTradeProtected(item, now())) {
    throw new Error('Trade-protected items cannot be stored');
  }
  const params: MoveParams = { casketId, ...(consent.length > 0 && { consent }) };
  return queue(database, kind, accountId, localId, stepId, params, now());
}

/** Queues the retrieving of an item for a hop of a command, out of whichever storage unit has it. */
export function queueRetrieveStep(
  { database, now }: EngineContext,
  accountId: string,
  localId: string,
  casketId: string,
  stepId: string,
  forListing = false,
): ActionRow {
  const kind = 'RETRIEVE_FROM_CASKET';
  const item = itemOf(database, accountId, localId);
  const place = placeFor({ kind, casketId }, item);
  if (place === 'gone') throw new Error(misplaced(item));
  if (place !== 'done' && database.countMainItems(accountId) >= mainInventoryCapacity) {
    throw new Error(INVENTORY_IS_FULL);
  }
  const params: MoveParams = {
    casketId: item.casket_id ?? casketId,
    ...(forListing && { forListing }),
  };
  return queue(database, kind, accountId, localId, stepId, params, now());
}

function itemOf(database: TradingDatabase, accountId: string, localId: string) {
  const item = database.itemByLocalId(accountId, localId);
  if (!item) throw new Error(`Unknown item ${localId}`);
  return item;
}

function queue(
  database: TradingDatabase,
  actionKind: ItemMove['kind'],
  accountId: string,
  localId: string,
  stepId: string,
  params: MoveParams,
  now: string,
): ActionRow {
  const resourceKey = `item:${localId}`;
  return database.enqueueAction({
    accountId,
    actionKind,
    targetId: localId,
    resourceKey,
    params,
    now,
    stepId,
  });
}

/** Sends a move. Ends as soon as the request is on its way; the answer follows. */
export async function sendMove(
  context: EngineContext,
  actionId: string,
): Promise<{ answer: Promise<MutationAnswer> }> {
  const { database, ports } = context;
  const action = database.requireAction(actionId);
  if (!isMove(action)) throw new Error('Not a casket action');
  const { account_id: accountId } = action;
  // Once now, so that a refusal comes at once, and once more when the budget has let it through.
  let move = requireMovable(context, action);
  const validate = () => {
    move = requireMovable(context, action);
  };
  const send = () => {
    const { casketId, assetId } = move;
    return action.kind === 'STORE_IN_CASKET'
      ? ports.gc.addToCasket(accountId, casketId, assetId)
      : ports.gc.removeFromCasket(accountId, casketId, assetId);
  };
  return executeMutation(context, action, send, { validate });
}

/** Answers what is to be moved, and the storage unit that it goes into or comes out of. */
function requireMovable(
  { database, now }: EngineContext,
  action: MoveAction,
): { casketId: string; assetId: string } {
  const { account_id: accountId, target_id: localId, kind } = action;
  const item = itemOf(database, accountId, localId);
  const params = aim(database, action, item);
  const { casketId, consent } = params;
  const words: Precondition[] = [...actionPreconditions[kind]];
  if (params.forListing || servesListing(database, action))
    words.push('market-lock', 'no-open-order');
  requirePreconditions(
    preconditionGrades(database, accountId, localId, words, now(), casketId, consent),
  );

  if (kind === 'RETRIEVE_FROM_CASKET') {
    const taken = database.countMainItems(accountId);
    if (taken >= mainInventoryCapacity) throw new Error(INVENTORY_IS_FULL);
    if (taken + retrievalsUnderWay(database, accountId, action.id) >= mainInventoryCapacity) {
      throw new Error('Your inventory has no room beside what is on its way out of storage');
    }
  }
  if (placeFor({ kind, casketId }, item) !== 'to-do' || item.asset_id === null) {
    throw new Error(misplaced(item));
  }
  return { casketId, assetId: item.asset_id };
}

/** What its owner has put into another storage unit meanwhile is fetched from there. */
function aim(database: TradingDatabase, action: MoveAction, item: ItemRow): MoveParams {
  const params = database.actionParams<MoveParams>(action);
  const place = placeFor({ kind: action.kind, casketId: params.casketId }, item);
  const isFetched = action.kind === 'RETRIEVE_FROM_CASKET' && place === 'elsewhere';
  if (!isFetched || item.casket_id === null) return params;
  const aimed = { ...params, casketId: item.casket_id };
  setActionParams(database, action.id, aimed);
  return aimed;
}

function servesListing(database: TradingDatabase, { desired_id }: ActionRow): boolean {
  return desired_id !== null && database.desiredState(desired_id)?.intent === 'LISTED_AT';
}
