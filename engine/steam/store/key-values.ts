import { StoreSheetError } from '#shared/venues/steam-store.ts';

/** The game's own form of nested data. A 64-bit number stays exact. */
export type KeyValues = Map<string, KeyValue>;
export type KeyValue = string | number | bigint | KeyValues;

const keyValuesTypes = {
  object: 0,
  string: 1,
  int32: 2,
  float32: 3,
  pointer: 4,
  wideString: 5,
  color: 6,
  uint64: 7,
  end: 8,
  int64: 10,
  alternateEnd: 11,
};

const unreadable = (message: string) => new StoreSheetError('keyvalues', message);

class KeyValuesReader {
  offset = 0;

  constructor(private readonly data: Buffer) {}

  get done(): boolean {
    return this.offset >= this.data.length;
  }

  tag(): number {
    return this.fixed(1).readUInt8();
  }

  text(): string {
    const start = this.offset;
    const end = this.data.indexOf(0, start);
    if (end === -1) throw unreadable(`unterminated string at offset ${start}`);
    this.offset = end + 1;
    return this.data.toString('utf8', start, end);
  }

  fixed(width: number): Buffer {
    const start = this.offset;
    if (start + width > this.data.length) {
      throw unreadable(`a ${width}-byte value at offset ${start} runs past the end`);
    }
    this.offset += width;
    return this.data.subarray(start, this.offset);
  }
}

export function parseBinaryKeyValues(data: Buffer): KeyValues {
  const reader = new KeyValuesReader(data);
  const root: KeyValues = new Map();
  const open = [root];
  for (let innermost = open.at(-1); innermost; innermost = open.at(-1)) {
    if (reader.done) throw unreadable('KeyValues ended without an End marker');
    const { offset } = reader;
    const type = reader.tag();
    if (type === keyValuesTypes.end || type === keyValuesTypes.alternateEnd) {
      open.pop();
      continue;
    }
    const key = reader.text();
    if (type === keyValuesTypes.object) {
      // A document may begin with an empty name before its real one.
      const isLeading = key === '' && innermost === root && root.size === 0;
      const object: KeyValues = new Map();
      innermost.set(isLeading ? reader.text() : key, object);
      open.push(object);
    } else {
      const value = readValue(reader, type, offset);
      if (key !== '') innermost.set(key, value);
    }
  }
  return root;
}

function readValue(reader: KeyValuesReader, type: number, nodeOffset: number): KeyValue {
  switch (type) {
    case keyValuesTypes.string:
      return reader.text();
    case keyValuesTypes.int32:
    case keyValuesTypes.pointer:
    case keyValuesTypes.color:
      return reader.fixed(4).readInt32LE();
    case keyValuesTypes.float32:
      return reader.fixed(4).readFloatLE();
    case keyValuesTypes.uint64:
      return reader.fixed(8).readBigUInt64LE();
    case keyValuesTypes.int64:
      return reader.fixed(8).readBigInt64LE();
    case keyValuesTypes.wideString:
      throw unreadable(`wide string at offset ${nodeOffset} is not supported`);
    default:
      throw unreadable(`unknown KeyValues type ${type} at offset ${nodeOffset}`);
  }
}
