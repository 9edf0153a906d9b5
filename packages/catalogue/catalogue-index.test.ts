/*
 * Drives a catalogue index through opening, syncing, key lookups, searching and gradual
 * derivation, against a maker's host that is answered in the same process and files in a temporary
 * folder. The item table is published as an edition; the fetch handed to the source answers from
 * the edition held at that moment, unless a fault stands in for the path. A test moves on by
 * changing the edition, the faults or the clock and then calling the index again. A second index
 * opened on the same folder plays the restarted desk, so it knows no more than what was written.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CATALOGUE_HOST } from '#shared/hosts.ts';
import { CatalogueIndex } from './catalogue-index.ts';
import { sha256Hex } from './documents.ts';
import { CatalogueFiles } from './files.ts';
import { answerCatalogueRequest } from './maker/host.ts';
import { generationOf, type PublishedCatalogue, publishCatalogue } from './maker/publish.ts';
import { parseItemTable } from './maker/table.ts';
import { CatalogueSource, catalogueUrl } from './source.ts';

/**
 * Four items make seven entries: the rifle, the knife and the sticker give two each, the coin one.
 * Tests count on this, and on the position of the rows, since slices and `TABLE[3]` pick from it.
 */
const TABLE = [
  'type	definition_index	kit_index	market_name	phase	tint	rarity_colour	collection	min_float	max_float	stattrak	souvenir	default_item',
  'weapon	7	282	AK-47 | Redline			#d32ce6	The Phoenix Collection	0.1	0.7	1	0	0',
  'melee	507	418	★ Karambit | Doppler	Phase 1		#eb4b4b		0	0.08	1	0	0',
  'sticker	1209	123	Sticker | Café			#4b69ff				0	0	0',
  'collectible	874		5 Year Veteran Coin			#eb4b4b				0	0	0',
];
const REDLINE = '7:282:4:';
const COFFEE = '1209::4:113=123';
/**
 * The sticker row yields this second key too, which is why a search for the sticker finds both.
 */
const COFFEE_SLAB = '1355::4:299=37,321=123';
/**
 * No row of the table gives this key, so it stays missing until a test adds a row for kit 777.
 */
const LATER = '1209::4:113=777';
const MINUTE_MS = 60_000;

const edition = (revision: string, lines = TABLE) =>
  publishCatalogue(parseItemTable(lines.join('\n')), { revision, generatedAt: '2026-03-01' });

/**
 * The fetch and the clock below read these variables at each call, so a test may reassign them
 * after the index was made.
 */
let folder: string;
let nowMs: number;
let published: PublishedCatalogue;
/** Path → what the host answers there instead. */
let faults: Map<string, () => Response | Promise<Response>>;
let asked: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-catalogue-'));
  nowMs = Date.parse('2026-03-01T10:00:00Z');
  published = edition('5');
  faults = new Map();
  asked = [];
});
// Without `force` this throws if the folder is gone, so a test that removes it must have it made
// again.
afterEach(() => rmSync(folder, { recursive: true }));

function newIndex(): CatalogueIndex {
  const source = new CatalogueSource({
    language: 'en',
    timeoutMs: 1000,
    // The slice takes off the prefix for language `en`, which leaves the path by which faults are
    // keyed. A path without a fault gives undefined and falls through to the host.
    async fetch(url, options) {
      const path = url.slice(`https://${CATALOGUE_HOST}/free/v1/catalogue/en/`.length);
      asked.push(path);
      return (await faults.get(path)?.()) ?? answerCatalogueRequest(published, url, options);
    },
  });
  return new CatalogueIndex({
    source,
    store: new CatalogueFiles(folder),
    // Header and rifle only, so two entries. Revision '0' sorts before the others, so a first sync
    // has something to apply.
    firstCopy: async () => generationOf(edition('0', TABLE.slice(0, 2))),
    now: () => new Date(nowMs),
  });
}

async function openIndex(): Promise<CatalogueIndex> {
  const index = newIndex();
  await index.open();
  return index;
}

/**
 * The raw text, so that a test can tell an untouched file from one written anew.
 */
const stored = () => readFileSync(join(folder, 'generation.json'), 'utf8');

