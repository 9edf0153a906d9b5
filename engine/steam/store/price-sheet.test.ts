import { expect, test } from 'vitest';
import { container, keyValues, type Nested } from '#sandbox/steam/store/packing.ts';
import { parseBinaryKeyValues } from './key-values.ts';
import { decodeFinalize } from './messages.ts';
import { decodePriceSheet } from './price-sheet.ts';

const sheetOf = (entry: Nested | string) =>
  container(keyValues({ store: { currencies: { USD: 0 }, entries: { casket: entry } } }));
const priced = (USD: Nested[string]) =>
  sheetOf({ item_link: 'casket', category_tags: 'Tools', prices: { USD } });
const hex = (digits: string) => Buffer.from(digits.replaceAll(' ', ''), 'hex');
const changed = (change: (bytes: Buffer) => void) => {
  const bytes = priced(199);
  change(bytes);
  return bytes;
};

test('a price is taken in whatever width it comes', () => {
  expect(decodePriceSheet(priced(5000n), 7)).toEqual({
    version: 7,
    currencies: { USD: 0 },
    entries: [{ key: 'casket', itemLink: 'casket', categoryTags: 'Tools', prices: { USD: 5000 } }],
  });
});

test.each([
  ['lzma', 'a Valve LZMA header is 17 bytes and this container has 16', Buffer.alloc(16)],
  ['lzma', 'the container id reads "LZMB", not "LZMA"', changed((bytes) => bytes.write('LZMB'))],
  ['lzma', 'the header declares', priced(199).subarray(0, 30)],
  ['lzma', 'LZMA decode threw', changed((bytes) => bytes.fill(0xff, 12))],
  ['keyvalues', 'KeyValues ended without an End marker', container(hex('00 6100 08'))],
  ['keyvalues', 'unterminated string at offset 1', container(hex('01 61'))],
  ['keyvalues', 'a 4-byte value at offset 3 runs past the end', container(hex('02 6100 01'))],
  ['keyvalues', 'wide string at offset 0 is not supported', container(hex('05 6100 08'))],
  ['keyvalues', 'unknown KeyValues type 9 at offset 0', container(hex('09 6100 08'))],
  ['shape', 'root.store is missing or not an object', container(keyValues({ store: 1 }))],
  ['shape', 'entries.casket is not an object', sheetOf('sold out')],
  ['shape', 'entries.casket.item_link is missing or not a string', sheetOf({})],
  ['shape', 'entries.casket.prices.USD is not an integer', priced(12.5)],
  ['shape', 'entries.casket.prices.USD is negative', priced(-1)],
  ['shape', 'entries.casket.prices.USD is not a number', priced('199')],
  ['shape', 'entries.casket.prices.USD does not fit a safe integer', priced(2n ** 53n)],
])('a sheet fails at %s with "%s"', (stage, sentence, bytes) => {
  expect(() => decodePriceSheet(bytes, 7)).toThrow(
    expect.objectContaining({ stage, message: expect.stringContaining(sentence) }),
  );
});

test('an empty name before the first one is passed over', () => {
  const root = parseBinaryKeyValues(hex('00 00 73746f726500 0b 08 ff'));
  expect([...root.keys()]).toEqual(['store']);
});

test.each([
  ['one by one', '0801 1005 10ffffffffffffffffff01'],
  ['packed', '0801 120b05ffffffffffffffffff01'],
])('item ids that come %s stay exact', (_how, digits) => {
  expect(decodeFinalize(hex(digits)).itemIds).toEqual(['5', '18446744073709551615']);
});
