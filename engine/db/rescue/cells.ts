import { isUtf8 } from 'node:buffer';

// How SQLite lays a table out: an interior page leads to further pages, a leaf holds rows. All that
// is read here may be spoilt, so whatever is not exactly as SQLite writes it fails.

const LEAF = 13;
const INTERIOR = 5;
const FILE_HEADER = 100;

export type Value = null | number | bigint | string | Buffer;

/** A row as a leaf has it: the part that lies there, and where the rest begins. */
export interface Cell {
  rowid: number;
  size: number;
  local: Buffer;
  overflow: number;
}

export type TablePage =
  { kind: 'leaf'; cells: Cell[] } | { kind: 'interior'; children: number[] } | { kind: 'spoilt' };

class Reader {
  constructor(
    private readonly bytes: Buffer,
    public at: number,
  ) {}

  uint(length: number): number {
    this.at += length;
    return this.bytes.readUIntBE(this.at - length, length);
  }

  varint(): number {
    for (let value = 0; ; ) {
      const byte = this.uint(1);
      value = value * 128 + (byte & 0x7f);
      if (byte < 0x80) return value;
      // No row of the desk has a number or a length that SQLite writes in so many bytes.
      if (value > 2 ** 45) throw new RangeError('Too large');
    }
  }

  take(length: number): Buffer {
    if (length < 0 || this.at + length > this.bytes.length) throw new RangeError('Out of the page');
    this.at += length;
    return this.bytes.subarray(this.at - length, this.at);
  }
}

/** What a page says that belongs to a table. `usable` is the length of a page that SQLite fills. */
export function readTablePage(page: Buffer, number: number, usable: number): TablePage {
  try {
    const start = number === 1 ? FILE_HEADER : 0;
    const kind = page[start];
    if (kind !== LEAF && kind !== INTERIOR) return { kind: 'spoilt' };
    const header = new Reader(page, start + 3);
    const count = header.uint(2);
    header.at = start + 8;
    const last = kind === INTERIOR ? header.uint(4) : 0;
    const cellsAt = Array.from({ length: count }, () => header.uint(2));
    if (cellsAt.some((at) => at < header.at || at >= usable)) return { kind: 'spoilt' };
    if (kind === INTERIOR) {
      return { kind: 'interior', children: [...cellsAt.map((at) => page.readUInt32BE(at)), last] };
    }
    const cells = cellsAt.map((at) => readCell(new Reader(page, at), usable));
    const isInOrder = cells.every(
      ({ rowid }, at) => at === 0 || rowid > (cells[at - 1]?.rowid ?? 0),
    );
    return isInOrder ? { kind: 'leaf', cells } : { kind: 'spoilt' };
  } catch (error) {
    if (error instanceof RangeError) return { kind: 'spoilt' };
    throw error;
  }
}

function readCell(reader: Reader, usable: number): Cell {
  const size = reader.varint();
  const rowid = reader.varint();
  const most = usable - 35;
  if (size <= most) return { rowid, size, local: reader.take(size), overflow: 0 };
  const least = Math.floor(((usable - 12) * 32) / 255) - 23;
  const fitting = least + ((size - least) % (usable - 4));
  const local = reader.take(fitting <= most ? fitting : least);
  return { rowid, size, local, overflow: reader.uint(4) };
}

/** The values of a row, or none where they cannot be what was written. */
export function readValues(payload: Buffer): Value[] | undefined {
  try {
    const header = new Reader(payload, 0);
    const body = new Reader(payload, header.varint());
    const end = body.at;
    const values: Value[] = [];
    while (header.at < end) values.push(readValue(header.varint(), body));
    return header.at === end && body.at === payload.length ? values : undefined;
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}

const INTEGER_LENGTHS = [0, 1, 2, 3, 4, 6];

function readValue(type: number, body: Reader): Value {
  if (type === 0) return null;
  if (type === 8 || type === 9) return type - 8;
  if (type === 7) return body.take(8).readDoubleBE();
  if (type === 6) {
    const value = body.take(8).readBigInt64BE();
    return BigInt.asIntN(53, value) === value ? Number(value) : value;
  }
  const length = INTEGER_LENGTHS[type];
  if (length !== undefined) return body.take(length).readIntBE(0, length);
  if (type < 12) throw new RangeError('No such type');
  const bytes = body.take(Math.floor((type - 12) / 2));
  if (type % 2 === 0) return bytes;
  // The desk writes no text with a zero in it; a sector that was lost reads as zeros.
  if (!isUtf8(bytes) || bytes.includes(0)) throw new RangeError('No text');
  return bytes.toString();
}
