import type { RecordConnection } from '#engine/db/connection.ts';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { StepRow } from '#engine/db/work/steps.ts';

const SAID_ABSENT = sql`
  SELECT hop.* FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN action ON action.id = hop.action_id
  WHERE hop.account_id = @accountId AND hop.state = 'FAILED' AND hop.updated_at > @since
    AND hop.kind = @kind AND action.error = @error
  ORDER BY hop.rowid DESC
`;

/** The hops of which the lists of CSFloat seemed to prove that nothing came of them, the latest first. */
export function saidAbsent(
  record: RecordConnection,
  about: { accountId: string; kind: StepKind; error: string; since: string },
): StepRow[] {
  return record.statement<[object], StepRow>(SAID_ABSENT).all(about);
}

const LATER_ORDERS = sql`
  SELECT * FROM work_step INDEXED BY work_step_target
  WHERE account_id = @account_id AND kind = @kind AND target_id = @target_id
    AND rowid > (SELECT rowid FROM work_step WHERE id = @id)
`;

/** The buy orders that were asked for later than this one, for the same kind of item. */
export function laterOrders(
  record: RecordConnection,
  { id, account_id, kind, target_id }: StepRow,
): StepRow[] {
  const asked = { id, account_id, kind, target_id };
  return record.statement<[object], StepRow>(LATER_ORDERS).all(asked);
}
