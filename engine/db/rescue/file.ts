import { closeSync, existsSync, fstatSync, openSync } from 'node:fs';
import { type Cell, readTablePage, readValues, type TablePage, type Value } from './cells.ts';
import { readAt, readLog } from './log.ts';

const MAGIC = 'SQLite format 3\0';
const USUAL_PAGE_SIZE = 4096;
/** As a header tells them, where 1 stands for the largest. */
const PAGE_SIZES: readonly number[] = [512, 1024, 2048, 4096, 8192, 16_384, 32_768, 1];
const SCHEMA_KINDS: readonly unknown[] = ['table', 'index', 'trigger', 'view'];

export interface Row {
  rowid: number;
  values: Value[];
}

/** A table as the file's own schema names it. */
interface StoredTable {
  name: string;
  rootPage: number;
  sql: string;
}

/** The pages of a damaged SQLite file, read without SQLite, which gives up at a spoilt one. */
export class DamagedFile {
  /** How many pages and rows of the tables read so far could not be read. */
  losses = 0;
  /** Whether pages may be older than what was written last. */
  readonly isLogBroken: boolean;
  private readonly file: number;
  private readonly log: number | undefined;
  private readonly logged: ReadonlyMap<number, number>;
  private readonly pageSize: number = USUAL_PAGE_SIZE;
  private readonly usable: number;
  private readonly pageCount: number;
  private readonly seen: Uint8Array;

  constructor(path: string) {
    const log = `${path}-wal`;
    this.log = existsSync(log) ? openSync(log, 'r') : undefined;
    const { places, isBroken } =
      this.log === undefined ? { places: new Map(), isBroken: false } : readLog(this.log);
    this.logged = places;
    this.isLogBroken = isBroken;
    this.file = openSync(path, 'r');
    const header = this.read(1, 100);
    const size = header.readUInt16BE(16);
    const isHeader =
      header.toString('latin1', 0, MAGIC.length) === MAGIC && PAGE_SIZES.includes(size);
    if (isHeader) this.pageSize = size === 1 ? 65_536 : size;
    this.usable = this.pageSize - (isHeader ? (header[20] ?? 0) : 0);
    const stored = Math.ceil(fstatSync(this.file).size / this.pageSize);
    this.pageCount = [...this.logged.keys()].reduce((most, page) => Math.max(most, page), stored);
    this.seen = new Uint8Array(this.pageCount + 1);
  }

  close(): void {
    closeSync(this.file);
    if (this.log !== undefined) closeSync(this.log);
  }

  /** The tables that the file says it has. Of those on a spoilt page it says nothing. */
  tables(): StoredTable[] {
    const listed = [...this.rowsOf(1)];
    // Without its first page, what the others hold of the schema is known by what it looks like.
    const entries = listed.length > 0 ? listed : [...this.strayRows()].flat().filter(isSchemaRow);
    return entries.flatMap(({ values: [kind, name, , rootPage, sql] }) =>
      kind === 'table'
        ? [{ name: String(name), rootPage: Number(rootPage), sql: String(sql) }]
        : [],
    );
  }

  /** The rows below a page, as far as they can be read. */
  *rowsOf(number: number): Generator<Row, void> {
    if (number < 1 || number > this.pageCount || this.seen[number]) {
      this.losses += 1;
      return;
    }
    this.seen[number] = 1;
    const page = this.tablePage(number);
    if (page.kind === 'spoilt') this.losses += 1;
    else if (page.kind === 'interior') for (const child of page.children) yield* this.rowsOf(child);
    else yield* this.rowsIn(page.cells);
  }

  /**
   * The rows of each page that nothing leads to any more, since what led there is spoilt. A page that
   * was given up long ago looks the same, so there are none where the list of those is spoilt too.
   */
  *strays(): Generator<Row[], void> {
    if (this.passFreePages()) yield* this.strayRows();
  }

  private *strayRows(): Generator<Row[], void> {
    for (let number = 2; number <= this.pageCount; number += 1) {
      if (this.seen[number]) continue;
      const page = this.tablePage(number);
      if (page.kind === 'leaf' && page.cells.length > 0) yield [...this.rowsIn(page.cells)];
    }
  }

  /** Marks the pages that hold nothing, and tells whether all of them are known. */
  private passFreePages(): boolean {
    const header = this.page(1);
    if (header.toString('latin1', 0, MAGIC.length) !== MAGIC) return false;
    let left = header.readUInt32BE(36);
    for (let trunk = header.readUInt32BE(32); trunk !== 0; ) {
      if (trunk > this.pageCount || this.seen[trunk]) return false;
      this.seen[trunk] = 1;
      const list = this.page(trunk);
      const count = list.readUInt32BE(4);
      if (count > this.usable / 4 - 2) return false;
      for (let index = 0; index < count; index += 1) {
        const free = list.readUInt32BE(8 + 4 * index);
        if (free < 2 || free > this.pageCount) return false;
        this.seen[free] = 1;
      }
      left -= count + 1;
      trunk = list.readUInt32BE(0);
    }
    return left === 0;
  }

  private *rowsIn(cells: readonly Cell[]): Generator<Row, void> {
    for (const cell of cells) {
      const payload = this.payloadOf(cell);
      const values = payload && readValues(payload);
      if (values) yield { rowid: cell.rowid, values };
      else this.losses += 1;
    }
  }

  private payloadOf({ size, local, overflow }: Cell): Buffer | undefined {
    const parts = [local];
    let missing = size - local.length;
    for (let next = overflow; missing > 0; ) {
      if (next < 2 || next > this.pageCount) return undefined;
      const page = this.page(next);
      const part = page.subarray(4, Math.min(this.usable, 4 + missing));
      parts.push(part);
      missing -= part.length;
      next = page.readUInt32BE(0);
    }
    return parts.length === 1 ? local : Buffer.concat(parts);
  }

  private tablePage(number: number): TablePage {
    return readTablePage(this.page(number), number, this.usable);
  }

  private page(number: number): Buffer {
    return this.read(number, this.pageSize);
  }

  private read(number: number, length: number): Buffer {
    const place = this.logged.get(number);
    if (this.log !== undefined && place !== undefined) return readAt(this.log, place, length);
    return readAt(this.file, (number - 1) * this.pageSize, length);
  }
}

function isSchemaRow({ values }: Row): boolean {
  const [kind, name, , rootPage, sql] = values;
  return (
    values.length === 5 &&
    SCHEMA_KINDS.includes(kind) &&
    typeof name === 'string' &&
    typeof rootPage === 'number' &&
    (sql === null || String(sql).startsWith('CREATE '))
  );
}
