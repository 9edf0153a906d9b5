import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import {
  type Authority,
  type CommandState,
  type MemberState,
  openStepStatesSql,
} from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { step } from './steps.ts';

/** What a person or a strategy submitted at once. */
export interface CommandRow {
  id: string;
  /** The same for all parts of a command that was taken apart. */
  correlation_id: string;
  kind: string;
  state: CommandState;
  reject_reason: string | null;
  created_at: string;
  /** 1 while its members are still being written. */
  preparing: 0 | 1;
  manifest_token: string | null;
  observed_completed: number;
  revision: number;
  filter_json: string | null;
  authority: Authority;
}

type CommandDefaults =
  'preparing' | 'manifest_token' | 'observed_completed' | 'revision' | 'filter_json' | 'authority';

type NewCommand = Omit<CommandRow, CommandDefaults> & Partial<Pick<CommandRow, CommandDefaults>>;

const INSERT_COMMAND = sql`
  INSERT INTO command (
    id, correlation_id, kind, state, reject_reason, created_at, preparing, manifest_token,
    observed_completed, revision, filter_json, authority
  )
  VALUES (
    @id, @correlation_id, @kind, @state, @reject_reason, @created_at, @preparing, @manifest_token,
    @observed_completed, @revision, @filter_json, @authority
  )
`;

export function insertCommand(record: RecordConnection, row: NewCommand): void {
  record.statement<[object]>(INSERT_COMMAND).run({
    ...row,
    preparing: row.preparing ?? 0,
    manifest_token: row.manifest_token ?? null,
    observed_completed: row.observed_completed ?? 0,
    revision: row.revision ?? 1,
    filter_json: row.filter_json ?? null,
    authority: row.authority ?? 'HUMAN',
  });
}

/** Makes sure that the command exists. One that is there keeps its kind and state. */
export function adoptCommand(
  record: RecordConnection,
  id: string,
  kind: string,
  now: string,
  authority: Authority = 'HUMAN',
): void {
  if (command(record, id) !== undefined) return;
  insertCommand(record, {
    id,
    correlation_id: randomUUID(),
    kind,
    state: 'ADMITTED',
    reject_reason: null,
    created_at: now,
    authority,
  });
}

const COMMAND = sql`SELECT * FROM command WHERE id = ?`;

export function command(record: RecordConnection, id: string): CommandRow | undefined {
  return record.statement<[string], CommandRow>(COMMAND).get(id);
}

/** Whether the command of an action's hop, if it has one, was stopped. It sends nothing more. */
export function isOfStoppedCommand(record: RecordConnection, hopId: string | null): boolean {
  const hop = hopId === null ? undefined : step(record, hopId);
  return hop !== undefined && command(record, hop.command_id)?.state === 'STOPPED';
}

/**
 * Whether a person stopped the command, and wants what is out for it undone. One that the desk itself
 * had to stop has a reason, and what is out for it is still wanted.
 */
export const isTakenBackSql = (command: Sql): Sql =>
  sql`(${command}.state = 'STOPPED' AND ${command}.reject_reason IS NULL)`;

const TAKEN_BACK = sql`SELECT 1 FROM command WHERE id = ? AND ${isTakenBackSql(sql`command`)}`;

export function isTakenBack(record: RecordConnection, commandId: string): boolean {
  return record.statement(TAKEN_BACK).get(commandId) !== undefined;
}

// A command that was ended is no longer being prepared, or the next start would reject it for that.
const SET_COMMAND_STATE = sql`
  UPDATE command SET
    state = @state,
    reject_reason = IIF(@state = 'STOPPED', @reason, COALESCE(@reason, reject_reason)),
    preparing = IIF(@state IN ('STOPPED', 'REJECTED'), 0, preparing)
  WHERE id = @id
`;

/** Without a reason, an earlier one stays, unless a person stops what the desk had stopped. */
export function setCommandState(
  record: RecordConnection,
  id: string,
  state: CommandState,
  reason?: string | null,
): void {
  record.statement<[object]>(SET_COMMAND_STATE).run({ id, state, reason: reason ?? null });
}

