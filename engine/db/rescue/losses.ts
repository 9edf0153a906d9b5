import type { BuyOrderRequest } from '#shared/venues/steam-market.ts';
import { addAccount } from '../accounts.ts';
import type { RecordConnection } from '../connection.ts';
import { csfloatDeliveryStepKinds } from '../holdings/holders.ts';
import { openBuyOrder } from '../orders/requests.ts';
import { openStepStatesSql, sqlList } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';
import { citations, nameSql } from '../upkeep/deletions.ts';
import type { ActionRow } from '../work/actions.ts';
import { actionParams } from '../work/goals.ts';
import { endHop } from '../work/hop-ends.ts';
import { hopsOfMemberSql } from '../work/member-state.ts';
import type { StepRow } from '../work/steps.ts';
import type { Losses } from './copy.ts';
import { type Stopped, stopOpenWork } from './open-work.ts';

/** What tells of work under way. Where a row of these is gone, it may be one that was sent. */
const WORK: readonly string[] = [
  'command',
  'command_member',
  'work_step',
  'action',
  'attempt',
  'transfer_detail',
  'store_line',
  'venue_order',
  'desired_state',
];

export const mayLackWork = (tables: readonly string[]): boolean =>
  WORK.some((table) => tables.includes(table));

/** Taking something off the market twice does no harm, and a buyer who has paid waits for his item. */
const MAY_GO_OUT_TWICE: readonly string[] = [
  'DELIST',
  'BUY_ORDER_CANCEL',
  'CSFLOAT_CANCEL',
  'CSFLOAT_BUY_ORDER_CANCEL',
  'CSFLOAT_DELIVER',
];

const MAY_BE_OUT = 'A part of the record was lost, which may have told that this was sent';

/**
 * Settles what the lost rows leave behind, and answers what was stopped. What a venue can tell again
 * is read again from the beginning, and work that may be out is not sent anew.
 */
export function settleLosses(record: RecordConnection, losses: Losses): readonly Stopped[] {
  return record.transaction(() => {
    const now = record.now();
    for (const { id, steam_id64, account_name } of losses.accounts) {
      addAccount(record, id, steam_id64, account_name, now);
    }
    for (const { table, column } of citations(record)) standInForReads(record, table, column, now);
    record.statement(STAND_IN_FOR_DELIVERIES).run();
    record.statement(STAND_IN_FOR_COMMANDS).run(MAY_BE_OUT);
    record.statement(STAND_IN_FOR_ATTEMPTS).run();
    record.statement(STAND_IN_FOR_TRANSFERRED).run();
    const isWorkLost = mayLackWork([...losses.tables]);
    const stopped = isWorkLost ? stopOpenWork(record, MAY_BE_OUT, MAY_GO_OUT_TWICE) : [];
    if (isWorkLost) openLostRequests(record);
    dropDangling(record);
    if (isWorkLost) endUnprovable(record, now);
    if (isWorkLost) for (const hold of LEFT_HOLDING) record.statement(hold).run();
    record.statement(FORGET_CURSORS).run();
    record.statement(BEGIN_WALKS_ANEW).run();
    return stopped;
  });
}

/** A row outlives the read that proved it. That read is then one of which nothing else is known. */
function standInForReads(
  record: RecordConnection,
  table: string,
  column: string,
  now: string,
): void {
  const cited = nameSql(column);
  record
    .statement<[object]>(sql`
      INSERT OR IGNORE INTO observation
        (id, account_id, surface, started_at, finished_at, complete, error)
      SELECT lost.id, lost.account_id, 'lost', lost.at, lost.at, 0, 'Lost with a part of the record'
      FROM (
        SELECT ${cited} AS id, account_id, COALESCE((
          SELECT finished_at FROM observation AS earlier WHERE earlier.id < ${cited}
          ORDER BY earlier.id DESC LIMIT 1
        ), @now) AS at
        FROM ${nameSql(table)}
        WHERE ${cited} IS NOT NULL
          AND NOT EXISTS (SELECT 1 FROM observation AS read WHERE read.id = ${cited})
      ) AS lost
    `)
    .run({ now });
}

/** A buyer who has paid waits for his item, and by a command of another kind no press would send it. */
const STAND_IN_FOR_DELIVERIES = sql`
  INSERT INTO command (id, correlation_id, kind, state, created_at)
  SELECT command_id, command_id, 'CSFLOAT_DELIVER', 'ADMITTED', MIN(created_at)
  FROM work_step
  WHERE kind IN (${sqlList(csfloatDeliveryStepKinds)})
    AND NOT EXISTS (SELECT 1 FROM command WHERE id = work_step.command_id)
  GROUP BY command_id
`;

const STAND_IN_FOR_COMMANDS = sql`
  INSERT INTO command (id, correlation_id, kind, state, reject_reason, created_at)
  SELECT command_id, command_id,
    IIF(SUM(kind = 'SEND') > 0, 'ACCOUNT_TRANSFER', kind), 'STOPPED', ?, MIN(created_at)
  FROM work_step
  WHERE NOT EXISTS (SELECT 1 FROM command WHERE id = work_step.command_id)
  GROUP BY command_id
`;

const STAND_IN_FOR_ATTEMPTS = sql`
  INSERT INTO attempt (id, action_id, started_at)
  SELECT 'lost:' || id, id, updated_at FROM action
  WHERE state IN ('RUNNING', 'AWAITING_OBSERVATION')
    AND NOT EXISTS (SELECT 1 FROM attempt WHERE action_id = action.id)
`;

