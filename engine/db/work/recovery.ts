import { listAccounts } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { rejectPurchase } from '#engine/db/purchases/endings.ts';
import { openPurchases, wasPurchaseSent } from '#engine/db/purchases/purchases.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { isTakenBackSql, settleCommand } from './commands.ts';
import { refuse } from './mirror.ts';

const DELETE_UNCAPTURED = sql`DELETE FROM command WHERE kind = 'SELECTION' AND preparing = 1`;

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

// Only the request that made such a command sends it, and that request ended with its engine.
const NEVER_ATTEMPTED = sql`
  SELECT action.id
  FROM account
  CROSS JOIN action INDEXED BY action_ready ON action.account_id = account.id
  JOIN work_step ON work_step.action_id = action.id
  JOIN command ON command.id = work_step.command_id
  WHERE action.state = 'READY' AND command.kind IN ('DELIST', 'BUY_ORDER_CREATE', 'BUY_ORDER_CANCEL')
    AND action.resolution IS NULL
    AND NOT EXISTS (SELECT 1 FROM attempt WHERE attempt.action_id = action.id)
`;

// In older versions of the desk nothing ended a command on CSFloat with its last hop.
const NEVER_ENDED = sql`
  SELECT id FROM command
  WHERE state = 'ADMITTED' AND kind LIKE 'CSFLOAT%'
    AND EXISTS (SELECT 1 FROM work_step WHERE command_id = command.id)
`;

// An older version of the desk did not note on a listing that it was stopped before Steam had answered.
const NOTE_TAKEN_BACK = sql`
  UPDATE work_step SET params_json = json_set(params_json, '$.isTakenBack', json('true'))
  WHERE id IN (
    SELECT hop.id
    FROM account
    CROSS JOIN work_step AS hop INDEXED BY work_step_account_state
      ON hop.account_id = account.id AND hop.state IN ${openStepStatesSql}
    JOIN command ON command.id = hop.command_id
    WHERE hop.kind = 'LIST' AND ${isTakenBackSql(sql`command`)}
      AND (
        SELECT outcome IS NOT 'SUBMITTED' FROM attempt
        WHERE action_id = hop.action_id ORDER BY rowid DESC LIMIT 1
      )
  )
`;

const LEAVE_TO_RETRIES = sql`
  UPDATE action SET resolution = 'OBSERVED_NOT_APPLIED' WHERE id = ? AND state = 'READY'
`;

/** Has the desk send by itself what no request waits for, after its next start too. */
export function leaveToRetries(record: RecordConnection, actionId: string): void {
  record.statement(LEAVE_TO_RETRIES).run(actionId);
}

const NEVER_SENT = 'The desk stopped before this was sent; ask for it again';

/**
 * Puts in order what an earlier run left half done. A command whose members were still being
 * written never begins. What was being sent may have arrived, so a later look at the venue decides.
 */
export function recoverInterruptedActions(record: RecordConnection, now: string): void {
  record.transaction(() => {
    record.statement(DELETE_UNCAPTURED).run();
    record.statement(REJECT_UNPREPARED).run();
    const members = record.statement<[], string>(REJECT_MEMBERS).pluck().all() as string[];
    for (const accountId of new Set(members)) touch(record, accountId, 'command_member');
    for (const actionId of record.statement<[], string>(NEVER_ATTEMPTED).pluck().all()) {
      refuse(record, actionId, NEVER_SENT, now);
    }
    for (const id of record.statement<[], string>(NEVER_ENDED).pluck().all()) {
      settleCommand(record, id);
    }
    record.statement(NOTE_TAKEN_BACK).run();
    for (const { id } of listAccounts(record)) {
      for (const purchase of openPurchases(record, id)) {
        if (!wasPurchaseSent(record, purchase)) rejectPurchase(record, purchase, NEVER_SENT, now);
      }
    }
  });
  record.statement(AWAIT_INTERRUPTED).run(now);
}