test('a desk starts with the copy of its build, takes the first catalogue, and keeps it', async () => {
  const first = await openIndex();
  expect(first.entry(REDLINE)?.marketHashNameBase).toBe('AK-47 | Redline');
  expect(first.lookup(COFFEE)).toEqual({ kind: 'unresolved', reason: 'not-in-revision' });
  expect(await first.sync()).toEqual({ kind: 'applied', revision: '5', entries: 7 });
  expect(first.entry(COFFEE)?.category).toBe('Sticker');

  const restarted = await openIndex();
  expect(restarted.allEntries()).toEqual(first.allEntries());
  expect(restarted.collection('the-phoenix-collection')?.name).toBe('The Phoenix Collection');
  // Forgets the requests of the first desk, so that what is counted below belongs to the restarted
  // one.
  asked = [];
  nowMs += MINUTE_MS;
  expect(await restarted.sync()).toEqual({ kind: 'current', revision: '5' });
  expect(asked).toEqual(['index.json']);
  // Among syncs that answer `current`, the time moves only when the host says the index is not
  // modified. So 10:01 also shows that the etag outlived the restart.
  expect(restarted.status()).toMatchObject({ fetchedAt: '2026-03-01T10:01:00.000Z', stale: false });
});

test('one changed byte in a shard refuses the whole catalogue and touches nothing', async () => {
  const index = await openIndex();
  await index.sync();
  const before = stored();
  // A newer revision is needed, or the sync would end at the index and never read the shard.
  published = edition('6');
  const text = published.documents.get('sticker.json')!;
  faults.set('sticker.json', () => new Response(text.replace('Café', 'Cafe')));
  expect(await index.sync()).toEqual({
    kind: 'refused',
    reason: 'catalogue: shard sticker.json does not match the digest the index published',
  });
  expect(index.status()).toMatchObject({ revision: '5', stale: true });
  expect(stored()).toBe(before);
  // The generation and the misses, both from the first sync; the refused one left no further file.
  expect(readdirSync(folder)).toHaveLength(2);
});

const page = '<!DOCTYPE html><title>Blocked</title>';
test.each<[string, string, () => Response]>([
  ['index absent', 'index.json', () => new Response('', { status: 404 })],
  ['redirected with 302', 'index.json', () => Response.redirect('https://example.com', 302)],
  ['HTTP 500', 'index.json', () => new Response('{}', { status: 500 })],
  [
    'HTTP 403 (HTML error page, not a catalogue body)',
    'index.json',
    () => new Response(page, { status: 403 }),
  ],
  ['catalogue: index is not an object', 'index.json', () => new Response('[]')],
  ['shard melee.json: absent', 'melee.json', () => new Response('', { status: 404 })],
  ['shard melee.json: HTTP 503', 'melee.json', () => new Response('', { status: 503 })],
  [
    'fetch failed: no route',
    'index.json',
    () => {
      throw new TypeError('fetch failed', { cause: new Error('no route') });
    },
  ],
])('a catalogue out of reach keeps the last one: %s', async (detail, path, answer) => {
  const index = await openIndex();
  await index.sync();
  // With revision 5 still published, the rows that fail at a shard would never get that far.
  published = edition('6');
  faults.set(path, answer);
  expect(await index.sync()).toEqual({ kind: 'unreachable', detail });
  expect(index.status()).toMatchObject({ revision: '5', entries: 7, stale: true });
});

test('an older revision is no news', async () => {
  const index = await openIndex();
  await index.sync();
  published = edition('4');
  // '4' does not sort after '5', so the answer names the revision held, not the one offered.
  expect(await index.sync()).toEqual({ kind: 'current', revision: '5' });
});

test('collections that could not be fetched keep their last state, and are asked for again', async () => {
  faults.set('collections.json', () => new Response('', { status: 500 }));
  // The store has to make the folder itself on saving: `stored` and the cleanup both need it
  // later.
  rmSync(folder, { recursive: true });
  const index = await openIndex();
  // The first copy may bring a collection of its own. Emptying the list makes sure that the failed
  // fetch has nothing to fall back on.
  index.adopt({ ...generationOf(edition('1')), collections: [] });
  await index.sync();
  expect(index.collectionList()).toEqual([]);

  faults.clear();
  // The revision is the same, yet an empty list makes the sync ask for collections again and save
  // what it gets.
  expect(await index.sync()).toEqual({ kind: 'current', revision: '5' });
  expect(index.collectionList()).toHaveLength(1);
  expect(stored()).toContain('The Phoenix Collection');

  published = edition('6');
  faults.set('collections.json', () => new Response('', { status: 500 }));
  await index.sync();
  expect(index.collectionList()).toHaveLength(1);

  published = edition('7');
  // A 404 says that there are none, which clears the list, whereas the 500 before it kept the last
  // one.
  faults.set('collections.json', () => new Response('', { status: 404 }));
  await index.sync();
  expect(index.collectionList()).toEqual([]);
});

