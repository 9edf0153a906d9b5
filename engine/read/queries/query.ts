import type { Statement } from 'better-sqlite3';
import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/** SQL text that was put together for one request, and the values of its placeholders. */
export interface Query {
  sql: Sql;
  params: readonly unknown[];
}

/** All of these conditions at once. */
export function allOf(conditions: readonly Query[]): Query {
  return {
    sql: conditions.reduce((text, condition) => sql`${text} AND (${condition.sql})`, sql`TRUE`),
    params: conditions.flatMap(({ params }) => params),
  };
}

export function rowsOf<Row>(record: RecordConnection, query: Query): Row[] {
  return prepared(record, query.sql)
    .pluck(false)
    .all(...query.params) as Row[];
}

/** The first column of each row. */
export function valuesOf<Value>(record: RecordConnection, query: Query): Value[] {
  return prepared(record, query.sql)
    .pluck()
    .all(...query.params) as Value[];
}

// Filters and orders make ever new texts. They are kept apart from the store's own statements,
// which they would push out.
const MOST_TEXTS = 200;
const statementsByRecord = new WeakMap<RecordConnection, Map<Sql, Statement>>();

function prepared(record: RecordConnection, text: Sql): Statement {
  const statements = statementsByRecord.get(record) ?? new Map<Sql, Statement>();
  statementsByRecord.set(record, statements);
  let statement = statements.get(text);
  if (statement === undefined) {
    if (statements.size >= MOST_TEXTS) statements.clear();
    statement = record.raw.prepare(text);
    statements.set(text, statement);
  }
  return statement;
}
