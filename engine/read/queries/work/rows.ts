import { isConfirmedByEmailSql } from '#engine/db/confirmations/way.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { type ActionState, openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { AttemptRow } from '#engine/db/work/attempts.ts';
import { isTakenBackSql } from '#engine/db/work/commands.ts';
import {
  carryingActionIdSql,
  commandMemberStateSql,
  workReasonSql,
} from '#engine/db/work/member-state.ts';
import { type CommandTally, OPEN_WORK_LIMIT, type OpenWorkRow } from '#shared/answers/work.ts';
import { rowsOf } from '../query.ts';
import { failedCommands, recentCommandLimit, recentCommands } from './recent.ts';
import { latestWorkFirst, pickedWork } from './selection.ts';

export type ShownWork = Omit<
  OpenWorkRow,
  'retryAt' | 'attempt' | 'attemptLimit' | 'readsPausedUntil' | 'retryCause' | 'canStop'
>;

/** What the record says of a row of work, and by what its waits are told. */
export interface StoredWork extends ShownWork {
  resolution: ActionRow['resolution'];
  /** How often the carrying action was sent, and when its last answer asked to come again. */
  attempts: number;
  retryAfter: string | null;
  outcome: AttemptRow['outcome'];
  /** It asked the whole computer for patience, and did not merely put this off. */
  isPatienceAsked: 0 | 1;
  /** Until then Steam takes no new price for the listing. */
  repriceReadyAt: string | null;
  /** The storage unit that the hop moves an item into or out of. */
  casketId: string | null;
  /** Of the hop's own change, where it has one. */
  ownState: ActionState | null;
  /** Something is still to begin for the item behind this, or for a transfer: nobody has taken it back. */
  goesOn: 0 | 1;
}

// Steam refuses a new price outright while the listing rests. That is no attempt spent, nor is a
// change that a venue did not want to look at now.
const ATTEMPTS = sql`
  SELECT COUNT(*) FROM attempt
  WHERE attempt.action_id = a.id
    AND NOT (a.kind = 'UPDATE_SELL_LISTING_PRICE' AND attempt.outcome IS 'DEFINITIVELY_REJECTED')
    AND NOT (attempt.outcome IS 'AMBIGUOUS' AND attempt.retry_after IS NOT NULL)
`;

const ofLastAttempt = (value: Sql): Sql => sql`(
  SELECT ${value} FROM attempt WHERE attempt.action_id = a.id ORDER BY attempt.rowid DESC LIMIT 1
)`;

// Steam's words say why it put off a change. A refusal to listen has none.
const IS_PATIENCE_ASKED = sql`outcome <> 'AMBIGUOUS' OR came_to_nothing IS NOT NULL`;

// A change that never left, or came to nothing, has no hop that would tell why.
const CAME_TO_NOTHING = sql`
  SELECT came_to_nothing
  FROM attempt WHERE attempt.action_id = a.id AND s.state IN ${openStepStatesSql}
  ORDER BY attempt.rowid DESC LIMIT 1
`;

const REPRICE_READY = sql`
  SELECT told.reprice_ready_at
  FROM venue_order AS listing INDEXED BY order_venue_id
  JOIN steam_order AS told
    ON told.account_id = listing.account_id AND told.order_id = listing.order_id
  WHERE s.kind = 'EDIT_PRICE' AND listing.account_id = s.account_id AND listing.venue = 'steam'
    AND listing.venue_order_id = s.target_id
`;

