import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { openStepStatesSql, type StepKind, type StepState } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/** One hop of a command: one thing to do for one item or one thing at a venue. */
export interface StepRow {
  id: string;
  command_id: string;
  account_id: string;
  local_id: string | null;
  target_id: string | null;
  offer_id: string | null;
  ordinal: number;
  kind: StepKind;
  state: StepState;
  action_id: string | null;
  desired_id: string | null;
  reason: string | null;
  params_json: string | null;
  observation_id: number | null;
  deadline_at: string | null;
  created_at: string;
  updated_at: string;
}

export interface NewStep {
  id?: string;
  commandId: string;
  accountId: string;
  localId?: string | null;
  targetId?: string | null;
  offerId?: string | null;
  ordinal: number;
  kind: StepKind;
  desiredId?: string | null;
  reason?: string | null;
  params?: object | null;
  deadlineAt?: string | null;
  now: string;
}

const INSERT_STEP = sql`
  INSERT INTO work_step (
    id, command_id, account_id, local_id, target_id, offer_id, ordinal, kind, state,
    desired_id, reason, params_json, deadline_at, created_at, updated_at
  )
  VALUES (
    @id, @commandId, @accountId, @localId, @targetId, @offerId, @ordinal, @kind, 'QUEUED',
    @desiredId, @reason, @params, @deadlineAt, @now, @now
  )
  RETURNING *
`;

export function insertStep(record: RecordConnection, input: NewStep): StepRow {
  return record.transaction(() => {
    const hop = record.statement<[object], StepRow>(INSERT_STEP).get({
      id: input.id ?? randomUUID(),
      commandId: input.commandId,
      accountId: input.accountId,
      localId: input.localId ?? null,
      targetId: input.targetId ?? null,
      offerId: input.offerId ?? null,
      ordinal: input.ordinal,
      kind: input.kind,
      desiredId: input.desiredId ?? null,
      reason: input.reason ?? null,
      params: input.params == null ? null : JSON.stringify(input.params),
      deadlineAt: input.deadlineAt ?? null,
      now: input.now,
    }) as StepRow;
    touch(record, input.accountId, 'work');
    return hop;
  });
}

const STEP = sql`SELECT * FROM work_step WHERE id = ?`;

export function step(record: RecordConnection, id: string): StepRow | undefined {
  return record.statement<[string], StepRow>(STEP).get(id);
}

const STEPS = sql`
  SELECT * FROM work_step
  WHERE command_id = @commandId AND (@accountId IS NULL OR account_id = @accountId)
  ORDER BY account_id, ordinal, id
`;

export function steps(record: RecordConnection, commandId: string, accountId?: string): StepRow[] {
  return record
    .statement<[object], StepRow>(STEPS)
    .all({ commandId, accountId: accountId ?? null });
}

const STEP_OF_ACTION = sql`SELECT * FROM work_step WHERE action_id = ?`;

export function stepByAction(record: RecordConnection, actionId: string): StepRow | undefined {
  return record.statement<[string], StepRow>(STEP_OF_ACTION).get(actionId);
}

const STEPS_ABOUT_ITEM = sql`
  SELECT * FROM work_step INDEXED BY work_step_account_local
  WHERE account_id = ? AND local_id = ?
  ORDER BY created_at DESC, ordinal DESC
`;

export function stepsFor(record: RecordConnection, accountId: string, localId: string): StepRow[] {
  return record.statement<[string, string], StepRow>(STEPS_ABOUT_ITEM).all(accountId, localId);
}

// A command may have thousands of hops, an item only a few.
const CHAIN_OF_ITEM = sql`
  SELECT * FROM work_step INDEXED BY work_step_account_local
  WHERE command_id = ? AND account_id = ? AND local_id = ?
  ORDER BY ordinal, id
`;

const CHAIN_WITHOUT_ITEM = sql`
  SELECT * FROM work_step INDEXED BY work_step_command
  WHERE command_id = ? AND account_id = ? AND local_id IS NULL
  ORDER BY ordinal, id
`;

/** The chain of hops about one item of a command, or of those about none. */
export function hopsOf(
  record: RecordConnection,
  commandId: string,
  accountId: string,
  localId: string | null,
): StepRow[] {
  if (localId === null) {
    return record
      .statement<[string, string], StepRow>(CHAIN_WITHOUT_ITEM)
      .all(commandId, accountId);
  }
  return record
    .statement<[string, string, string], StepRow>(CHAIN_OF_ITEM)
    .all(commandId, accountId, localId);
}

/** The chain that a hop belongs to, the hop itself among it. */
export function hops(record: RecordConnection, hop: StepRow): StepRow[] {
  return hopsOf(record, hop.command_id, hop.account_id, hop.local_id);
}

