import { expect, test } from 'vitest';
import {
  type CatalogueShardRef,
  parseCatalogueEntry,
  parseCatalogueIndex,
  parseCatalogueShard,
  parseCollections,
  sha256Hex,
} from './documents.ts';

const shard = { file: 'rifles.json', sha256: 'a'.repeat(64), count: 1 };
const index = {
  schema: 1,
  revision: '7',
  generated_at: '2026-03-01T10:00:00Z',
  entry_count: 1,
  shards: [shard],
};
const redline = {
  key: '7:282:4:',
  market_hash_name_base: 'AK-47 | Redline',
  wear_suffixed: true,
  category: 'Rifle',
  min_float: 0.1,
  max_float: 0.7,
};

test.each<[string, unknown]>([
  ['index is not an object', []],
  ['index has unsupported schema 2; this build reads 1', { ...index, schema: 2, revision: '' }],
  ['index.revision is not a non-empty string', { ...index, revision: '', shards: [] }],
  ['index.shards is not a non-empty array', { ...index, shards: [] }],
  [
    'index.shards[0].file is not a plain filename',
    { ...index, shards: [{ ...shard, file: '..' }] },
  ],
  [
    'index.shards[0].sha256 is not a sha-256 digest',
    { ...index, shards: [{ ...shard, sha256: 'A' }] },
  ],
  ['index.shards[0].count is not a count', { ...index, shards: [{ ...shard, count: 1.5 }] }],
  ['index.shards names rifles.json twice', { ...index, shards: [shard, shard] }],
  ['index.entry_count is not a count', { ...index, entry_count: -1 }],
  ['index.generated_at is not a non-empty string', { ...index, generated_at: null }],
])('an index is refused: %s', (words, document) => {
  expect(() => parseCatalogueIndex(document)).toThrow(`catalogue: ${words}`);
});

test.each<[string, object]>([
  ['.key is not a match key', { key: '7:282' }],
  ['.min_float is not a finite number', { min_float: '0.1' }],
  [' has min_float above max_float', { max_float: 0.05 }],
  ['.image is not a loadable reference', { image: 'https://example.com/a.png' }],
  ['.rarity.colour is not a non-empty string', { rarity: { id: 'a', name: 'A' } }],
  ['.wear_suffixed is not a boolean', { wear_suffixed: undefined }],
  ['.marketable is not a boolean', { marketable: 1 }],
  ['.phase is not a non-empty string', { phase: '' }],
])('an entry is refused: %s', (words, fields) => {
  expect(() => parseCatalogueEntry({ ...redline, ...fields }, 'key')).toThrow(
    `catalogue: key${words}`,
  );
});

test('what an entry leaves out has no value', () => {
  expect(parseCatalogueEntry({ ...redline, marketable: null }, 'key')).toEqual({
    key: '7:282:4:',
    marketHashNameBase: 'AK-47 | Redline',
    wearSuffixed: true,
    category: 'Rifle',
    rarity: null,
    collectionId: null,
    phase: null,
    minFloat: 0.1,
    maxFloat: 0.7,
    image: null,
    marketable: null,
  });
});

const shardOf = (document: unknown): [string, CatalogueShardRef] => {
  const text = typeof document === 'string' ? document : JSON.stringify(document);
  return [text, { ...shard, sha256: sha256Hex(text) }];
};

test.each<[string, unknown]>([
  ['shard rifles.json is not JSON', '{'],
  ['shard rifles.json belongs to revision 6, not 7', { schema: 1, revision: '6', entries: [] }],
  ['shard rifles.json.entries is not an array', { schema: 1, revision: '7' }],
  [
    'shard rifles.json names key 7:282:4: twice',
    { schema: 1, revision: '7', entries: [redline, redline] },
  ],
])('a shard is refused: %s', (words, document) => {
  expect(() => parseCatalogueShard(...shardOf(document), '7')).toThrow(`catalogue: ${words}`);
});

test('the digest covers the text as it arrived, not what it says', () => {
  const [text, ref] = shardOf({ schema: 1, revision: '7', entries: [redline] });
  expect(parseCatalogueShard(text, ref, '7')).toHaveLength(1);
  expect(() => parseCatalogueShard(`${text} `, ref, '7')).toThrow(
    'catalogue: shard rifles.json does not match the digest the index published',
  );
});

test('a collection shows its icon where it has one, and no date that is none', () => {
  const icon = `econ:${'i'.repeat(16)}`;
  const image = `econ:${'m'.repeat(16)}`;
  const collections = [
    { id: 'a', name: 'A', icon, image, release_date: '2024-02-06' },
    { id: 'b', name: 'B', icon: 'somewhere', image, release_date: '2024-13-01' },
  ];
  expect(parseCollections({ schema: 1, collections })).toEqual([
    { id: 'a', name: 'A', image: icon, releaseDate: '2024-02-06' },
    { id: 'b', name: 'B', image, releaseDate: null },
  ]);
});