/** A send names all that it gives away. Without one item, its offer would be taken for another. */
const STAND_IN_FOR_TRANSFERRED = sql`
  INSERT OR IGNORE INTO command_member
    (command_id, account_id, local_id, quantity, destination, state, input_json)
  SELECT hop.command_id, hop.account_id, given.value ->> '$.localId', given.value ->> '$.quantity',
    action.params_json ->> '$.destinationAccountId', 'QUEUED', given.value
  FROM work_step AS hop JOIN action ON action.id = hop.action_id
  JOIN json_each(IIF(json_valid(action.params_json), action.params_json, '{}'), '$.give') AS given
  WHERE hop.kind = 'SEND' AND hop.state IN ${openStepStatesSql}
`;

const WITHOUT_ORDER = sql`
  SELECT * FROM action
  WHERE kind = 'CREATE_BUY_ORDER' AND state IN ('RUNNING', 'AWAITING_OBSERVATION')
    AND NOT EXISTS (
      SELECT 1 FROM venue_order WHERE account_id = action.account_id AND action_id = action.id
    )
`;

/** Without its row in the order book, no walk would tell what became of a buy order that was sent. */
function openLostRequests(record: RecordConnection): void {
  for (const action of record.statement<[], ActionRow>(WITHOUT_ORDER).all()) {
    const { request } = actionParams<{ request: BuyOrderRequest }>(record, action);
    openBuyOrder(record, action, request, action.created_at);
  }
}

const UNPROVABLE = sql`
  SELECT hop.* FROM work_step AS hop JOIN command ON command.id = hop.command_id
  WHERE command.state = 'STOPPED' AND command.reject_reason = ?
    AND hop.state IN ${openStepStatesSql}
    AND CASE hop.kind
      WHEN 'SEND' THEN hop.action_id IS NULL
        OR NOT EXISTS (SELECT 1 FROM transfer_detail WHERE step_id = hop.id)
      ELSE hop.action_id IS NULL AND hop.offer_id IS NULL
    END
`;

/**
 * A hop that was sent, and whose request is lost, would wait for its proof for ever. So would a transfer of
 * which nobody knows any more where it goes. Its trader can still cancel its offer on Steam.
 */
function endUnprovable(record: RecordConnection, now: string): void {
  for (const hop of record.statement<[string], StepRow>(UNPROVABLE).all(MAY_BE_OUT)) {
    // What was stopped reads as not sent, and the offer of a transfer may stand.
    const state = hop.kind === 'SEND' ? 'FAILED' : 'STOPPED';
    endHop(record, hop, { state, reason: MAY_BE_OUT }, now);
  }
}

// What is held for work of which nothing is left would be held for ever, and its items would read as queued.
// An order that no look has shown yet is found by the next one, if the venue has it.
const LEFT_HOLDING = [
  sql`DELETE FROM venue_order WHERE state = 'SUBMITTED' AND action_id IS NULL`,
  sql`
    UPDATE command_member AS m SET state = 'STOPPED'
    WHERE state = 'QUEUED' AND EXISTS (
      SELECT 1 FROM command AS c
      WHERE c.id = m.command_id AND c.state = 'STOPPED' AND NOT EXISTS (${hopsOfMemberSql})
    )
  `,
  sql`
    UPDATE item SET reserved_command = NULL
    WHERE reserved_command IS NOT NULL AND NOT EXISTS (
      SELECT 1 FROM work_step AS hop
      WHERE hop.command_id = item.reserved_command AND hop.account_id = item.account_id
        AND (hop.local_id = item.local_id OR hop.local_id IS NULL)
        AND hop.state IN ${openStepStatesSql}
    )
  `,
  sql`
    UPDATE reservation SET state = 'RELEASED'
    WHERE ref_kind <> 'STORE_PURCHASE' AND state IN ('ACTIVE', 'SUBMITTED_UNOBSERVED')
      AND NOT EXISTS (SELECT 1 FROM action WHERE action.id = ref_id)
      AND NOT EXISTS (
        SELECT 1 FROM venue_order AS held
        WHERE held.account_id = reservation.account_id AND ref_id IN (order_id, venue_order_id)
      )
  `,
];

// The revisions stay, as pages of a window may still carry them.
const FORGET_CURSORS = sql`DELETE FROM surface_state WHERE revision = 0`;
const BEGIN_WALKS_ANEW = sql`
  UPDATE surface_state SET cursor_json = NULL, covered_through = NULL, observation_id = NULL
`;

interface Dangling {
  table: string;
  rowid: number;
  fkid: number;
}

const FOREIGN_KEY = sql`SELECT "from" FROM pragma_foreign_key_list(?) WHERE id = ?`;

/** Whatever else names a lost row forgets it, or goes with it where it says nothing without. */
function dropDangling(record: RecordConnection): void {
  for (;;) {
    const dangling = record.raw.pragma('foreign_key_check') as Dangling[];
    if (dangling.length === 0) return;
    for (const { table, rowid, fkid } of dangling) {
      const key = record.statement<[string, number], string>(FOREIGN_KEY).pluck();
      if (forgets(record, table, rowid, key.all(table, fkid))) continue;
      record.statement<[number]>(sql`DELETE FROM ${nameSql(table)} WHERE rowid = ?`).run(rowid);
    }
  }
}

function forgets(
  record: RecordConnection,
  table: string,
  rowid: number,
  [column = '', ...more]: readonly string[],
): boolean {
  if (more.length > 0) return false;
  const change = sql`UPDATE ${nameSql(table)} SET ${nameSql(column)} = NULL WHERE rowid = ?`;
  try {
    record.statement<[number]>(change).run(rowid);
    return true;
  } catch {
    // The table takes no such row without it.
    return false;
  }
}
