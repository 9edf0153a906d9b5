import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppliedAccessory } from '#shared/answers/inventory.ts';
import { ItemCatalogue } from './item-catalogue.ts';
import { nameAccessory } from './naming/accessories.ts';
import { enrich } from './naming/rows.ts';
import { variantsOf } from './naming/variants.ts';
import { CatalogueSource } from './source.ts';
import { CSFLOAT_SCHEMA, itemsNamed } from './testing.ts';

const GOLD = 'Sticker | Kestrels (Gold) | Cologne 2027';
const named = (market_hash_name: string) => ({ market_hash_name });
const schema = {
  ...CSFLOAT_SCHEMA,
  stickers: {
    37: named('Sticker | Crown, as CSFloat has it'),
    99777: named(GOLD),
    99778: {},
    99779: named('Patch | Kestrels | Cologne 2027'),
    99780: named('Aufkleber | Kestrels'),
  },
  keychains: { 900: named("Charm | Lil' Kestrel") },
  music_kits: { 901: named('Music Kit | Kestrels, Aloft') },
  agents: { 9001: named('Falconer | Kestrels') },
  collectibles: { 9002: named('Kestrel Pin'), 9003: named('Cologne 2027 Silver Coin') },
  containers: { 9004: named('Cologne 2027 Inferno Souvenir Highlight Package') },
};

let folder: string;
let list: object;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-told-'));
  list = schema;
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A desk whose catalogue knows the sticker with the number 37, and no maker. */
async function openItems(): Promise<ItemCatalogue> {
  const items = new ItemCatalogue({
    userData: folder,
    source: new CatalogueSource({
      language: 'en',
      timeoutMs: 1000,
      fetch: () => Promise.reject(new Error('no such host')),
    }),
    fetchCsfloatSchema: async () => Response.json(list),
    firstCopy: join(folder, 'none.json'),
  });
  adopt(items, 'Sticker | Crown (Foil)', 'AK-47 | Redline');
  await items.open();
  return items;
}

function adopt(items: ItemCatalogue, ...names: string[]): void {
  const entries = [...itemsNamed(...names).catalogue.allEntries()];
  items.catalogue.adopt({ revision: '1', fetchedAt: '', etag: null, entries, collections: [] });
}

test.each([
  ['1209::4:113=99777', GOLD, 'Sticker'],
  ['1355::4:299=37,321=99777', 'Sticker Slab | Kestrels (Gold) | Cologne 2027', 'Charm'],
  ['1209::4:113=99778', null, null],
  ['4609::4:113=99779', 'Patch | Kestrels | Cologne 2027', 'Patch'],
  // Such a name has no order book, or another item's.
  ['1209::4:113=99780', null, null],
  ['1209::4:113=37', 'Sticker | Crown (Foil)', 'Sticker'],
  ['1355::4:299=900', "Charm | Lil' Kestrel", 'Charm'],
  ['1314::4:166=901', 'Music Kit | Kestrels, Aloft', 'Music Kit'],
  ['1314::9:166=901', 'StatTrak™ Music Kit | Kestrels, Aloft', 'Music Kit'],
  ['9001::4:', 'Falconer | Kestrels', 'Agent'],
  ['9002::4:', 'Kestrel Pin', 'Collectible'],
  ['9003::4:', null, 'Collectible'],
  ['9004::13:', 'Cologne 2027 Inferno Souvenir Highlight Package', 'Container'],
])("%s is sold as %s where only CSFloat's list names it", async (matchKey, name, category) => {
  const items = await openItems();
  expect(enrich(items, { matchKey: '1209::4:113=99777' }).name).toBe('Def 0');
  await items.refreshCsfloatKinds();
  expect(enrich(items, { matchKey })).toMatchObject({ marketHashName: name, category });
  // The next desk reads no list for hours.
  list = {};
  expect(enrich(await openItems(), { matchKey })).toMatchObject({ marketHashName: name, category });
});

test('it is found by half its name, applied to a skin, and on its page, until the catalogue has it', async () => {
  const items = await openItems();
  expect(items.search.suggest({ text: 'kestrels gold' }).items).toEqual([]);
  await items.refreshCsfloatKinds();
  expect(items.search.suggest({ text: 'kestrels gold' }).items[0]?.name).toBe(GOLD);
  expect(items.catalogue.search('kest gold 27')).toContain('1209::4:113=99777');
  expect(variantsOf(items, GOLD)).toMatchObject({ known: true, category: 'Sticker' });
  const applied = { kind: 'sticker-slot', kitId: 99777, wrappedKitId: null } as AppliedAccessory;
  expect(nameAccessory(items.catalogue, applied)).toMatchObject({ marketHashName: GOLD });

  // It is still looked up, since the maker has its picture and rarity too.
  expect(items.catalogue.status().misses).toBe(1);
  const [crown] = itemsNamed('Sticker | Crown (Foil)').catalogue.allEntries();
  const entry = { ...crown!, key: '1209::4:113=99777', marketHashNameBase: 'Sticker | Renamed' };
  items.catalogue.adopt({
    revision: '2',
    fetchedAt: '',
    etag: null,
    entries: [entry],
    collections: [],
  });
  await items.refreshCsfloatKinds();
  expect(enrich(items, { matchKey: entry.key })).toMatchObject({
    name: 'Sticker | Renamed',
    rarity: crown!.rarity,
  });
  expect(items.search.suggest({ text: 'kestrels gold' }).items).not.toMatchObject([{ name: GOLD }]);
});

test('a skin that no list names is called what Steam calls a copy of it, in every wear', async () => {
  const items = await openItems();
  const rifle = {
    matchKey: '7:1401:9:',
    defIndex: 7,
    paintIndex: 1401,
    quality: 9,
    paintWear: 0.2,
  };
  const told = { matchKey: '7:1401:9:', neverTrades: 0 } as const;
  const ask = vi.fn(async () => [{ ...told, marketName: 'StatTrak™ AK-47 | Aloft (Well-Worn)' }]);
  // Nothing without a name was shown.
  expect(await items.nameAsVenuesDo(ask)).toBe(false);
  expect(enrich(items, rifle).name).toBe('StatTrak™ · Def 7 · Paint 1401 (Field-Tested)');
  expect(await items.nameAsVenuesDo(ask)).toBe(true);
  expect(ask.mock.calls).toEqual([[['7:1401:9:']]]);
  expect(enrich(items, rifle)).toMatchObject({
    marketHashName: 'StatTrak™ AK-47 | Aloft (Field-Tested)',
    category: 'Rifle',
  });
  expect(items.search.suggest({ text: 'aloft' }).items[0]).toMatchObject({ category: 'Rifle' });
  expect(await items.nameAsVenuesDo(ask)).toBe(false);
  expect(ask).toHaveBeenCalledOnce();
});

test('the phases of a new knife are told apart, though Steam calls them all the same', async () => {
  const items = await openItems();
  const [known] = itemsNamed('★ Flip Knife | Doppler').catalogue.allEntries();
  const entries = [{ ...known!, key: '505:415:3:', phase: 'Ruby' }];
  items.catalogue.adopt({ revision: '2', fetchedAt: '', etag: null, entries, collections: [] });
  const keys = ['599:415:3:', '599:1999:3:'];
  const phases = () => keys.map((matchKey) => enrich(items, { matchKey }).skinPhase);
  phases();
  await items.nameAsVenuesDo(async () =>
    keys.map((matchKey) => ({
      matchKey,
      marketName: '★ Talon | Doppler (Factory New)',
      neverTrades: 0,
    })),
  );
  expect(phases()).toEqual(['Ruby', 'Paint 1999']);
});
