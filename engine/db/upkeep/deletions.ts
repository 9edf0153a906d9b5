import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

interface Violation {
  table: string;
  rowid: number | null;
  parent: string;
  fkid: number;
}

/**
 * Runs `work` in one transaction with foreign keys switched off, so that rows can go in any order
 * and no cascade takes others along. When a row is left pointing at nothing, `dangling` names the
 * error, and all of it is taken back. What pointed at nothing before does not count.
 */
export function deleteUnchecked<Result>(
  record: RecordConnection,
  work: () => Result,
  dangling: (pairs: string[]) => Error,
): Result {
  const known = new Set(violations(record).map(textOf));
  record.raw.pragma('foreign_keys = OFF');
  try {
    return record.transaction(() => {
      const result = work();
      const left = violations(record).filter((violation) => !known.has(textOf(violation)));
      if (left.length === 0) return result;
      throw dangling([...new Set(left.map(({ table, parent }) => `${table} → ${parent}`))]);
    });
  } finally {
    record.raw.pragma('foreign_keys = ON');
  }
}

function violations(record: RecordConnection): Violation[] {
  return record.raw.pragma('foreign_key_check') as Violation[];
}

function textOf({ table, rowid, parent, fkid }: Violation): string {
  return `${table}:${rowid}:${parent}:${fkid}`;
}

/** The record's own word for a table or column, read from its schema, as SQL can name it. */
export function nameSql(name: string): Sql {
  return `"${name.replaceAll('"', '""')}"` as Sql;
}

const CITATIONS = sql`
  SELECT entry.name AS "table", cited."from" AS "column"
  FROM sqlite_schema AS entry
  JOIN pragma_foreign_key_list(entry.name) AS cited ON cited."table" = 'observation'
  WHERE entry.type = 'table' AND entry.name NOT GLOB 'sqlite_*'
  ORDER BY entry.name, cited."from"
`;

export interface Citation {
  table: string;
  column: string;
}

/** Every column that names the read which proved something. */
export function citations(record: RecordConnection): Citation[] {
  return record.statement<[], Citation>(CITATIONS).all();
}
