import { listAccounts } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { isAtPhoneLimit } from '#engine/db/orders/phone-limit.ts';
import { sql } from '#engine/db/sql.ts';
import { FEW_ITEMS } from '#engine/db/work/members.ts';
import { isHopReachedSql } from '#engine/db/work/stages.ts';
import type { OpenWorkRow } from '#shared/answers/work.ts';

// Whoever has just had his turn is the last.
const LAST_TURN = sql`
  SELECT MAX(sent.updated_at) FROM work_step AS sent INDEXED BY work_step_account_state
  WHERE sent.account_id = of_bulk.account_id AND sent.state IN ('SENT', 'AWAITING_OBSERVATION')
`;

// Steam counts what this computer asks, so the bulks of all accounts take turns. So do those of one account,
// and each goes by the order of its items, with those at the end that were sent in vain. What is asked of a few
// items passes them all.
const PLACES = sql`
  WITH unsent AS MATERIALIZED (
    SELECT hop.command_id, hop.account_id, hop.local_id,
      ROW_NUMBER() OVER (
        PARTITION BY hop.account_id, hop.command_id ORDER BY hop.state = 'RETRYING', hop.local_id
      ) AS nth
    FROM work_step AS hop INDEXED BY work_step_account_state
    LEFT JOIN action ON action.id = hop.action_id
    WHERE hop.account_id IN (SELECT value FROM json_each(@accounts))
      AND hop.state IN ('QUEUED', 'RETRYING') AND hop.kind IN ('LIST', 'DELIST', 'EDIT_PRICE')
      AND IIF(action.id IS NULL, ${isHopReachedSql}, action.state = 'READY')
  ), of_bulk AS (
    SELECT *, ROW_NUMBER() OVER (PARTITION BY account_id ORDER BY nth, command_id) AS turn
    FROM unsent
    WHERE command_id IN (
      SELECT command_id FROM command_member
      WHERE command_id IN (SELECT command_id FROM unsent)
      GROUP BY command_id HAVING COUNT(*) > @few
    )
  )
  SELECT command_id AS commandId, account_id AS accountId, local_id AS memberId, turn,
    ROW_NUMBER() OVER (ORDER BY turn, (${LAST_TURN})) - 1 AS ahead
  FROM of_bulk
`;

type Unsent = Pick<OpenWorkRow, 'commandId' | 'accountId' | 'memberId'>;

interface Place {
  /** Among the changes of its account; the next is the first. */
  turn: number;
  /** So many changes of all accounts go to Steam before it. */
  ahead: number;
}

const keyOf = ({ commandId, accountId, memberId }: Unsent) =>
  `${commandId} ${accountId} ${memberId}`;

/** Where the unsent changes of bulks stand on their way to Steam. */
export function placesOnSteam(
  record: RecordConnection,
  now: string,
): (row: Unsent) => Place | undefined {
  const sending = listAccounts(record).filter(({ id }) => !isAtPhoneLimit(record, id, now));
  const found = record
    .statement<[object], Unsent & Place>(PLACES)
    .all({ accounts: JSON.stringify(sending.map(({ id }) => id)), few: FEW_ITEMS });
  const places = new Map(found.map((place) => [keyOf(place), place]));
  return (row) => places.get(keyOf(row));
}
