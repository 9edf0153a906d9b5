import type { TradingDatabase } from '#engine/db/database.ts';
import { isTradeProtected } from '#engine/db/holdings/items.ts';
import { retrievalsUnderWay } from '#engine/db/holdings/slots.ts';
import type { Consent } from '#engine/db/holdings/use-guards.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import {
  actionPreconditions,
  mainInventoryCapacity,
  type Precondition,
  preconditionGrades,
  requirePreconditions,
} from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { executeMutation } from '#engine/kernel/executor/executor.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

/** What a move is about. The asset is the one that was seen when the move was asked for. */
export interface MoveParams {
  casketId: string;
  assetId: string;
  /** What the person agreed to when the item was already promised to something. */
  consent?: readonly Consent[];
  /** The item comes out to be sold, so it must be free to sell. */
  forListing?: true;
}

type MoveKind = 'STORE_IN_CASKET' | 'RETRIEVE_FROM_CASKET';

export function isMove(action: ActionRow): action is ActionRow & { kind: MoveKind } {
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
  const item = itemOf(database, accountId, localId);
  if (item.location !== 'MAIN' || item.asset_id === null) {
    throw new Error('Item is not in main inventory');
  }
  if (isTradeProtected(item, now())) {
    throw new Error('Trade-protected items cannot be stored');
  }
  const params: MoveParams = {
    casketId,
    assetId: item.asset_id,
    ...(consent.length > 0 && { consent }),
  };
  return queue(database, 'STORE_IN_CASKET', accountId, localId, stepId, params, now());
}

/** Queues the retrieving of an item for a hop of a command. */
export function queueRetrieveStep(
  { database, now }: EngineContext,
  accountId: string,
  localId: string,
  casketId: string,
  stepId: string,
  forListing = false,
): ActionRow {
  const item = itemOf(database, accountId, localId);
  if (item.location !== 'CASKET' || item.asset_id === null) {
    throw new Error('Item is not in the casket');
  }
  if (database.countMainItems(accountId) >= mainInventoryCapacity) {
    throw new Error('Main inventory hard cap reached');
  }
  const params: MoveParams = {
    casketId,
    assetId: item.asset_id,
    ...(forListing && { forListing }),
  };
  return queue(database, 'RETRIEVE_FROM_CASKET', accountId, localId, stepId, params, now());
}

function itemOf(database: TradingDatabase, accountId: string, localId: string) {
  const item = database.itemByLocalId(accountId, localId);
  if (!item) throw new Error(`Unknown item ${localId}`);
  return item;
}

function queue(
  database: TradingDatabase,
  actionKind: MoveKind,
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
  const action = database.action(actionId);
  if (!action) throw new Error(`Unknown action ${actionId}`);
  if (!isMove(action)) throw new Error('Not a casket action');
  const { account_id: accountId, kind } = action;
  const { casketId, assetId } = database.actionParams<MoveParams>(action);
  const validate = () => requireMovable(context, action);
  // Once now, so that a refusal comes at once, and once more when the budget has let it through.
  validate();
  const send = () =>
    kind === 'STORE_IN_CASKET'
      ? ports.gc.addToCasket(accountId, casketId, assetId)
      : ports.gc.removeFromCasket(accountId, casketId, assetId);
  return executeMutation(context, action, send, { validate });
}

function requireMovable(
  { database, now }: EngineContext,
  action: ActionRow & { kind: MoveKind },
): void {
  const { account_id: accountId, target_id: localId, kind } = action;
  const params = database.actionParams<MoveParams>(action);
  const { casketId, assetId, consent } = params;
  const words: Precondition[] = [...actionPreconditions[kind]];
  if (params.forListing || servesListing(database, action))
    words.push('market-lock', 'no-open-order');
  requirePreconditions(
    preconditionGrades(database, accountId, localId, words, now(), casketId, consent),
  );

  if (kind === 'RETRIEVE_FROM_CASKET') {
    const taken =
      database.countMainItems(accountId) + retrievalsUnderWay(database, accountId, action.id);
    if (taken >= mainInventoryCapacity) {
      throw new Error('Main inventory capacity is reserved by pending retrievals');
    }
  }
  const item = database.itemByLocalId(accountId, localId);
  const isThere = kind === 'STORE_IN_CASKET' || item?.casket_id === casketId;
  if (item?.asset_id !== assetId || !isThere) {
    throw new Error('Casket action no longer matches the observed item');
  }
}

function servesListing(database: TradingDatabase, { desired_id }: ActionRow): boolean {
  return desired_id !== null && database.desiredState(desired_id)?.intent === 'LISTED_AT';
}
