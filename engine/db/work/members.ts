import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import type { CommandProgress, RefusedMember } from '#shared/answers/commands.ts';
import { type CommandMemberRow, settleCommand } from './commands.ts';
import { commandMemberStateSql, currentHopJoinsSql, isMemberReplacedSql } from './member-state.ts';

const PREPARED = sql`
  SELECT * FROM command_member
  WHERE command_id = ? AND account_id = ? AND local_id > ? AND +state = 'PREPARED'
  ORDER BY local_id LIMIT ?
`;

/** The members that have no hops yet, from behind a local id. */
export function preparedMembers(
  record: RecordConnection,
  commandId: string,
  accountId: string,
  after: string,
  limit: number,
): CommandMemberRow[] {
  return record
    .statement<[string, string, string, number], CommandMemberRow>(PREPARED)
    .all(commandId, accountId, after, limit);
}

const END_PREPARED = sql`
  UPDATE command_member SET state = ? WHERE command_id = ? AND state = 'PREPARED'
  RETURNING account_id
`;

/** Ends the members that have no hops yet, and answers their accounts. */
export function endPreparedMembers(
  record: RecordConnection,
  commandId: string,
  state: 'REJECTED' | 'STOPPED',
): string[] {
  return record.transaction(() => {
    const ended = record.statement<[string, string], string>(END_PREPARED).pluck();
    const accounts = [...new Set(ended.all(state, commandId))];
    for (const accountId of accounts) touch(record, accountId, 'command_member');
    return accounts;
  });
}

// A member that an older version of the desk wrote may lack its terms.
const REJECT_MEMBER = sql`
  UPDATE command_member SET
    state = 'REJECTED', input_json = json_set(COALESCE(input_json, '{}'), '$.refusal', ?)
  WHERE command_id = ? AND account_id = ? AND local_id = ?
`;

/** Ends a member that can no longer be admitted, with the reason for the person who asked. */
export function rejectMember(
  record: RecordConnection,
  {
    command_id: commandId,
    account_id: accountId,
    local_id: localId,
  }: Pick<CommandMemberRow, 'command_id' | 'account_id' | 'local_id'>,
  reason: string,
): void {
  record.transaction(() => {
    record.statement(REJECT_MEMBER).run(reason, commandId, accountId, localId);
    touch(record, accountId, 'command_member');
    settleCommand(record, commandId);
  });
}

const REFUSED = sql`
  SELECT m.account_id AS accountId, m.local_id AS localId, m.quantity,
    COALESCE(m.input_json ->> '$.refusal', c.reject_reason, '') AS reason
  FROM command AS c JOIN command_member AS m ON m.command_id = c.id
  WHERE c.correlation_id = (SELECT correlation_id FROM command WHERE id = ?)
    AND m.state = 'REJECTED' AND NOT IFNULL(${isMemberReplacedSql}, FALSE)
  ORDER BY m.rowid
`;

/**
 * The members that a command was not taken on for, each with its reason, also once it was taken apart. Those
 * whose place a later request took are none of them: what was asked of them before must not be asked again.
 */
export function refusedMembers(record: RecordConnection, commandId: string): RefusedMember[] {
  return record.statement<[string], RefusedMember>(REFUSED).all(commandId);
}

const MEMBER_HAS_HOP = sql`
  SELECT 1 FROM work_step AS hop INDEXED BY work_step_account_local
  WHERE hop.account_id = member.account_id AND hop.local_id = member.local_id
    AND hop.command_id = member.command_id
`;

// What waits for proof was sent, and so keeps no command open. Should it fail, it says so then.
const FINISH = sql`
  UPDATE command SET state = CASE
    WHEN EXISTS (
      SELECT 1 FROM command_member AS member
      WHERE member.command_id = command.id AND (
        member.state = 'REJECTED'
        OR (member.state = 'QUEUED' AND EXISTS (${MEMBER_HAS_HOP} AND hop.state = 'FAILED'))
      )
    ) THEN 'PARTIAL'
    WHEN EXISTS (
      SELECT 1 FROM command_member AS member
      WHERE member.command_id = command.id AND member.state NOT IN ('STOPPED', 'SOLD') AND (
        member.state <> 'QUEUED' OR NOT EXISTS (${MEMBER_HAS_HOP})
        OR EXISTS (${MEMBER_HAS_HOP} AND hop.state IN ('QUEUED', 'SENT'))
      )
    ) THEN state
    ELSE 'COMPLETE' END
  WHERE id = ? AND state NOT IN ('STOPPED', 'REJECTED') AND kind <> 'ACCOUNT_TRANSFER'
`;

/** Says of a command what its members say: that all was sent, or that something will not be done. */
export function finishCommand(record: RecordConnection, commandId: string): void {
  record.statement(FINISH).run(commandId);
}

const SHOWN = sql`
  SELECT m.account_id AS accountId, m.local_id AS memberId, ${commandMemberStateSql} AS state,
    m.quantity
  FROM command AS c
  JOIN command_member AS m ON m.command_id = c.id
  ${currentHopJoinsSql}
  WHERE c.id = ?
`;

const FIRST_SHOWN = sql`${SHOWN} ORDER BY m.account_id, m.local_id LIMIT 100`;
const PROVEN = sql`SELECT COALESCE(SUM(quantity), 0) FROM (${SHOWN}) WHERE state = 'COMPLETE'`;

/** Where the first members stand, and how many units of all are proven. */
export function memberProgress(
  record: RecordConnection,
  commandId: string,
): Pick<CommandProgress, 'observedCompleted' | 'members'> {
  type Shown = CommandProgress['members'][number];
  return {
    observedCompleted: record.statement<[string], number>(PROVEN).pluck().get(commandId) ?? 0,
    members: record.statement<[string], Shown>(FIRST_SHOWN).all(commandId),
  };
}

/** With more items a command is a bulk, on however many accounts they are. */
export const FEW_ITEMS = 5;

const COUNT = sql`SELECT COUNT(*) FROM command_member WHERE command_id = ?`;

export function countMembers(record: RecordConnection, commandId: string): number {
  return record.statement<[string], number>(COUNT).pluck().get(commandId) ?? 0;
}
