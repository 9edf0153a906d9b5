import { errorText } from '#shared/errors.ts';
import {
  type StorePriceSheet,
  type StorePriceSheetEntry,
  StoreSheetError,
} from '#shared/venues/steam-store.ts';
import { loadLibrary } from '../libraries/load-library.ts';
import { type KeyValue, type KeyValues, parseBinaryKeyValues } from './key-values.ts';

/** Where each field of the container begins. */
const lzmaHeaderLayout = { decodedSize: 4, compressedSize: 8, properties: 12, stream: 17 };

export function decodePriceSheet(container: Buffer, version: number): StorePriceSheet {
  return shapePriceSheet(parseBinaryKeyValues(unpack(container)), version);
}

const badContainer = (message: string) => new StoreSheetError('lzma', message);

/** The game wraps an LZMA stream in a header of its own; a decoder wants the standard one. */
function unpack(container: Buffer): Buffer {
  const { decodedSize, compressedSize, properties, stream } = lzmaHeaderLayout;
  const { length } = container;
  if (length < stream) {
    throw badContainer(`a Valve LZMA header is ${stream} bytes and this container has ${length}`);
  }
  const id = container.toString('latin1', 0, decodedSize);
  if (id !== 'LZMA') {
    throw badContainer(`bad magic: the container id reads ${JSON.stringify(id)}, not "LZMA"`);
  }
  const end = stream + container.readUInt32LE(compressedSize);
  if (end > length) {
    throw badContainer(`the header declares ${end} bytes and the container has ${length}`);
  }
  const declared = container.readUInt32LE(decodedSize);
  const size = Buffer.alloc(8);
  size.writeUInt32LE(declared);
  const decoded = decompress(
    Buffer.concat([container.subarray(properties, stream), size, container.subarray(stream, end)]),
  );
  if (decoded.length !== declared) {
    throw badContainer(`the container declared ${declared} bytes and ${decoded.length} decoded`);
  }
  return decoded;
}

function decompress(stream: Buffer): Buffer {
  try {
    // The library answers text where the bytes happen to read as such, and signed numbers where not.
    return Buffer.from(loadLibrary('lzma').decompress(stream));
  } catch (error) {
    throw badContainer(`LZMA decode threw: ${errorText(error)}`);
  }
}

const misshapen = (message: string) => new StoreSheetError('shape', message);

function shapePriceSheet(root: KeyValues, version: number): StorePriceSheet {
  const store = objectIn(root, 'root', 'store');
  const entries = objectIn(store, 'store', 'entries');
  const currencies = [...objectIn(store, 'store', 'currencies')].map(
    ([code, value]) => [code, safeInteger(value, `currencies.${code}`)] as const,
  );
  return {
    version,
    currencies: Object.fromEntries(currencies),
    entries: [...entries].map(([key, entry]) => shapeEntry(key, entry)),
  };
}

function shapeEntry(key: string, entry: KeyValue): StorePriceSheetEntry {
  const path = `entries.${key}`;
  if (!(entry instanceof Map)) throw misshapen(`${path} is not an object`);
  return {
    key,
    itemLink: textIn(entry, path, 'item_link'),
    categoryTags: textIn(entry, path, 'category_tags'),
    prices: pricesIn(entry, path, 'prices'),
    ...(entry.has('sale_prices') && { salePrices: pricesIn(entry, path, 'sale_prices') }),
  };
}

function pricesIn(entry: KeyValues, path: string, key: string): Record<string, number> {
  const prices = [...objectIn(entry, path, key)].map(([code, value]) => {
    const cents = safeInteger(value, `${path}.${key}.${code}`);
    if (cents < 0) throw misshapen(`${path}.${key}.${code} is negative`);
    return [code, cents] as const;
  });
  return Object.fromEntries(prices);
}

function objectIn(parent: KeyValues, path: string, key: string): KeyValues {
  const value = parent.get(key);
  if (value instanceof Map) return value;
  throw misshapen(`${path}.${key} is missing or not an object`);
}

function textIn(parent: KeyValues, path: string, key: string): string {
  const value = parent.get(key);
  if (typeof value === 'string') return value;
  throw misshapen(`${path}.${key} is missing or not a string`);
}

function safeInteger(value: KeyValue, path: string): number {
  if (typeof value !== 'number' && typeof value !== 'bigint') {
    throw misshapen(`${path} is not a number`);
  }
  const number = Number(value);
  if (!Number.isInteger(number)) throw misshapen(`${path} is not an integer`);
  if (!Number.isSafeInteger(number)) throw misshapen(`${path} does not fit a safe integer`);
  return number;
}
