import type { Rarity, SuggestedItem } from '#shared/answers/catalogue.ts';
import type { CatalogueIndex, SearchRow } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import { displayNameOf } from '../naming/names.ts';
import { pictureOf } from '../pictures.ts';
import { foldSearchText, foldText } from '../text.ts';
import { fuzzyRank, type Prepared, prepareText } from './ranking.ts';
import { rowsContaining } from './word-index.ts';

/** All entries that read the same. */
interface NamedItem {
  name: string;
  first: CatalogueEntry;
  keys: number;
}

/** What typed letters are compared with, folded beforehand. */
interface SuggestionIndex {
  items: readonly Prepared<NamedItem>[];
  /** The wanted entries whose searched text contains another. */
  named: (text: string, isWanted: (row: SearchRow) => boolean) => SearchRow[];
  collections: readonly Prepared<{ id: string; name: string }>[];
  categories: readonly Prepared<string>[];
  rarities: readonly Prepared<Rarity>[];
}

export function suggestionIndexOf(catalogue: CatalogueIndex): SuggestionIndex {
  const items = new Map<string, NamedItem>();
  for (const entry of catalogue.allEntries()) {
    const name = displayNameOf(entry);
    const item = items.get(name);
    if (item) item.keys += 1;
    else items.set(name, { name, first: entry, keys: 1 });
  }
  return {
    items: [...items.values()].map((item) => prepareText(item.name, item)),
    named: rowsContaining(catalogue.searchRows()),
    collections: catalogue
      .collectionList()
      .map((collection) => prepareText(collection.name, collection)),
    categories: catalogue.categories().map((category) => prepareText(category, category)),
    rarities: catalogue.rarities().map((rarity) => prepareText(rarity.name, rarity)),
  };
}

export function suggestItems(
  { items }: SuggestionIndex,
  text: string,
  limit: number,
): SuggestedItem[] {
  return fuzzyRank(text, items, limit).map(suggested);
}

/** How many are reordered by what the accounts hold. */
const HOLDINGS_CANDIDATES = 200;

/**
 * What the accounts hold most of comes first. All copies whose name contains an item's count for
 * it, such as the StatTrak™ and Souvenir ones; `held` has the quantity of each match key.
 */
export function rankByHoldings(
  { items, named }: SuggestionIndex,
  text: string,
  limit: number,
  held: ReadonlyMap<string, number>,
): SuggestedItem[] {
  const words = foldText(text).split(/\s+/);
  const heldOf = (name: string) =>
    named(foldSearchText(name), ({ key }) => held.has(key)).reduce(
      (total, { key }) => total + (held.get(key) ?? 0),
      0,
    );
  return fuzzyRank(text, items, HOLDINGS_CANDIDATES)
    .map((item) => {
      const name = foldText(item.name);
      return { item, owned: words.every((word) => name.includes(word)) ? heldOf(item.name) : 0 };
    })
    .sort((one, other) => other.owned - one.owned)
    .slice(0, limit)
    .map(({ item, owned }) => ({ ...suggested(item), owned }));
}

function suggested({ name, first, keys }: NamedItem): SuggestedItem {
  return { name, category: first.category, image: pictureOf(first), keys };
}
