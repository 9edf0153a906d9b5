import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { sql } from '#engine/db/sql.ts';
import { kitOf, unpaintedMatchKey } from './keys.ts';
import { compareNames } from './names.ts';
import { bandKey, bandKeySql, type WearBand, wearBandSql } from './wear.ts';

test.each<[number | null, WearBand | null]>([
  [0.0699999, 0],
  [0.07, 1],
  [0.2, 2],
  [0.4499, 3],
  [0.45, 4],
  [1, 4],
  [null, null],
])('a float of %s is in band %s, and its key is the same in code and in SQL', (float, band) => {
  const database = new Database(':memory:');
  const row = database
    .prepare(
      `SELECT ${wearBandSql(sql`wear`)} AS band, ${bandKeySql(sql`match_key`, sql`wear`)} AS "key"
       FROM (SELECT ? AS match_key, ? AS wear)`,
    )
    .get('7:282:4:', float);
  expect(row).toEqual({ band, key: bandKey('7:282:4:', band) });
});

test.each([
  [
    'a sticker known by its bytes',
    1209,
    4,
    [{ defIndex: 113, valueBytes: Uint8Array.of(0x39, 5, 0, 0) }],
    '113=1337',
  ],
  [
    'a charm',
    1355,
    4,
    [
      { defIndex: 314, value: 5 },
      { defIndex: 7, value: 1 },
      { defIndex: 299, value: 37 },
    ],
    '299=37,314=5',
  ],
  ['a StatTrak knife', 507, 3, [{ defIndex: 81, value: 0 }], '81=0'],
  ['a StatTrak rifle', 7, 9, [{ defIndex: 81, value: 0 }], ''],
  [
    'a sticker with too few bytes',
    1209,
    4,
    [{ defIndex: 113, valueBytes: Uint8Array.of(1, 2) }],
    '',
  ],
  ['an item without a list', 1209, 4, null, ''],
])('the kit of %s', (_item, defIndex, quality, attributes, kit) => {
  expect(kitOf({ defIndex, quality, attributes })).toBe(kit);
});

test('a kind without paint leaves the place of its paint empty', () => {
  const sticker = { defIndex: 1209, quality: 4 };
  expect(unpaintedMatchKey({ ...sticker, kit: '113=1337' })).toBe('1209::4:113=1337');
  expect(unpaintedMatchKey(sticker)).toBe('1209::4:');
});

test('names stand in the order a person expects', () => {
  expect(['Case 10', 'case 9', 'Émile', 'Emile 2'].sort(compareNames)).toEqual([
    'case 9',
    'Case 10',
    'Émile',
    'Emile 2',
  ]);
});
