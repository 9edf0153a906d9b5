import type { RecordConnection } from '../connection.ts';
import { openStepStatesSql } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';
import { stopCommand } from '../work/chain-ends.ts';
import { isTakenBackSql } from '../work/commands.ts';
import { suspendGoal } from '../work/goals.ts';

/** Of how many things that commands of a kind were to do nothing is sent any more. */
export interface Stopped {
  kind: string;
  count: number;
}

// What a person has stopped stays as it is, or nobody would take back what is out for it. One that stands
// in for a lost command is stopped already, and its hops are not.
const UNDER_WAY = sql`
  SELECT id FROM command
  WHERE NOT ${isTakenBackSql(sql`command`)}
    AND (state = 'STOPPED' OR kind NOT IN (SELECT value FROM json_each(?)))
    AND (
      state IN ('ADMITTED', 'RUNNING')
      OR id IN (SELECT command_id FROM work_step WHERE state IN ${openStepStatesSql})
    )
`;

const STOPPED = sql`
  SELECT command.kind, COUNT(*) AS count
  FROM json_each(?) AS stopped
  JOIN command ON command.id = stopped.value
  JOIN (
    SELECT command_id, account_id, local_id AS thing FROM command_member WHERE state = 'STOPPED'
    UNION
    SELECT command_id, account_id, COALESCE(local_id, id) FROM work_step WHERE state = 'STOPPED'
  ) AS unsent ON unsent.command_id = command.id
  GROUP BY command.kind ORDER BY count DESC
`;

const LISTING_GOALS = sql`
  SELECT id, account_id FROM desired_state
  WHERE target_kind = 'sell-listing' AND superseded_by IS NULL AND suspended_reason IS NULL
`;

/**
 * Lets the desk send nothing more of what was asked for, except by commands of the kinds that go on.
 * What is out is still wanted, and followed to its end. Answers what was not sent.
 */
export function stopOpenWork(
  record: RecordConnection,
  reason: string,
  goesOn: readonly string[] = [],
): readonly Stopped[] {
  return record.transaction(() => {
    const now = record.now();
    const ids = record.statement<[string], string>(UNDER_WAY).pluck().all(JSON.stringify(goesOn));
    for (const id of ids) stopCommand(record, id, now, reason);
    // Goals of older versions of the desk send by themselves, without a command.
    const goals = record.statement<[], { id: string; account_id: string }>(LISTING_GOALS).all();
    for (const { id, account_id } of goals) suspendGoal(record, account_id, id, reason, now);
    return record.statement<[string], Stopped>(STOPPED).all(JSON.stringify(ids));
  });
}
