import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';

const CANCEL_ATTEMPTED = sql`
  SELECT 1 FROM work_step AS hop INDEXED BY work_step_target
  JOIN attempt ON attempt.action_id = hop.action_id
  WHERE hop.account_id = ? AND hop.kind = ? AND hop.target_id = ?
    AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED' AND hop.state <> 'FAILED'
  LIMIT 1
`;

/** Whether a cancel of ours may have ended this order. One that was refused or came to nothing cannot. */
export function cancelAttempted(
  record: RecordConnection,
  accountId: string,
  kind: 'CSFLOAT_CANCEL' | 'CSFLOAT_BUY_ORDER_CANCEL',
  targetId: string,
): boolean {
  return record.statement(CANCEL_ATTEMPTED).get(accountId, kind, targetId) !== undefined;
}
