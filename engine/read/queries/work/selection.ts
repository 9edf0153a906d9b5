import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { currentHopOrderSql, hopsOfMemberSql } from '#engine/db/work/member-state.ts';

// Every hop that can tell where a row stands: the open ones, and all of the commands to remember.
const HOPS = sql`
  hop AS MATERIALIZED (
    SELECT rowid AS number, command_id, account_id, local_id
    FROM work_step INDEXED BY work_step_account_state
    WHERE account_id IN (SELECT id FROM scope) AND state IN ${openStepStatesSql}
    UNION ALL
    SELECT rowid, command_id, account_id, local_id FROM work_step
    WHERE command_id IN (SELECT id FROM recent) AND account_id IN (SELECT id FROM scope)
      AND state NOT IN ${openStepStatesSql}
  )
`;

// This finds the members of many hops at once, where `hopsOfMemberSql` finds the hops of one member. A
// member stays QUEUED when its work is done, so one that has no hop yet is looked for in running commands.
const HOPS_OF_MEMBERS = sql`
  SELECT member.rowid AS member, hop.number AS hop
  FROM hop CROSS JOIN command_member AS member USING (command_id, account_id, local_id)
  UNION ALL
  SELECT member.rowid, hop.number
  FROM hop CROSS JOIN command ON command.id = hop.command_id
  CROSS JOIN command_member AS member USING (command_id, account_id)
  WHERE hop.local_id IS NULL AND command.kind = 'ACCOUNT_TRANSFER'
  UNION ALL
  SELECT rowid, NULL FROM command_member
  WHERE account_id IN (SELECT id FROM scope) AND state = 'PREPARED'
  UNION ALL
  SELECT m.rowid, NULL
  FROM command AS c CROSS JOIN command_member AS m ON m.command_id = c.id
  WHERE c.state IN ('ADMITTED', 'RUNNING') AND +m.state = 'QUEUED'
    AND +m.account_id IN (SELECT id FROM scope) AND NOT EXISTS (${hopsOfMemberSql})
  UNION ALL
  SELECT rowid, NULL FROM command_member
  WHERE command_id IN (SELECT id FROM recent) AND account_id IN (SELECT id FROM scope)
`;

// SQLite takes the other columns from the row that has the lowest place.
const PLACE = sql`MIN(IFNULL(${currentHopOrderSql(sql`s`)}, 3000000000)) AS place`;

/** What ended gives way to what is open, and first of all what went well. */
const ended = (failed: Sql, settled: Sql): Sql => sql`
  CASE WHEN ${failed} THEN 1 WHEN ${settled} THEN 2 ELSE 0 END AS ended
`;
const HOP_ENDED = sql`s.state NOT IN ${openStepStatesSql}`;

const MEMBERS = sql`
  SELECT m.rowid AS member, s.rowid AS hop, m.command_id AS command, m.local_id AS name,
    COALESCE(s.updated_at, c.created_at) AS updated,
    ${ended(sql`m.state = 'REJECTED' OR s.state = 'FAILED'`, sql`m.state = 'SOLD' OR ${HOP_ENDED}`)},
    ${PLACE}
  FROM (${HOPS_OF_MEMBERS}) AS candidate
  CROSS JOIN command_member AS m ON m.rowid = candidate.member
  CROSS JOIN command AS c ON c.id = m.command_id
  LEFT JOIN work_step AS s ON s.rowid = candidate.hop
  WHERE c.kind <> 'SELECTION' AND m.state <> 'STOPPED'
    AND (m.state IN ('PREPARED', 'QUEUED') OR c.id IN (SELECT id FROM recent))
  GROUP BY m.rowid
`;

const TARGETS = sql`
  SELECT NULL, s.rowid, s.command_id, COALESCE(s.local_id, s.id), s.updated_at,
    ${ended(sql`s.state = 'FAILED'`, HOP_ENDED)}, ${PLACE}
  FROM hop CROSS JOIN work_step AS s ON s.rowid = hop.number
  CROSS JOIN command AS c ON c.id = s.command_id
  WHERE c.kind <> 'SELECTION' AND c.state <> 'STOPPED'
    AND NOT EXISTS (SELECT 1 FROM command_member WHERE command_member.command_id = c.id)
    AND NOT (c.kind = 'CSFLOAT_DELIVER' AND EXISTS (
      SELECT 1 FROM csfloat_trade AS sale
      WHERE sale.account_id = s.account_id AND sale.trade_id = s.target_id
        AND sale.state_word IN ('failed', 'cancelled')
    ))
  GROUP BY s.command_id, s.account_id, COALESCE(s.local_id, s.target_id, s.id)
`;

/** The order in which rows of `picked` are shown: what was touched last comes first. */
export const latestWorkFirst = sql`updated DESC, command DESC, name DESC`;

/**
 * The list `picked`, for the WITH part of a query: by row numbers each member of a command with the
 * hop that it is at, or without members each target by its hop. That is all that is under way, and
 * what ended in the commands touched last and in those that failed lately. Where they are too many,
 * what ended gives way.
 *
 * It binds `@accounts`, the ids `@recent` and `@failed` of commands, and `@commands` and `@rows`, the
 * most to show.
 */
export const pickedWork: Sql = sql`
  scope AS MATERIALIZED (SELECT value AS id FROM json_each(@accounts)),
  failed AS MATERIALIZED (SELECT value AS id FROM json_each(@failed)),
  recent AS MATERIALIZED (SELECT value AS id FROM json_each(@recent) UNION SELECT id FROM failed),
  ${HOPS},
  work AS MATERIALIZED (${MEMBERS} UNION ALL ${TARGETS}),
  shown AS MATERIALIZED (
    SELECT command FROM work
    GROUP BY command ORDER BY MAX(updated) DESC, command DESC LIMIT @commands
  ),
  picked AS MATERIALIZED (
    SELECT * FROM work
    WHERE NOT ended OR command IN (SELECT command FROM shown) OR command IN (SELECT id FROM failed)
    ORDER BY ended, ${latestWorkFirst} LIMIT @rows
  )
`;
