import type { CollectionTile, Rarity } from '#shared/answers/catalogue.ts';
import { cachedImageUrl } from '#shared/images.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import { addTo } from '../lists.ts';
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

export function browseIndexOf(catalogue: CatalogueIndex): BrowseIndex {
  const byWeapon = new Map<string, CatalogueEntry[]>();
  const byCollection = new Map<string, CatalogueEntry[]>();
  const byCategory = new Map<string, CatalogueEntry[]>();
  for (const entry of catalogue.allEntries()) {
    if (!isSkinEntry(entry)) continue;
    const weapon = weaponNameOf(entry);
    if (weapon) addTo(byWeapon, foldText(weapon), entry);
    if (entry.collectionId) addTo(byCollection, entry.collectionId, entry);
    addTo(byCategory, entry.category, entry);
  }
  return {
    weapons: [...byWeapon.values()].flatMap((entries) => {
      const [first] = entries;
      const name = first && weaponNameOf(first);
      if (!name) return [];
      return wordsOf(name, { name, category: first.category, skins: skinsAmong(entries) });
    }),
    collections: catalogue.collectionList().flatMap(({ id, name }) => {
      const skins = skinsAmong(byCollection.get(id));
      return skins > 0 ? wordsOf(name, { id, name, skins }) : [];
    }),
    categories: catalogue.categories().flatMap((name) => {
      const skins = skinsAmong(byCategory.get(name));
      return skins > 0 ? wordsOf(name, { name, skins }) : [];
    }),
    rarities: catalogue.rarities().map((rarity) => wordsOf(rarity.name, rarity)),
    tiles: [...byCollection]
      .flatMap(([id, entries]): CollectionTile[] => {
        const collection = catalogue.collection(id);
        if (!collection) return [];
        const { name, image, releaseDate } = collection;
        const skins = skinsAmong(entries);
        const kind = collectionKindOf(entries);
        return [{ id, name, imageUrl: cachedImageUrl(image, 256), skins, releaseDate, kind }];
      })
      .sort(newestFirst),
  };
}

function skinsAmong(entries: readonly CatalogueEntry[] = []): number {
  return new Set(entries.map(skinOf)).size;
}

/** Collections of an unknown age come last. */
function newestFirst(one: CollectionTile, other: CollectionTile): number {
  const [date, otherDate] = [one.releaseDate ?? '', other.releaseDate ?? ''];
  if (date !== otherDate) return date < otherDate ? 1 : -1;
  return inOrder(one.name, other.name);
}
