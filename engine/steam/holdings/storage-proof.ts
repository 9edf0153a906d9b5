import { storageUnitLabelled } from '#engine/db/holdings/storage-units.ts';
import { later } from '#engine/db/instants.ts';
import { mainInventoryRef, scopeKey, storageUnitsRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { suspendDriftedGoals } from '#engine/db/work/drift.ts';
import {
  actionAnsweredAt,
  casketRef,
  evidenceGrade,
  locationGrade,
  mayShowChange,
  wouldShowChange,
} from '#engine/db/work/evidence.ts';
import { looksForMissing } from '#engine/db/work/missing.ts';
import { recordNotApplied } from '#engine/db/work/not-applied.ts';
import { misplaced, placeFor } from '#engine/db/work/place-for.ts';
import { resendPlanOf } from '#engine/db/work/resend.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { ProofNeeds } from '#engine/kernel/refresh/demand.ts';
import { isMove, type MoveAction, type MoveParams } from './storage-moves.ts';
import type { RenameParams } from './storage-names.ts';

const TOLD_LATE_MS = 3 * 60_000;

/** The looks that can tell whether the game did what an action asked for. */
export function proofOf({ database }: EngineContext, action: ActionRow): ProofNeeds {
  const startedAfter = actionAnsweredAt(database, action);
  if (action.kind === 'RENAME_CASKET') {
    return { kind: 'walks', walks: [{ ref: storageUnitsRef, startedAfter }] };
  }
  if (!isMove(action)) return { kind: 'none' };
  const { casketId } = database.actionParams<MoveParams>(action);
  const item = database.itemByLocalId(action.account_id, action.target_id);
  const isMissing = item?.location === 'MISSING';
  const refs = new Map(
    [
      mainInventoryRef,
      casketRef(casketId),
      ...(isMissing ? looksForMissing(database, item, casketId) : []),
    ].map((ref) => [scopeKey(ref), ref]),
  );
  return { kind: 'walks', walks: [...refs.values()].map((ref) => ({ ref, startedAfter })) };
}

const KINDS = ['STORE_IN_CASKET', 'RETRIEVE_FROM_CASKET', 'RENAME_CASKET'];

/** Judges the moves and renames that wait for proof: of the named items, or of all. */
export function judgeStorage(
  context: EngineContext,
  accountId: string,
  itemIds: readonly string[] | undefined,
  resend: (actionId: string) => void,
): void {
  const { database } = context;
  const waiting = itemIds
    ? database.awaitingActionsAbout(accountId, itemIds)
    : database.awaitingActionsOfKinds(accountId, KINDS);
  for (const action of waiting) {
    if (isMove(action)) judgeMove(context, action);
    else if (action.kind === 'RENAME_CASKET') judgeRename(context, action, resend);
  }
  suspendDriftedGoals(database, accountId);
}

function judgeMove({ database, now }: EngineContext, action: MoveAction): void {
  const { account_id: accountId, id, target_id: localId, kind } = action;
  const { casketId } = database.actionParams<MoveParams>(action);
  const isStore = kind === 'STORE_IN_CASKET';
  const at = now();
  const item = database.itemByLocalId(accountId, localId);
  const place = placeFor({ kind, casketId }, item);
  if (place === 'done') {
    const wanted = isStore ? 'CASKET' : 'MAIN';
    const proof = locationGrade(database, accountId, localId, wanted, at, action);
    if (proof.grade !== 'SATISFIED') return;
    database.resolveAction(action, proof.observationId, true, at);
    database.releaseSlot(accountId, id, !isStore);
    return;
  }

  const outside = evidenceGrade(database, accountId, mainInventoryRef, at, true, action);
  // Into a storage unit that is gone nobody can look, and nothing lies in it.
  const isUnitGone = database.storageUnit(accountId, casketId)?.state === 'DISABLED';
  const inside = isUnitGone
    ? outside
    : evidenceGrade(database, accountId, casketRef(casketId), at, true, action);
  if (inside.grade !== 'SATISFIED' || outside.grade !== 'SATISFIED' || item === undefined) return;
  const { observationId } = inside;
  const areBegunAfter = (ms: number) => {
    const atLeast = later(actionAnsweredAt(database, action), ms);
    return inside.value.started_at >= atLeast && outside.value.started_at >= atLeast;
  };
  if (place === 'to-do') {
    // The game may make a move at once and tell it minutes late. To send it again does no harm, but
    // the last one is not given up before that.
    const isLast = resendPlanOf(database, action).kind === 'exhausted';
    if (isLast && !areBegunAfter(TOLD_LATE_MS)) return;
    const keptIn = isStore ? 'your inventory' : 'the storage unit';
    recordNotApplied(database, action, observationId, `Steam kept it in ${keptIn}`);
  } else if (place === 'elsewhere' && !isStore) {
    const what = 'It was put into another storage unit';
    recordNotApplied(database, action, observationId, what);
  } else {
    // Until the game has told of a move that it made, the item is in neither place.
    const mayBeElsewhere = place === 'gone' && looksForMissing(database, item, casketId).length > 0;
    if (!areBegunAfter(TOLD_LATE_MS) || mayBeElsewhere) return;
    database.failActionOnObservation(id, observationId, misplaced(item), at);
  }
  database.releaseSlot(accountId, id, false);
}

function judgeRename(
  { database, now }: EngineContext,
  action: ActionRow,
  resend: (actionId: string) => void,
): void {
  const { account_id: accountId } = action;
  const { casketId, name, previousLabel } = database.actionParams<RenameParams>(action);
  const known = database.storageUnit(accountId, casketId);
  // With its first name a storage unit may come back under another id.
  const isRenewed = known?.state === 'DISABLED' && previousLabel === null;
  const unit = isRenewed ? storageUnitLabelled(database, accountId, name) : known;
  const seen = database.observation(accountId, unit?.label_obs);
  if (!unit || !seen || !mayShowChange(database, action, seen)) return;
  if (unit.label === name) {
    database.resolveAction(action, seen.id, true, now());
  } else if (unit.label !== previousLabel) {
    database.resolveAction(action, seen.id, false, now());
    const reason = 'Storage unit was renamed outside this app; review before renaming it again';
    database.suspendGoal(accountId, database.goalOf(action), reason, now());
  } else if (seen.surface === 'gc-storage-units' && wouldShowChange(database, action, seen)) {
    // An event with the old name may be older than the rename.
    const plan = recordNotApplied(database, action, seen.id, 'Steam kept the old name', {
      exhaustedReason: 'Steam did not take the new name twice; check the name before trying again',
    });
    if (plan.kind === 'again') resend(action.id);
  }
}