const OPEN_STEPS = sql`
  SELECT work_step.*
  FROM work_step INDEXED BY work_step_account_state
  JOIN command ON command.id = work_step.command_id
  WHERE work_step.account_id = @accountId AND work_step.state IN ${openStepStatesSql}
    AND (@kinds IS NULL OR work_step.kind IN (SELECT value FROM json_each(@kinds)))
    AND (@commandKinds IS NULL OR command.kind IN (SELECT value FROM json_each(@commandKinds)))
  ORDER BY work_step.created_at, work_step.ordinal, work_step.id
`;

/** Where no kind is named, every kind is meant. */
const kindsOrAll = (kinds: readonly StepKind[]): string | null =>
  kinds.length === 0 ? null : JSON.stringify(kinds);

export function openSteps(
  record: RecordConnection,
  accountId: string,
  kinds: readonly StepKind[] = [],
): StepRow[] {
  return record
    .statement<[object], StepRow>(OPEN_STEPS)
    .all({ accountId, kinds: kindsOrAll(kinds), commandKinds: null });
}

/** The open hops of commands of some kinds. */
export function openStepsOf(
  record: RecordConnection,
  accountId: string,
  commandKinds: readonly string[],
  kinds: readonly StepKind[] = [],
): StepRow[] {
  if (commandKinds.length === 0) return [];
  return record
    .statement<[object], StepRow>(OPEN_STEPS)
    .all({ accountId, kinds: kindsOrAll(kinds), commandKinds: JSON.stringify(commandKinds) });
}

const OPEN_FOR_TARGET = sql`
  SELECT * FROM work_step INDEXED BY work_step_target
  WHERE account_id = ? AND kind = ? AND target_id = ? AND state IN ${openStepStatesSql}
  ORDER BY created_at, id
`;

export function openForTarget(
  record: RecordConnection,
  accountId: string,
  kind: StepKind,
  targetId: string,
): StepRow[] {
  return record
    .statement<[string, string, string], StepRow>(OPEN_FOR_TARGET)
    .all(accountId, kind, targetId);
}

const LAST_DONE_AT = sql`
  SELECT MAX(updated_at) AS at FROM work_step INDEXED BY work_step_target
  WHERE account_id = ? AND kind = ? AND target_id = ? AND state = 'DONE'
`;

export function lastDoneAt(
  record: RecordConnection,
  accountId: string,
  kind: StepKind,
  targetId: string,
): string | null {
  const last = record
    .statement<[string, string, string], { at: string | null }>(LAST_DONE_AT)
    .get(accountId, kind, targetId);
  return last?.at ?? null;
}

/** The terms a hop was admitted with. Who admitted it knows their shape. */
export function stepParams<Params = Record<string, unknown>>(hop: StepRow): Params | null {
  return hop.params_json === null ? null : JSON.parse(hop.params_json);
}

export type StepChanges = Partial<
  Omit<StepRow, 'id' | 'command_id' | 'account_id' | 'created_at' | 'updated_at'>
>;

const ASSIGNMENTS: Record<keyof StepChanges, Sql> = {
  local_id: sql`local_id = ?`,
  target_id: sql`target_id = ?`,
  offer_id: sql`offer_id = ?`,
  ordinal: sql`ordinal = ?`,
  kind: sql`kind = ?`,
  state: sql`state = ?`,
  action_id: sql`action_id = ?`,
  desired_id: sql`desired_id = ?`,
  reason: sql`reason = ?`,
  params_json: sql`params_json = ?`,
  observation_id: sql`observation_id = ?`,
  deadline_at: sql`deadline_at = ?`,
};

/** Sets the named columns and no others. */
export function updateStep(
  record: RecordConnection,
  id: string,
  fields: StepChanges,
  now: string,
): void {
  const columns = Object.keys(fields) as (keyof StepChanges)[];
  if (columns.length === 0) return;
  const assignments = columns.reduce(
    (text, column) => sql`${text}, ${ASSIGNMENTS[column]}`,
    sql`updated_at = ?`,
  );
  record.transaction(() => {
    const hop = record
      .statement<unknown[], { account_id: string }>(
        sql`UPDATE work_step SET ${assignments} WHERE id = ? RETURNING account_id`,
      )
      .get(now, ...columns.map((column) => fields[column] ?? null), id);
    if (hop !== undefined) touch(record, hop.account_id, 'work');
  });
}

/** Names the action that carries a hop. */
export function attachAction(
  record: RecordConnection,
  hopId: string,
  actionId: string,
  now: string,
): void {
  updateStep(record, hopId, { action_id: actionId }, now);
}

export function setStepState(
  record: RecordConnection,
  id: string,
  state: StepState,
  now: string,
  reason: string | null = null,
): void {
  updateStep(record, id, { state, reason }, now);
}

/**
 * Writes how a hop ended, by what an observation showed or by none. `endHop` does what follows from
 * it, except where a sale, a transfer or a purchase judges its hops together.
 */
export function settleStep(
  record: RecordConnection,
  id: string,
  state: StepState,
  observationId: number | null,
  now: string,
  reason: string | null = null,
): void {
  updateStep(record, id, { state, reason, observation_id: observationId }, now);
}
