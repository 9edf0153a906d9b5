import { Writer } from 'protobufjs/minimal.js';
import { expect, test } from 'vitest';
import { asCoordinatorItem, float, steamItem, uint32 } from '#sandbox/steam/items.ts';
import { openCoordinatorClient } from '../libraries/coordinator-client.ts';
import { openSteamClient } from '../libraries/steam-client.ts';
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
  const item = toGcItem(asCoordinatorItem(skin, 0));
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
  expect(item.attributes).toContainEqual({
    defIndex: 113,
    valueBytes: Buffer.from('37000000', 'hex'),
    kind: 'uint32',
    value: 55,
  });
  expect(item.attributes).toContainEqual({ defIndex: 5000, valueBytes: Buffer.from([1, 2]) });
});

test('what the game leaves out stays out, but for the quality', () => {
  const plain = { ...asCoordinatorItem(steamItem('1', 1201), 0), quality: null, attribute: [] };
  expect(toGcItem(plain)).toEqual({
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

test('an item comes through the real library as the game wrote it', () => {
  const attribute = Writer.create()
    .uint32(8)
    .uint32(113)
    .uint32(26)
    .bytes(Buffer.from('37000000', 'hex'));
  const item = Writer.create();
  item.uint32(8).uint64(41_000_000_001).uint32(32).uint32(7).uint32(40).uint32(1);
  item.uint32(56).uint32(9).uint32(82).string('Été').uint32(98).bytes(attribute.finish());
  const items = Writer.create().uint32(8).uint32(1).uint32(18).bytes(item.finish()).finish();
  const cache = Writer.create().uint32(18).bytes(items).finish();
  const welcome = Writer.create().uint32(26).bytes(cache).finish();

  const steam = openSteamClient();
  const coordinator = openCoordinatorClient(steam);
  steam.emit('receivedFromGC', 730, 4004, Buffer.from(welcome));
  expect(coordinator.inventory?.map(toGcItem)).toEqual([
    {
      id: '41000000001',
      defIndex: 7,
      quality: 9,
      quantity: 1,
      customName: 'Été',
      attributes: [
        { defIndex: 113, valueBytes: Buffer.from('37000000', 'hex'), kind: 'uint32', value: 55 },
      ],
    },
  ]);
});
