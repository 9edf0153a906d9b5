import { expect, test } from 'vitest';
import { float, steamItem, uint32 } from '#sandbox/steam/items.ts';
import { asShown } from '#sandbox/steam/testing.ts';
import { decodeAttributeValue, toGcItem } from './items.ts';

test.each([
  ['a finish is a whole number', 6, 'cdcc6c40', { kind: 'floored-float', value: 3 }],
  ['a wear keeps its fraction', 8, '0000803e', { kind: 'float', value: 0.25 }],
  ['a number has no sign', 113, 'ffffffff', { kind: 'uint32', value: 4294967295 }],
  ['three bytes are no number', 113, 'ffffff', null],
  ['a text comes after two bytes', 111, '0a04c389c3a9', { kind: 'string', value: 'Éé' }],
  ['a text may be empty', 111, '0a00', { kind: 'string', value: '' }],
  ['a point', 151, '0000c03f00000000000000c0', { kind: 'vector', value: '1.5,0,-2' }],
  ['a point lacks a byte', 151, '0000c03f00000000000000', null],
  ['an attribute that nobody described', 5000, '01000000', null],
])('%s', (_name, defIndex, bytes, value) => {
  expect(decodeAttributeValue(defIndex, Buffer.from(bytes, 'hex'))).toEqual(value);
});

test('a locked skin in a storage unit says all that the desk needs', () => {
  const skin = steamItem('41000000001', 7, {
    casketId: '40000000001',
    attributes: {
      6: float(44),
      7: float(661),
      8: float(0.25),
      75: uint32(1_772_000_000),
      113: uint32(55),
      183: uint32(1_773_000_000),
      5000: '0102',
    },
  });
  const [item] = asShown([skin]).map(toGcItem);
  expect(item).toMatchObject({
    id: '41000000001',
    defIndex: 7,
    paintIndex: 44,
    paintSeed: 661,
    paintWear: 0.25,
    tradableAfter: '2026-02-25T06:13:20.000Z',
    expiresAt: '2026-03-08T20:00:00.000Z',
    casketId: '40000000001',
    customName: null,
  });
  expect(item?.attributes).toContainEqual({
    defIndex: 113,
    valueBytes: Buffer.from('37000000', 'hex'),
    kind: 'uint32',
    value: 55,
  });
  expect(item?.attributes).toContainEqual({ defIndex: 5000, valueBytes: Buffer.from([1, 2]) });
});

test('what the game leaves out stays out, but for the quality', () => {
  const [plain] = asShown([steamItem('1', 1201)]);
  expect(toGcItem({ ...plain!, quality: null })).toEqual({
    id: '1',
    defIndex: 1201,
    quality: 4,
    quantity: 1,
    rarity: 1,
    origin: 8,
    casketContainsCount: 0,
    customName: null,
    attributes: [],
  });
});
