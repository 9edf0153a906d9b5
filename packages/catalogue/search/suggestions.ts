import type { Rarity, SuggestedItem } from '#shared/answers/catalogue.ts';
import { cachedImageUrl } from '#shared/images.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import { displayNameOf } from '../naming/names.ts';
import { foldSearchText, foldText } from '../text.ts';
import { fuzzyRank, type Prepared, prepare } from './ranking.ts';

/** All entries that read the same. */
interface NamedItem {
  name: string;
  category: string;
  image: string | null;
  keys: number;
}

/** What typed letters are compared with, folded beforehand. */
export interface SuggestionIndex {
  items: readonly Prepared<NamedItem>[];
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
    else items.set(name, { name, category: entry.category, image: entry.image, keys: 1 });
  }
  return {
    items: [...items.values()].map((item) => prepare(item.name, item)),
    collections: catalogue
      .collectionList()
      .map((collection) => prepare(collection.name, collection)),
    categories: catalogue.categories().map((category) => prepare(category, category)),
    rarities: catalogue.rarities().map((rarity) => prepare(rarity.name, rarity)),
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
const CANDIDATES = 200;

/** What the accounts hold most of comes first; `held` has the quantity of each match key. */
export function suggestHeldItems(
  catalogue: CatalogueIndex,
  { items }: SuggestionIndex,
  text: string,
  limit: number,
  held: ReadonlyMap<string, number>,
): SuggestedItem[] {
  const words = foldText(text).split(/\s+/);
  const hasWords = (folded: string) => words.every((word) => folded.includes(word));
  const heldRows = catalogue.searchRows().flatMap(({ key, haystack }) => {
    const quantity = held.get(key) ?? 0;
    return quantity > 0 && hasWords(haystack) ? [{ haystack, quantity }] : [];
  });
  const quantityOf = quantityByText(heldRows);
  return fuzzyRank(text, items, CANDIDATES)
    .map((item) => {
      // StatTrak™ and Souvenir copies count too: their names contain the plain one.
      const owned = hasWords(foldText(item.name)) ? quantityOf(foldSearchText(item.name)) : 0;
      return { item, owned };
    })
    .sort((one, other) => other.owned - one.owned)
    .slice(0, limit)
    .map(({ item, owned }) => ({ ...suggested(item), owned }));
}

/** Adds up the rows that contain a text. All are searched as one: there may be thousands. */
function quantityByText(rows: readonly { haystack: string; quantity: number }[]) {
  const whole = rows.map(({ haystack }) => `${haystack}\n`).join('');
  return (text: string): number => {
    let total = 0;
    let end = 0;
    let at = whole.indexOf(text);
    for (const { haystack, quantity } of rows) {
      if (at < 0) break;
      end += haystack.length + 1;
      if (at >= end) continue;
      total += quantity;
      at = whole.indexOf(text, end);
    }
    return total;
  };
}

function suggested({ name, category, image, keys }: NamedItem): SuggestedItem {
  return { name, category, image: cachedImageUrl(image), keys };
}
