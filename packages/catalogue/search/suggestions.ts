import type { Rarity, SuggestedItem } from '#shared/answers/catalogue.ts';
import {
  namesWithWhole,
  nameWords,
  rowsNamed,
  type WordedName,
  wordedName,
} from '#shared/items/names.ts';
import type { CatalogueIndex, SearchRow } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import type { Steps } from '../gradual.ts';
import { displayNameOf, withoutWearWords } from '../naming/names.ts';
import { pictureOf } from '../pictures.ts';
import { isMeantBy } from '../skins.ts';
import { foldSearchText } from '../text.ts';
import { fuzzyRank, type Prepared, prepareText, rankNamed } from './ranking.ts';
import { rowsContaining } from './word-index.ts';

/** All entries that read the same. */
interface NamedItem {
  name: string;
  /** The name as a page shows it. */
  shown: string;
  words: WordedName;
  first: CatalogueEntry;
  keys: string[];
}

/** What typed letters are compared with, folded beforehand. */
interface SuggestionIndex {
  items: readonly Prepared<NamedItem>[];
  /** The wanted entries whose searched text contains another. */
  named: (text: string, isWanted: (row: SearchRow) => boolean) => SearchRow[];
  isMeantBy: (name: string, key: string) => boolean;
  collections: readonly Prepared<{ id: string; name: string }>[];
  categories: readonly Prepared<string>[];
  rarities: readonly Prepared<Rarity>[];
}

/** A text as a page shows it. */
const asShown = (text: string) => text.trim().replace(/\s+/g, ' ');

export function* suggestionIndexOf(catalogue: CatalogueIndex): Steps<SuggestionIndex> {
  const items = new Map<string, Prepared<NamedItem>>();
  for (const entry of catalogue.allEntries()) {
    const name = displayNameOf(entry);
    const item = items.get(name);
    if (item) {
      item.value.keys.push(entry.key);
    } else {
      const words = wordedName(name, entry.category);
      const value = { name, shown: asShown(name), words, first: entry, keys: [entry.key] };
      items.set(name, prepareText(name, value));
    }
    yield;
  }
  return {
    items: [...items.values()],
    named: yield* rowsContaining(catalogue.searchRows()),
    isMeantBy: (name, key) => isMeantBy(name, catalogue.entry(key)),
    collections: catalogue
      .collectionList()
      .map((collection) => prepareText(collection.name, collection)),
    categories: catalogue.categories().map((category) => prepareText(category, category)),
    rarities: catalogue.rarities().map((rarity) => prepareText(rarity.name, rarity)),
  };
}

export function suggestItems(index: SuggestionIndex, text: string, limit: number): SuggestedItem[] {
  const { named, alike } = itemsFor(index, text, limit, limit);
  return [...named, ...alike].slice(0, limit).map(suggested);
}

/**
 * The items that the text names, and behind them those that have its letters. Nobody sees the latter
 * where enough are named, and comparing the letters of every name takes longest.
 */
function itemsFor(
  { items }: SuggestionIndex,
  text: string,
  limit: number,
  enough: number,
  held?: ReadonlyMap<string, number>,
): { named: NamedItem[]; alike: NamedItem[] } {
  const wordsOf = ({ value }: Prepared<NamedItem>) => value.words;
  const asTyped = rowsNamed(items, wordsOf, text);
  const asked = asTyped.length > 0 ? text : withoutWearWords(text);
  const rows = asTyped.length > 0 ? asTyped : rowsNamed(items, wordsOf, asked);
  const shown = asShown(text);
  const isWhole = namesWithWhole(nameWords(asked));
  const nearest = (some: readonly Prepared<NamedItem>[]) =>
    rankNamed(text, some, limit, ({ value }) => {
      // The market tells "niko (Gold)  | London 2018" from "NiKo (Gold) | London 2018", of which its
      // pages show one blank each.
      if (value.shown === shown) return 2;
      // "awp prince" is The Prince before it is anything in Princess Pink.
      return isWhole(value.words) ? 1 : 0;
    });
  // Thousands of names have "cologne 2026", and what is held must not be cut off with the rest.
  const ofHeld = rows.filter(({ value }) => value.keys.some((key) => held?.has(key)));
  const named = [...new Set([...nearest(rows), ...nearest(ofHeld)])];
  if (named.length >= enough) return { named, alike: [] };
  const isNamed = new Set(named);
  const alike = fuzzyRank(text, items, limit).filter((item) => !isNamed.has(item));
  return { named, alike };
}

/** How many are reordered by what the accounts hold. */
const HOLDINGS_CANDIDATES = 200;

/**
 * What the accounts hold most of comes first. All copies that an item's name means count for it, such
 * as the StatTrak™ and Souvenir ones of a weapon; `held` has the quantity of each match key.
 */
export function rankByHoldings(
  index: SuggestionIndex,
  text: string,
  limit: number,
  held: ReadonlyMap<string, number>,
): SuggestedItem[] {
  const heldOf = ({ name }: NamedItem) =>
    index
      .named(foldSearchText(name), ({ key }) => held.has(key) && index.isMeantBy(name, key))
      .reduce((total, { key }) => total + (held.get(key) ?? 0), 0);
  const { named, alike } = itemsFor(index, text, HOLDINGS_CANDIDATES, limit, held);
  return [
    ...named
      .map((item) => ({ item, owned: heldOf(item) }))
      .sort((one, other) => other.owned - one.owned),
    ...alike.map((item) => ({ item, owned: 0 })),
  ]
    .slice(0, limit)
    .map(({ item, owned }) => ({ ...suggested(item), owned }));
}

function suggested({ name, first, keys }: NamedItem): SuggestedItem {
  return { name, category: first.category, image: pictureOf(first), keys: keys.length };
}
