import type { Database } from 'better-sqlite3';
import { splitSchema } from './objects.ts';
import { formsOf36 } from './upgrades/forms-of-36.ts';

// What the steps of an upgrade do to a table. Names and declarations are written in those steps;
// nothing that comes from outside reaches them.

export function tableExists(raw: Database, name: string): boolean {
  return (
    raw.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(name) !==
    undefined
  );
}

export function columnExists(raw: Database, table: string, column: string): boolean {
  return (
    raw.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !==
    undefined
  );
}

/** Appends the column, unless the table lacks altogether or already has it. */
export function addColumnIfMissing(
  raw: Database,
  table: string,
  column: string,
  declaration: string,
): void {
  if (!tableExists(raw, table) || columnExists(raw, table, column)) return;
  raw.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`);
}

/** A column kept under its name, or a new one with the expression over the old table that fills it. */
export type CopiedColumn = string | readonly [column: string, from: string];

/**
 * Gives a table a new form and carries its rows over. A `marker` is text that only the new form
 * holds: where it is found, the table is left alone.
 */
export function rebuildTable(
  raw: Database,
  table: string,
  form: string,
  marker: string | null,
  columns: readonly CopiedColumn[],
): void {
  const present = raw
    .prepare<[string], string>("SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?")
    .pluck()
    .get(table);
  if (present === undefined || (marker !== null && present.includes(marker))) return;
  const scratch = `${table}_v29`;
  const targets = columns.map((column) => (typeof column === 'string' ? column : column[0]));
  const sources = columns.map((column) => (typeof column === 'string' ? column : column[1]));
  raw.exec(`DROP TABLE IF EXISTS ${scratch}`);
  raw.exec(form.replace(`CREATE TABLE IF NOT EXISTS ${table} `, `CREATE TABLE ${scratch} `));
  // Row numbers tell which row came first, and by them a reference that was dangling before the
  // upgrade is recognised after it.
  raw.exec(`
    INSERT INTO ${scratch} (rowid, ${targets.join(', ')})
    SELECT rowid, ${sources.join(', ')} FROM ${table}
  `);
  raw.exec(`DROP TABLE ${table}`);
  raw.exec(`ALTER TABLE ${scratch} RENAME TO ${table}`);
}

/** The same into the form that the table had in version 36, from which later steps go on. */
export function rebuildAsOf36(
  raw: Database,
  table: string,
  marker: string | null,
  columns: readonly CopiedColumn[],
): void {
  const form = splitSchema(formsOf36).tables.find((text) =>
    text.startsWith(`CREATE TABLE IF NOT EXISTS ${table} `),
  );
  if (form === undefined) throw new Error(`schema: version 36 kept no form of ${table}`);
  rebuildTable(raw, table, form, marker, columns);
}