const GOES_ON = sql`
  CASE
    WHEN s.state NOT IN ${openStepStatesSql} THEN 0
    WHEN c.kind = 'ACCOUNT_TRANSFER' THEN EXISTS (
      SELECT 1 FROM work_step AS send
      WHERE send.command_id = c.id AND send.account_id = s.account_id AND send.kind = 'SEND'
        AND send.state IN ${openStepStatesSql}
    ) AND NOT EXISTS (
      SELECT 1 FROM work_step AS cancel
      WHERE cancel.command_id = c.id AND cancel.account_id = s.account_id AND cancel.kind = 'CANCEL'
    )
    ELSE EXISTS (
      SELECT 1 FROM work_step AS later INDEXED BY work_step_account_local
      WHERE later.command_id = s.command_id AND later.account_id = s.account_id
        AND later.local_id = s.local_id AND later.ordinal > s.ordinal AND later.state = 'QUEUED'
    )
  END
`;

const NAME_OF_BUY_ORDER = sql`
  SELECT placed.hash_name FROM venue_order AS placed INDEXED BY order_venue_id
  WHERE placed.account_id = s.account_id AND placed.side = 'BUY'
    AND placed.venue_order_id = s.target_id AND placed.venue = CASE
      WHEN s.kind IN ('CSFLOAT_BUY_ORDER_EDIT', 'CSFLOAT_BUY_ORDER_CANCEL') THEN 'csfloat'
      WHEN s.kind = 'BUY_ORDER_CANCEL' THEN 'steam'
    END
`;

// An item that only the market has shown goes by the number of its listing.
const NAME_OF_LISTING = sql`
  SELECT listing.hash_name FROM venue_order AS listing INDEXED BY order_venue_id
  WHERE item.local_id IS NULL AND listing.account_id = s.account_id AND listing.venue = 'steam'
    AND listing.venue_order_id = s.local_id
`;

// Of the steps of a store purchase only the first says what is bought.
const NAME_OF_PURCHASE = sql`
  SELECT begun.params_json ->> '$.hashName' FROM work_step AS begun
  WHERE c.kind = 'STORE_PURCHASE' AND begun.id = c.id || ':STORE_INIT'
`;

// A stack has no item of its own, so its units say what it is made of.
const ofStack = (value: Sql): Sql => sql`
  IIF(m.stack_key IS NULL, NULL, (
    SELECT ${value} FROM item AS unit INDEXED BY item_group
    WHERE unit.account_id = m.account_id AND unit.group_key = m.stack_key
      AND unit.unit_kind = 'fungible'
  ))
`;
const STACK_KEY = sql`MAX(def_index) || '::' || MAX(quality) || ':' || MAX(kit)`;

const PICKED = sql`
  WITH ${pickedWork}
  SELECT command, member, hop, told.* FROM picked JOIN told USING (command)
  ORDER BY ${latestWorkFirst}
`;

type PickedWork = Omit<CommandTally, 'commandId'> & {
  command: string;
  member: number | null;
  hop: number | null;
  /** How many rows the command would have in all. */
  rows: number;
};

// A buy order is confirmed on the phone alone.
const IS_BY_EMAIL = sql`
  s.state IN ${openStepStatesSql} AND s.kind <> 'BUY_ORDER_CREATE'
    AND ${isConfirmedByEmailSql(sql`s.action_id`, sql`s.account_id`)}
`;

// What is still out for a command that the desk had to stop can be taken back like any other.
const COMMAND_STATE = sql`
  IIF(c.state = 'STOPPED' AND NOT ${isTakenBackSql(sql`c`)}, 'RUNNING', c.state)
`;

