import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';

const REJECT_UNPREPARED = sql`
  UPDATE command SET
    state = 'REJECTED', reject_reason = 'Preparation interrupted before admission', preparing = 0
  WHERE preparing = 1
`;

const REJECT_MEMBERS = sql`
  UPDATE command_member SET state = 'REJECTED'
  WHERE state = 'PREPARED' AND command_id IN (SELECT id FROM command WHERE state = 'REJECTED')
  RETURNING account_id
`;

const AWAIT_INTERRUPTED = sql`
  UPDATE action SET
    state = 'AWAITING_OBSERVATION', error = 'process-interrupted-before-outcome', updated_at = ?
  WHERE state = 'RUNNING'
`;

/**
 * Puts in order what an earlier run left half done. A command whose members were still being
 * written never begins. What was being sent may have arrived, so a later look at the venue decides.
 */
export function recoverInterruptedActions(record: RecordConnection, now: string): void {
  record.transaction(() => {
    record.statement(REJECT_UNPREPARED).run();
    const members = record.statement<[], string>(REJECT_MEMBERS).pluck().all() as string[];
    for (const accountId of new Set(members)) touch(record, accountId, 'command_member');
  });
  record.statement(AWAIT_INTERRUPTED).run(now);
}