test('an unknown key is looked up later each time, however often it is shown', async () => {
  const index = await openIndex();
  await index.sync();
  index.noteMiss(LATER);
  // The wait grows with each fruitless lookup and stays at a day. One millisecond short of it
  // nothing is due, and the repeated note in between does not start the wait anew.
  for (const waitMinutes of [5, 30, 360, 1440, 1440]) {
    nowMs += waitMinutes * MINUTE_MS - 1;
    index.noteMiss(LATER);
    expect(index.dueForResolve()).toEqual([]);
    nowMs += 1;
    expect(index.dueForResolve()).toEqual([LATER]);
    expect(await index.resolveMissing([LATER])).toEqual({ resolved: 0, missing: 1, failed: 0 });
  }

  // The revision stays at 5, as a key is asked for by its own document and not through a sync. The
  // rifle's key is already held, so it is dropped before counting.
  published = edition('5', [...TABLE, TABLE[3]!.replace('123', '777').replace('Café', 'Late')]);
  expect(await index.resolveMissing([LATER, REDLINE])).toEqual({
    resolved: 1,
    missing: 0,
    failed: 0,
  });
  expect(index.search('late')).toEqual([LATER]);
  expect(index.status().misses).toBe(0);
  expect((await openIndex()).entry(LATER)?.marketHashNameBase).toBe('Sticker | Late');
});

test('a key that is found counts as a change also while there is no catalogue', async () => {
  const index = newIndex();
  // This read fills the cache with an empty list. Had the version not grown, the last line would
  // get that list again.
  expect(index.allEntries()).toEqual([]);
  const before = index.version;
  expect(await index.resolveMissing([COFFEE])).toMatchObject({ resolved: 1 });
  expect(index.version).toBeGreaterThan(before);
  expect(index.allEntries()).toHaveLength(1);
});

test('a key that was looked up while the clock ran ahead is looked up again', async () => {
  const index = await openIndex();
  await index.sync();
  index.noteMiss(LATER);
  // The miss now lies five hours ahead of the clock; by waiting alone it would be due only after
  // 305 minutes.
  nowMs -= 300 * MINUTE_MS;
  expect(index.dueForResolve()).toEqual([LATER]);
});

test('an answer about another key is a failed lookup, also after a restart', async () => {
  const index = await openIndex();
  await index.sync();
  // A key's document is named by the hash of the key, so the sticker's answer can be served under
  // the other name.
  const other = published.documents.get(`key/${sha256Hex(COFFEE)}.json`);
  faults.set(`key/${sha256Hex(LATER)}.json`, () => new Response(other));
  index.noteMiss(LATER);
  expect(await index.resolveMissing([LATER])).toEqual({ resolved: 0, missing: 0, failed: 1 });
  expect((await openIndex()).lookup(LATER)).toEqual({
    kind: 'unresolved',
    reason: 'lookup-failed',
  });
});

test('a key that the catalogue holds by now is no longer looked up', async () => {
  // Rows were shown before the catalogue had been read, and the last desk ended between two writes.
  writeFileSync(join(folder, 'misses.json'), JSON.stringify([{ key: '7:282:9:' }]));
  const index = newIndex();
  index.noteMiss(REDLINE, 'never-fetched');
  await index.open();
  // Both keys come from the rifle row, which the first copy holds, so adopting it drops the noted
  // miss and the stored one alike.
  expect(index.status().misses).toBe(0);

  // The maker publishes a new catalogue between the question and its answer.
  index.noteMiss(COFFEE);
  // The sync runs inside the lookup, so the key is held by the time the 404 arrives. The answer is
  // then passed over and counts as nothing.
  faults.set(`key/${sha256Hex(COFFEE)}.json`, async () => {
    await index.sync();
    return new Response('', { status: 404 });
  });
  expect(await index.resolveMissing([COFFEE])).toEqual({ resolved: 0, missing: 0, failed: 0 });
  expect(index.status().misses).toBe(0);
});

test('of many misses the forty seen last come first', async () => {
  const index = await openIndex();
  for (let kit = 1; kit <= 45; kit += 1) {
    nowMs += 1;
    index.noteMiss(`1209::4:113=${kit}`);
  }
  // The last key was noted exactly five minutes ago, so all 45 are due and only the limit leaves
  // five out.
  nowMs += 5 * MINUTE_MS;
  const due = index.dueForResolve();
  expect(due).toHaveLength(40);
  expect(due[0]).toBe('1209::4:113=45');
});

