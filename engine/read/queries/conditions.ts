import { sql } from '#engine/db/sql.ts';
import type { Query } from './paging.ts';

/** All of these conditions at once. */
export function allOf(conditions: readonly Query[]): Query {
  return {
    sql: conditions.reduce((text, condition) => sql`${text} AND (${condition.sql})`, sql`TRUE`),
    params: conditions.flatMap(({ params }) => params),
  };
}