const ROWS = sql`
  SELECT c.id AS commandId, COALESCE(m.account_id, s.account_id) AS accountId,
    c.kind AS commandKind, ${COMMAND_STATE} AS commandState, c.authority, c.created_at AS submittedAt,
    COALESCE(m.local_id, s.local_id, s.id) AS memberId, ${commandMemberStateSql} AS memberState,
    s.deadline_at AS waitDeadline, COALESCE(m.quantity, 1) AS quantity,
    IIF(m.stack_key IS NULL, COALESCE(m.local_id, s.local_id), NULL) AS localId, m.stack_key AS stackKey,
    COALESCE(item.def_index, ${ofStack(sql`MAX(def_index)`)}, 0) AS defIndex,
    COALESCE(item.quality, ${ofStack(sql`MAX(quality)`)}, 0) AS quality,
    item.paint_index AS paintIndex,
    item.paint_wear AS paintWear, m.destination AS destinationCasketId,
    IIF(
      m.local_id IS NULL,
      COALESCE(s.params_json ->> '$.priceCents', s.params_json ->> '$.maxPriceCents'),
      m.price_receive_cents
    ) AS priceReceiveCents,
    m.input_json ->> '$.currency' AS currency,
    a.kind AS actionKind, a.state AS actionState,
    COALESCE(s.updated_at, c.created_at) AS updatedAt,
    COALESCE(${workReasonSql}, (${CAME_TO_NOTHING})) AS reason,
    COALESCE(${itemIdentitySql}, ${ofStack(STACK_KEY)}, '') AS matchKey,
    IIF(
      m.local_id IS NULL AND s.local_id IS NULL,
      COALESCE(s.params_json ->> '$.hashName', (${NAME_OF_BUY_ORDER}), (${NAME_OF_PURCHASE})),
      (${NAME_OF_LISTING})
    ) AS hashName,
    a.resolution, (${ATTEMPTS}) AS attempts, ${ofLastAttempt(sql`retry_after`)} AS retryAfter,
    ${ofLastAttempt(sql`outcome`)} AS outcome,
    IFNULL(${ofLastAttempt(IS_PATIENCE_ASKED)}, 0) AS isPatienceAsked,
    (${REPRICE_READY}) AS repriceReadyAt, s.params_json ->> '$.casketId' AS casketId,
    own.state AS ownState, (${GOES_ON}) AS goesOn,
    IIF(${IS_BY_EMAIL}, 'email', NULL) AS confirmBy
  FROM json_each(?) AS picked
  CROSS JOIN command AS c ON c.id = picked.value ->> 'command'
  LEFT JOIN command_member AS m ON m.rowid = picked.value ->> 'member'
  LEFT JOIN work_step AS s ON s.rowid = picked.value ->> 'hop'
  LEFT JOIN action AS own ON own.id = s.action_id
  LEFT JOIN action AS a ON a.id = ${carryingActionIdSql}
  LEFT JOIN item
    ON item.local_id = COALESCE(m.local_id, s.local_id)
      AND item.account_id = COALESCE(m.account_id, s.account_id)
  ORDER BY picked.key
`;

/** The work to show for those accounts, the latest first, with the counts of what has more to it. */
export function workRows(
  record: RecordConnection,
  accounts: readonly string[],
  now: string,
): { rows: StoredWork[]; tallies: CommandTally[] } {
  const picked = record.statement<[object], PickedWork>(PICKED).all({
    accounts: JSON.stringify(accounts),
    recent: JSON.stringify(recentCommands(record, accounts, now)),
    failed: JSON.stringify(failedCommands(record, accounts, now)),
    commands: recentCommandLimit,
    rows: OPEN_WORK_LIMIT,
  });
  const numbers = picked.map(({ command, member, hop }) => ({ command, member, hop }));
  return {
    rows: rowsOf(record, { sql: ROWS, params: [JSON.stringify(numbers)] }),
    tallies: talliesBeyond(picked),
  };
}

/** The counts of the commands that have more to them than rows, and of those left half done. */
function talliesBeyond(picked: readonly PickedWork[]): CommandTally[] {
  const shown = new Map<string, { first: PickedWork; rows: number }>();
  for (const row of picked) {
    const known = shown.get(row.command);
    if (known) known.rows += 1;
    else shown.set(row.command, { first: row, rows: 1 });
  }
  return [...shown.values()].flatMap(({ first, rows: answered }) => {
    const { command: commandId, member: _member, hop: _hop, rows, ...tally } = first;
    return rows > answered || tally.leftOut > 0 ? [{ commandId, ...tally }] : [];
  });
}
