import { loadLibrary } from '#engine/steam/libraries/load-library.ts';
import type { Offer } from './state.ts';

export interface Nested {
  [key: string]: string | number | bigint | Nested;
}

const END = Buffer.from([8]);
const text = (value: string) => Buffer.from(`${value}\0`);

/** Binary KeyValues, as the game writes them. */
export function keyValues(object: Nested): Buffer {
  const nodes = Object.entries(object).map(([key, value]) => {
    const [type, bytes] = typed(value);
    return Buffer.concat([Buffer.from([type]), text(key), bytes]);
  });
  return Buffer.concat([...nodes, END]);
}

function typed(value: Nested[string]): [type: number, bytes: Buffer] {
  if (typeof value === 'object') return [0, keyValues(value)];
  if (typeof value === 'string') return [1, text(value)];
  if (typeof value === 'bigint') return [7, Buffer.from(BigUint64Array.of(value).buffer)];
  if (Number.isInteger(value)) return [2, Buffer.from(Int32Array.of(value).buffer)];
  return [3, Buffer.from(Float32Array.of(value).buffer)];
}

/** An LZMA stream under the game's own header. */
export function container(data: Buffer): Buffer {
  const standard = Buffer.from(loadLibrary('lzma').compress(data, 1));
  const stream = standard.subarray(13);
  const sizes = Buffer.from(Uint32Array.of(data.length, stream.length).buffer);
  return Buffer.concat([Buffer.from('LZMA'), sizes, standard.subarray(0, 5), stream]);
}

export function packSheet(offers: Offer[]): Buffer {
  const entries = offers.map(({ key, tags, prices, salePrices }) => [
    key,
    { item_link: key, category_tags: tags, prices, ...(salePrices && { sale_prices: salePrices }) },
  ]);
  const store = { currencies: { USD: 0, EUR: 2 }, entries: Object.fromEntries(entries) };
  return container(keyValues({ store }));
}
