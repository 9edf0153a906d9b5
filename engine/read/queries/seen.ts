import { type Sql, sql } from '#engine/db/sql.ts';

/** When a walk first showed the row. */
export function firstSeenAtSql(row: Sql): Sql {
  return sql`(SELECT finished_at FROM observation WHERE id = ${row}.first_seen_obs)`;
}

/** When a walk last showed the row, and whether that walk was whole. */
export function lastSeenSql(row: Sql): Sql {
  return sql`
    (SELECT finished_at FROM observation WHERE id = ${row}.last_seen_obs) AS observedAt,
    IFNULL((SELECT complete FROM observation WHERE id = ${row}.last_seen_obs), 0)
      AS observationComplete
  `;
}
