import { type Sql, sql } from '#engine/db/sql.ts';

/** When walks first and last showed a row, and whether the last of them was whole. */
export function seenSql(row: Sql): Sql {
  return sql`
    (SELECT finished_at FROM observation WHERE id = ${row}.first_seen_obs) AS firstSeenAt,
    (SELECT finished_at FROM observation WHERE id = ${row}.last_seen_obs) AS observedAt,
    (SELECT complete FROM observation WHERE id = ${row}.last_seen_obs) AS observationComplete
  `;
}
