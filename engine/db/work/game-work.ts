import type { RecordConnection } from '#engine/db/connection.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';

// What an account is about to do in the game, and would suffer if it left now.

const OPEN_MOVES = sql`
  SELECT COUNT(*) AS count, MAX(updated_at) AS updatedAt
  FROM action INDEXED BY action_ready
  WHERE account_id = ? AND state IN ('READY', 'RUNNING', 'AWAITING_OBSERVATION')
    AND kind IN ('STORE_IN_CASKET', 'RETRIEVE_FROM_CASKET', 'RENAME_CASKET')
`;

/** Changes with each step that a move or a rename takes; null when none is open. */
export function openMovesMark(record: RecordConnection, accountId: string): string | null {
  const open = record
    .statement<[string], { count: number; updatedAt: string | null }>(OPEN_MOVES)
    .get(accountId);
  return open?.count ? `${open.count} ${open.updatedAt}` : null;
}

const BUYS = sql`
  SELECT 1 FROM work_step
  WHERE account_id = ? AND state IN ${openStepStatesSql}
    AND kind IN ('STORE_INIT', 'STORE_FINALIZE', 'STORE_CANCEL')
`;

/** Whether a purchase in the game's store is under way: its approval may come at any moment. */
export function isBuyingInGame(record: RecordConnection, accountId: string): boolean {
  return record.statement<[string]>(BUYS).get(accountId) !== undefined;
}
