import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { openTransferSends } from '#engine/db/reads/transfer-sends.ts';
import {
  actionInFlightSql,
  finalStepStates,
  openStepStatesSql,
  sqlList,
} from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';

const ENDED_LATELY_MS = 60_000;

// A change may be out after its hop was stopped.
const WORK = sql`
  SELECT 1 FROM work_step INDEXED BY work_step_account_state
  WHERE account_id = @accountId AND state IN ${openStepStatesSql}
  UNION ALL
  SELECT 1 FROM action INDEXED BY action_in_flight
  WHERE account_id = @accountId AND ${actionInFlightSql}
  UNION ALL
  SELECT 1 FROM work_step INDEXED BY work_step_account_state
  WHERE account_id = @accountId AND state IN (${sqlList(finalStepStates)}) AND updated_at >= @since
  LIMIT 1
`;

/**
 * Whether nothing of an account is to be sent or proven, so that only news from a venue can change how
 * it stands. What has just ended may have stood in the way of something, such as the delist of a listing
 * at a wrong price.
 */
export function isAtRest(record: RecordConnection, accountId: string): boolean {
  const since = later(record.now(), -ENDED_LATELY_MS);
  return (
    record.statement<[object]>(WORK).get({ accountId, since }) === undefined &&
    openTransferSends(record, accountId).length === 0
  );
}