// A member still PREPARED has no hops yet: its account's part of the command has not begun. While a long
// command is being written, others are still to come.
// This is asked after every hop, and hops end in their order: from the back an open one is found at
// once, however many thousands are done.
const SETTLE_COMMAND = sql`
  UPDATE command SET state = CASE
    WHEN EXISTS (SELECT 1 FROM work_step WHERE command_id = command.id AND state = 'FAILED')
      OR EXISTS (SELECT 1 FROM command_member WHERE command_id = command.id AND state = 'REJECTED')
    THEN 'PARTIAL' ELSE 'COMPLETE' END
  WHERE id = ? AND state IN ('ADMITTED', 'RUNNING') AND NOT preparing
    AND (
      SELECT 1 FROM work_step INDEXED BY work_step_command
      WHERE command_id = command.id AND work_step.state IN ${openStepStatesSql}
      ORDER BY ordinal DESC, work_step.rowid DESC LIMIT 1
    ) IS NULL
    AND NOT EXISTS (
      SELECT 1 FROM command_member
      WHERE command_id = command.id AND command_member.state = 'PREPARED'
    )
`;

/** Ends a running command once nothing of it is left to do. */
export function settleCommand(record: RecordConnection, id: string): void {
  record.statement<[string]>(SETTLE_COMMAND).run(id);
}

const NO_LONGER_COMPLETE = sql`
  UPDATE command SET state = 'PARTIAL' WHERE id = ? AND state = 'COMPLETE'
`;

/** A command is complete once all of it was sent, so a hop may still fail afterwards. */
export function noteLateFailure(record: RecordConnection, id: string): void {
  record.statement<[string]>(NO_LONGER_COMPLETE).run(id);
}

/** One holding that a command is about, with the terms it was admitted with. */
export interface CommandMemberRow {
  command_id: string;
  account_id: string;
  /** An item; before a stack is taken apart, the stack's key. */
  local_id: string;
  stack_key: string | null;
  quantity: number;
  destination: string | null;
  price_receive_cents: number | null;
  state: MemberState;
  input_json: string | null;
}

export type NewCommandMember = Omit<CommandMemberRow, 'input_json'> & {
  input_json?: string | null;
};

const INSERT_MEMBER = sql`
  INSERT INTO command_member (
    command_id, account_id, local_id, stack_key, quantity, destination, price_receive_cents,
    state, input_json
  )
  VALUES (
    @command_id, @account_id, @local_id, @stack_key, @quantity, @destination,
    @price_receive_cents, @state, @input_json
  )
`;

export function insertCommandMember(record: RecordConnection, row: NewCommandMember): void {
  insertCommandMembers(record, [row]);
}

export function insertCommandMembers(
  record: RecordConnection,
  rows: readonly NewCommandMember[],
): void {
  record.transaction(() => {
    const insert = record.statement<[object]>(INSERT_MEMBER);
    for (const row of rows) insert.run({ input_json: null, ...row });
    for (const accountId of new Set(rows.map((row) => row.account_id))) {
      touch(record, accountId, 'command_member');
    }
  });
}

const MEMBERS = sql`
  SELECT command_member.*, (
    SELECT work_step.action_id FROM work_step INDEXED BY work_step_account_local
    WHERE work_step.command_id = command_member.command_id
      AND work_step.account_id = command_member.account_id
      AND work_step.local_id = command_member.local_id
      AND work_step.action_id IS NOT NULL
    ORDER BY work_step.ordinal DESC LIMIT 1
  ) AS action_id
  FROM command_member
  WHERE command_member.command_id = ?
  ORDER BY command_member.rowid
`;

/** The members as they were written, each with the latest action that was made for it. */
export function commandMembers(
  record: RecordConnection,
  commandId: string,
): (CommandMemberRow & { action_id: string | null })[] {
  return record
    .statement<[string], CommandMemberRow & { action_id: string | null }>(MEMBERS)
    .all(commandId);
}

const SET_MEMBER_STATE = sql`
  UPDATE command_member SET state = ? WHERE command_id = ? AND account_id = ? AND local_id = ?
`;

export function setCommandMember(
  record: RecordConnection,
  commandId: string,
  accountId: string,
  localId: string,
  { state }: { state: MemberState },
): void {
  record.transaction(() => {
    record.statement(SET_MEMBER_STATE).run(state, commandId, accountId, localId);
    touch(record, accountId, 'command_member');
  });
}
