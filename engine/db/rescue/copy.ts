import SqliteDatabase, { type Database } from 'better-sqlite3';
import { isUnwritable } from '#shared/errors.ts';
import { currentSchemaVersion } from '../schema/alphabets.ts';
import { splitSchema } from '../schema/objects.ts';
import type { Value } from './cells.ts';
import { DamagedFile, type Row } from './file.ts';

/** What a copy lacks. */
export interface Losses {
  /** The tables that rows are missing from, or may be. */
  tables: ReadonlySet<string>;
  /** The accounts of which a row is missing, as far as their names are still known. */
  accounts: readonly LostAccount[];
}

interface LostAccount {
  id: string;
  steam_id64: string;
  account_name: string;
}

class NothingReadable extends Error {
  constructor() {
    super(
      'Nothing in it can be read any more. Close Kestrova, move this file elsewhere, and give its name to the newest file of the folder "backups" beside it. Without any file of that name, Kestrova begins with an empty record and reads everything anew once you have signed in',
    );
  }
}

/** Copies every row that can still be read into a new file, without any index that could be spoilt. */
export function copyReadable(from: string, to: string): Losses {
  const damaged = new DamagedFile(from);
  const copy = new SqliteDatabase(to);
  try {
    // Nobody relies on the copy before it is whole and on the disk.
    for (const setting of ['journal_mode = MEMORY', 'synchronous = OFF', 'foreign_keys = OFF']) {
      copy.pragma(setting);
    }
    // Or keys in no order have the disk turn the same pages over and over.
    copy.pragma('cache_size = -256000');
    const lost = new Set<string>();
    copy.transaction(() => fill(copy, damaged, lost))();
    const accounts = lost.has('account') ? lostAccounts(from, copy) : [];
    const hasRows = copy.prepare('SELECT 1 FROM account UNION ALL SELECT 1 FROM observation').get();
    // A desk without accounts has none to lose.
    if (lost.has('account') && !hasRows && accounts.length === 0) throw new NothingReadable();
    return { tables: lost, accounts };
  } finally {
    copy.close();
    damaged.close();
  }
}

function fill(copy: Database, damaged: DamagedFile, lost: Set<string>): void {
  const stored = damaged.tables();
  const isSchemaWhole = damaged.losses === 0;
  for (const { name, sql } of stored) {
    if (!isOwn(name) && !fits(() => copy.prepare(sql).run())) lost.add(name);
  }
  const { tables, objects } = splitSchema();
  for (const sql of tables) copy.exec(sql);
  // Of two rows that cannot both be, as stale pages would bring them, one is left out.
  // A record of an older version has some of the columns from its upgrade only.
  for (const { sql } of objects) if (/UNIQUE/.test(sql)) fits(() => copy.exec(sql));

  const put = inserter(copy);
  for (const { name, rootPage } of stored) {
    const before = damaged.losses;
    for (const row of damaged.rowsOf(rootPage)) {
      if (name === 'sqlite_sequence') fits(() => keepSequence(copy, row));
      // What its table refuses is another row than was written, or the older one of two.
      else if (!isOwn(name) && !put(name, row)) lost.add(name);
    }
    if (damaged.losses > before && !isOwn(name)) lost.add(name);
  }
  const known = new Set(isSchemaWhole ? tablesOf(copy) : stored.map(({ name }) => name));
  for (const name of tablesOf(copy)) if (damaged.isLogBroken || !known.has(name)) lost.add(name);
  if (lost.size > 0) for (const rows of damaged.strays()) putWhereTheyFit(copy, lost, rows);
  keepVersion(copy);
}

/** Tables that SQLite itself makes and fills. */
const isOwn = (name: string) => name.startsWith('sqlite_');

/** Whether the copy takes what came from the damaged file, of which any part may be spoilt. */
function fits(write: () => unknown): boolean {
  try {
    return write() !== false;
  } catch (error) {
    if (isUnwritable(error)) throw error;
    return false;
  }
}

interface Column {
  name: string;
  type: string;
  notnull: number;
  pk: number;
}

