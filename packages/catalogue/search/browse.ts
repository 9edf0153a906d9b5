import type { CollectionTile, Rarity } from '#shared/answers/catalogue.ts';
import { cachedImageUrl } from '#shared/images.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import type { Steps } from '../gradual.ts';
import { collectionKindOf, isSkinEntry, skinOf, weaponNameOf } from '../skins.ts';
import { foldText, inOrder } from '../text.ts';
import { type Worded, wordsOf } from './ranking.ts';

/** What the Items page is browsed by, with the number of skins behind each. */
interface BrowseIndex {
  weapons: readonly Worded<{ name: string; category: string; skins: number }>[];
  collections: readonly Worded<{ id: string; name: string; skins: number }>[];
  categories: readonly Worded<{ name: string; skins: number }>[];
  rarities: readonly Worded<Rarity>[];
  tiles: readonly CollectionTile[];
}

/** Entries that belong together, and the names of the skins they are copies of. */
interface Group {
  first: CatalogueEntry;
  entries: CatalogueEntry[];
  skins: Set<string>;
}

export function* browseIndexOf(catalogue: CatalogueIndex): Steps<BrowseIndex> {
  const byWeapon = new Map<string, Group>();
  const byCollection = new Map<string, Group>();
  const byCategory = new Map<string, Group>();
  for (const entry of catalogue.allEntries()) {
    yield;
    if (!isSkinEntry(entry)) continue;
    const weapon = weaponNameOf(entry);
    if (weapon) addToGroup(byWeapon, foldText(weapon), entry);
    if (entry.collectionId) addToGroup(byCollection, entry.collectionId, entry);
    addToGroup(byCategory, entry.category, entry);
  }
  return {
    weapons: [...byWeapon.values()].flatMap(({ first, skins }) => {
      const name = weaponNameOf(first);
      if (!name) return [];
      return wordsOf(name, { name, category: first.category, skins: skins.size });
    }),
    collections: catalogue.collectionList().flatMap(({ id, name }) => {
      const skins = byCollection.get(id)?.skins.size;
      return skins ? wordsOf(name, { id, name, skins }) : [];
    }),
    categories: catalogue.categories().flatMap((name) => {
      const skins = byCategory.get(name)?.skins.size;
      return skins ? wordsOf(name, { name, skins }) : [];
    }),
    rarities: catalogue.rarities().map((rarity) => wordsOf(rarity.name, rarity)),
    tiles: [...byCollection]
      .flatMap(([id, { entries, skins }]): CollectionTile[] => {
        const collection = catalogue.collection(id);
        if (!collection) return [];
        const { name, image, releaseDate } = collection;
        const imageUrl = cachedImageUrl(image, 256);
        const kind = collectionKindOf(entries);
        return [{ id, name, imageUrl, skins: skins.size, releaseDate, kind }];
      })
      .sort(newestFirst),
  };
}

function addToGroup(groups: Map<string, Group>, key: string, entry: CatalogueEntry): void {
  const group = groups.get(key) ?? { first: entry, entries: [], skins: new Set() };
  groups.set(key, group);
  group.entries.push(entry);
  group.skins.add(skinOf(entry));
}

/** Collections of an unknown age come last. */
function newestFirst(one: CollectionTile, other: CollectionTile): number {
  const [date, otherDate] = [one.releaseDate ?? '', other.releaseDate ?? ''];
  if (date !== otherDate) return date < otherDate ? 1 : -1;
  return inOrder(one.name, other.name);
}