test('texts are found without their accents, in one category or in all', async () => {
  const index = await openIndex();
  await index.sync();
  expect(index.search('CAFE')).toEqual([COFFEE, COFFEE_SLAB]);
  expect(index.search('doppler — phase 1')).toEqual(['507:418:3:', '507:418:3:81=0']);
  expect(index.search('', 'Rifle')).toEqual([REDLINE, '7:282:9:']);
  expect(index.categories()).toEqual(['Charm', 'Collectible', 'Knife', 'Rifle', 'Sticker']);
  expect(index.unmarketableKeys()).toEqual(['874::4:']);
  // The rifle and knife pairs. The knife's lower bound of 0 counts, because the filter looks for
  // null and not for a falsy value.
  expect(index.floatEntries()).toHaveLength(4);
});

/**
 * An entry that lacks one field, as a build with another form of entry might have stored it.
 */
const { collectionId: _, ...ofAnotherBuild } = generationOf(edition('9')).entries[0]!;

test.each([
  '[]',
  '{"entries":[]}',
  JSON.stringify(generationOf(edition('9'))),
  JSON.stringify({
    revision: '9',
    entries: [{ ...ofAnotherBuild, rarity: null, image: null }],
    rarities: [],
    images: [],
  }),
])('a stored catalogue of another form, %s, gives way to the copy of the build', async (text) => {
  writeFileSync(join(folder, 'generation.json'), text);
  // Revision '0' with two entries can only be the first copy; a text taken by mistake would show
  // '9' or no entries.
  expect((await openIndex()).status()).toMatchObject({ revision: '0', entries: 2 });
});

test('a document is asked for in one place only', () => {
  expect(catalogueUrl('en-US', 'index.json')).toBe(
    `https://${CATALOGUE_HOST}/free/v1/catalogue/en-US/index.json`,
  );
  expect(() => catalogueUrl('eng', 'index.json')).toThrow(
    'catalogue: language is not a language tag',
  );
  expect(() => catalogueUrl('en', '../../../member/v1/x')).toThrow(
    'catalogue: path escapes the catalogue namespace',
  );
});

test('who searches while the catalogue is opened waits for all of it', async () => {
  const index = newIndex();
  // Not awaited on purpose: `open` sets the promise that `prepare` waits for before it returns.
  void index.open();
  await index.prepare();
  expect(index.search('redline')).toContain(REDLINE);
});

test('what takes long is made between the turns of others, and whole for whoever comes earlier', async () => {
  const index = await openIndex();
  await index.sync();
  let steps = 0;
  const keys = index.deriveGradually(function* () {
    const found: string[] = [];
    for (const { key } of index.allEntries()) {
      steps += 1;
      found.push(key);
      // Longer than one turn may take.
      const endMs = performance.now() + 10;
      // Blocks on the real clock, not on `nowMs`. Each step outlasts the 4 ms of a turn, so one
      // turn cannot finish the seven entries.
      while (performance.now() < endMs);
      yield;
    }
    return found;
  });
  const all = index.allEntries().map(({ key }) => key);
  const preparation = index.prepare();
  await nextTurn();
  expect(steps).toBeLessThan(all.length);
  // Reading early finishes the rest at once and goes on from the steps already made, so the total
  // is seven and not more.
  expect(keys()).toEqual(all);
  expect(steps).toBe(all.length);

  published = edition('6', TABLE.slice(0, 3));
  await index.sync();
  await preparation;
  // The first preparation may have ended before the new catalogue was adopted, so a second one
  // makes sure of it.
  await index.prepare();
  const fewer = index.allEntries().map(({ key }) => key);
  expect(fewer.length).toBeLessThan(all.length);
  // Rifle and knife leave four entries, so 7 + 4 = 11 steps. The read that follows adds none.
  expect(steps).toBe(all.length + fewer.length);
  expect(keys()).toEqual(fewer);
  expect(steps).toBe(all.length + fewer.length);
});

// An empty catalogue must come back as empty too, not as none at all. The entries repeat the seven
// published ones under keys of their own.
test.each([0, 100, 201])('a catalogue of %s items is read back as it was stored', async (size) => {
  const { entries, ...rest } = generationOf(published);
  const stored = {
    ...rest,
    entries: Array.from({ length: size }, (_, paint) => ({
      ...entries[paint % entries.length]!,
      key: `7:${paint}:4:`,
    })),
  };
  const files = new CatalogueFiles(folder);
  await files.save(stored);
  expect(await files.load()).toEqual(stored);
});
