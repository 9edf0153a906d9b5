import type { ActionRow } from '#engine/db/work/actions.ts';
import {
  actionPreconditions,
  preconditionGrades,
  requirePreconditions,
} from '#engine/db/work/preconditions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';

const storageUnitNameMaxChars = 20;

export interface RenameParams {
  casketId: string;
  name: string;
  previousLabel: string | null;
}

/** Why the game would not take the name; null when it would. */
export function validateStorageUnitName(name: string): string | null {
  if (name !== name.trim()) return 'A storage unit name cannot start or end with whitespace';
  if (name === '') return 'A storage unit name cannot be empty';
  // An emoji is one character, though the text counts it twice.
  const { length } = [...name];
  if (length > storageUnitNameMaxChars) {
    return `A storage unit name is at most ${storageUnitNameMaxChars} characters; this one is ${length}`;
  }
  if (/[\p{Cc}\p{Cf}]/u.test(name)) return 'A storage unit name cannot contain control characters';
  return null;
}

export function queueRename(
  { database, now }: EngineContext,
  accountId: string,
  casketId: string,
  wanted: string,
): ActionRow {
  const name = wanted.trim();
  const refusal = validateStorageUnitName(name);
  if (refusal) throw new Error(refusal);
  const unit = database.storageUnit(accountId, casketId);
  if (!unit) throw new Error(`Unknown storage unit ${casketId}`);
  if (unit.label === name) throw new Error('The storage unit already has that name');
  const params: RenameParams = { casketId, name, previousLabel: unit.label };
  return database.createDesiredAction({
    accountId,
    targetKind: 'casket-label',
    targetId: casketId,
    intent: 'LABELLED',
    params,
    commandId: null,
    now: now(),
    actionKind: 'RENAME_CASKET',
    resourceKey: `casket:${accountId}:${casketId}`,
  });
}

/** Sends a rename and waits for the game's answer. */
export function sendRename(context: EngineContext, action: ActionRow): Promise<MutationAnswer> {
  const { database, ports, now } = context;
  const { account_id: accountId } = action;
  const { casketId, name } = database.actionParams<RenameParams>(action);
  const words = actionPreconditions.RENAME_CASKET;
  const validate = () =>
    requirePreconditions(preconditionGrades(database, accountId, casketId, words, now(), casketId));
  return runMutation(context, action, () => ports.gc.nameItem(accountId, casketId, name), {
    validate,
  });
}