const nameSql = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** Writes rows as they lay in the file, under their own numbers, and tells which the table takes. */
function inserter(copy: Database): (table: string, row: Row) => boolean {
  const writers = new Map<string, (row: Row) => boolean>();
  const put = (table: string, row: Row) => {
    const key = `${row.values.length} ${table}`;
    let write = writers.get(key);
    if (write === undefined) {
      const columns = columnsOf(copy, table);
      const number = columns.findIndex(isRowNumber);
      // A column that was added later has its default in older rows.
      const written = columns.slice(0, row.values.length).map(({ name }) => nameSql(name));
      if (number < 0) written.push('rowid');
      const insert = copy.prepare(
        `INSERT OR IGNORE INTO ${nameSql(table)} (${written.join(', ')})
         VALUES (${written.map(() => '?').join(', ')})`,
      );
      write = ({ rowid, values }) => {
        const written = number < 0 ? [...values, rowid] : values.with(number, rowid);
        return insert.run(...written).changes > 0;
      };
      writers.set(key, write);
    }
    return write(row);
  };
  return (table, row) => fits(() => put(table, row));
}

function columnsOf(copy: Database, table: string): Column[] {
  return copy.pragma(`table_info(${nameSql(table)})`) as Column[];
}

/** SQLite keeps such a column as the row's own number, and nothing in the row itself. */
function isRowNumber({ type, pk }: Column, _: number, columns: readonly Column[]): boolean {
  return pk > 0 && type === 'INTEGER' && columns.every((other) => other.pk <= 1);
}

/** Puts the rows of a page that nothing leads to into the table that they look like. */
function putWhereTheyFit(copy: Database, tables: ReadonlySet<string>, rows: readonly Row[]): void {
  const put = inserter(copy);
  for (const table of tables) {
    const columns = columnsOf(copy, table);
    if (!rows.every(({ values }) => isLike(columns, values))) continue;
    // What the table refuses is of another one.
    if (rows.filter((row) => put(table, row)).length > 0) return;
  }
}

function isLike(columns: readonly Column[], values: readonly Value[]): boolean {
  return (
    columns.length === values.length &&
    columns.every((column, index, all) => {
      const value = values[index];
      if (isRowNumber(column, index, all)) return value === null;
      if (value === null) return column.notnull === 0;
      return (typeof value === 'string') === (column.type === 'TEXT');
    })
  );
}

/** A number that was given to a read once must never be another's. */
function keepSequence(copy: Database, { values: [table, last] }: Row): void {
  const kept = copy.prepare('UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ?');
  if (kept.run(last, table).changes > 0) return;
  copy.prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, ?)').run(table, last);
}

function tablesOf(raw: Database): string[] {
  const names = raw.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'");
  return (names.pluck().all() as string[]).filter((name) => !isOwn(name));
}

/** Without its versions, a record of the present form would be upgraded from the very first. */
function keepVersion(copy: Database): void {
  if (copy.prepare('SELECT 1 FROM schema_migration').get() !== undefined) return;
  const present = new SqliteDatabase(':memory:');
  for (const sql of splitSchema().tables) present.exec(sql);
  const formOf = (raw: Database) =>
    JSON.stringify(
      tablesOf(raw)
        .sort()
        .map((table) => raw.pragma(`table_info(${nameSql(table)})`)),
    );
  if (formOf(copy) === formOf(present)) {
    copy
      .prepare('INSERT INTO schema_migration VALUES (?, ?)')
      .run(currentSchemaVersion, new Date(0).toISOString());
  }
  present.close();
}

/** The few accounts stand whole in their indexes, too, which lie on other pages. */
function lostAccounts(from: string, copy: Database): LostAccount[] {
  const known = copy.prepare<[], string>('SELECT id FROM account').pluck().all();
  const damaged = new SqliteDatabase(from, { readonly: true });
  try {
    const by = (column: string) =>
      new Map(
        damaged
          .prepare<[], [number, string]>(`SELECT rowid, ${column} FROM account ORDER BY ${column}`)
          .raw()
          .all(),
      );
    const [ids, steamIds] = [by('id'), by('steam_id64')];
    const names = by('account_name COLLATE NOCASE');
    return [...ids].flatMap(([row, id]) => {
      const steam_id64 = steamIds.get(row);
      const account_name = names.get(row) ?? id;
      return steam_id64 && !known.includes(id) ? [{ id, steam_id64, account_name }] : [];
    });
  } catch {
    return [];
  } finally {
    damaged.close();
  }
}
