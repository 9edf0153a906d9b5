import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/**
 * Runs `work` in one transaction with foreign keys switched off, so that rows can go in any order,
 * no cascade takes others along, and no deletion searches every table for who names the row. If it
 * leaves rows pointing at nothing, it is taken back and fails with `Dangling`.
 */
export function withoutForeignKeys<Result>(
  record: RecordConnection,
  Dangling: new (pairs: string[]) => Error,
  work: () => Result,
): Result {
  // What pointed at nothing before is not this work's doing.
  const known = new Set(violations(record).map(foreignKeyRowText));
  record.raw.pragma('foreign_keys = OFF');
  try {
    return record.transaction(() => {
      const result = work();
      const pairs = violations(record)
        .filter((row) => !known.has(foreignKeyRowText(row)))
        .map(({ table, parent }) => `${table} → ${parent}`);
      if (pairs.length > 0) throw new Dangling([...new Set(pairs)]);
      return result;
    });
  } finally {
    record.raw.pragma('foreign_keys = ON');
  }
}

interface Violation {
  table: string;
  rowid: number | null;
  parent: string;
  fkid: number;
}

function violations(record: RecordConnection): Violation[] {
  return record.raw.pragma('foreign_key_check') as Violation[];
}

function foreignKeyRowText({ table, rowid, parent, fkid }: Violation): string {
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

interface Citation {
  table: string;
  column: string;
}

/** Every column that names the read which proved something. */
export function citations(record: RecordConnection): Citation[] {
  return record.statement<[], Citation>(CITATIONS).all();
}
