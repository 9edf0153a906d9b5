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

/** The rows of a query. The driver takes twice as long to name the columns of each row itself. */
export function rowsOf<Row>(record: RecordConnection, query: Query): Row[] {
  const { statement, columns, blank } = prepared(record, query.sql);
  return (statement.raw().all(...query.params) as unknown[][]).map((values) => {
    const row = { ...blank };
    for (let at = 0; at < columns.length; at += 1) row[columns[at] as string] = values[at];
    return row as Row;
  });
}

/** The first column of each row. */
export function valuesOf<Value>(record: RecordConnection, query: Query): Value[] {
  return prepared(record, query.sql)
    .statement.pluck()
    .all(...query.params) as Value[];
}

interface Prepared {
  statement: Statement;
  columns: string[];
  /** A row without values. Its copies all have one shape, which keeps them quick to use. */
  blank: Record<string, unknown>;
}

// Filters and orders make ever new texts. They are kept apart from the store's own statements,
// which they would push out.
const MOST_TEXTS = 200;
const preparedByRecord = new WeakMap<RecordConnection, Map<Sql, Prepared>>();

function prepared(record: RecordConnection, text: Sql): Prepared {
  const texts = preparedByRecord.get(record) ?? new Map<Sql, Prepared>();
  preparedByRecord.set(record, texts);
  let known = texts.get(text);
  if (known === undefined) {
    if (texts.size >= MOST_TEXTS) texts.clear();
    const statement = record.raw.prepare(text);
    const columns = statement.columns().map(({ name }) => name);
    known = { statement, columns, blank: Object.fromEntries(columns.map((name) => [name, null])) };
    texts.set(text, known);
  }
  return known;
}
