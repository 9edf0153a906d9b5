import { readFileSync } from 'node:fs';
import type { CatalogueEntry } from './entries.ts';
import { ItemCatalogue } from './item-catalogue.ts';
import { generationOf, publishCatalogue } from './maker/publish.ts';
import { allItemRows } from './maker/table.ts';
import { CatalogueSource } from './source.ts';

const table = new URL('./maker/items/items.tsv', import.meta.url);
const rows = allItemRows(readFileSync(table, 'utf8'));

/** A small schema in the form in which CSFloat answers with its own. */
export const CSFLOAT_SCHEMA = {
  weapons: {
    7: { type: 'Rifles', paints: { 0: {}, 282: {} } },
    1: { type: 'Pistols', paints: { 37: {} } },
    507: { type: 'Knives', paints: { 38: {} } },
    5030: { type: 'Gloves', paints: { 10006: {} } },
    odd: { type: 'Rifles', paints: {} },
  },
  stickers: { 123: {}, 777: {} },
  keychains: { 5: {} },
  highlight_reels: { 2: {} },
  music_kits: { 3: {} },
  agents: { 4613: {} },
  collectibles: { 6001: {} },
  containers: { 4001: {}, 4002: {} },
};

const noNetwork = () => Promise.reject(new Error('This test reaches no network.'));

/** A catalogue that stays in memory and holds no generation yet. */
export function emptyItems(): ItemCatalogue {
  return new ItemCatalogue({
    userData: '/dev/null',
    source: new CatalogueSource({ language: 'en', timeoutMs: 1, fetch: noNetwork }),
    fetchCsfloatSchema: noNetwork,
    firstCopy: '/dev/null',
  });
}

/** A catalogue of the real items of these market names, in all their qualities and phases. */
export function itemsNamed(...names: string[]): ItemCatalogue {
  return itemsFrom(rows.filter(({ marketName }) => names.includes(marketName)));
}

/** The whole game. */
export function allItems(): ItemCatalogue {
  return itemsFrom(rows);
}

function itemsFrom(some: typeof rows): ItemCatalogue {
  const items = emptyItems();
  const edition = { revision: '1', generatedAt: '2026-03-01T10:00:00.000Z' };
  items.catalogue.adopt(generationOf(publishCatalogue(some, edition)));
  return items;
}

/** Adds an entry that the table of items has none like, to those of a catalogue. */
export function addEntries(items: ItemCatalogue, ...entries: Partial<CatalogueEntry>[]): void {
  items.catalogue.adopt({
    revision: '2',
    fetchedAt: '2026-03-01T10:00:00.000Z',
    etag: null,
    collections: [],
    entries: [
      ...items.catalogue.allEntries(),
      ...entries.map((entry) => ({
        key: '',
        marketHashNameBase: '',
        wearSuffixed: false,
        category: '',
        rarity: null,
        collectionId: null,
        phase: null,
        minFloat: null,
        maxFloat: null,
        image: null,
        marketable: null,
        ...entry,
      })),
    ],
  });
}
