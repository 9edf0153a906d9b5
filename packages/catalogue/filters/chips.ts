/*
 * Turns what a person picked or typed into conditions on match keys, float bands and applied kits.
 * Each kind of condition collects its own list of keys from the catalogue, and resolveChips
 * intersects these lists. Float bands are worked out afterwards, because they are limited to the
 * keys that remain. Applied chips go another way: the keys they find are parsed into the kit ids
 * that sit on items, and do not narrow the match keys.
 */
import type { ItemQuality } from '#shared/answers/catalogue.ts';
import type { CommandOf, FilterChip, InventoryFilter } from '#shared/commands/types.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import {
  CHARM,
  CHARM_ATTRIBUTE,
  HIGHLIGHT_ATTRIBUTE,
  PATCH,
  parseMatchKey,
  SLAB_ATTRIBUTE,
  STICKER,
  STICKER_ATTRIBUTE,
} from '../match-keys.ts';
import { isMeantBy, weaponNameOf } from '../skins.ts';
import { foldText } from '../text.ts';
import { type Norm, type WearBand, wearBandsForNorms } from './norms.ts';

type BrowseChip = CommandOf<'catalogue.skins'>['chips'][number];
type Chip = Omit<FilterChip, 'kind'> & { kind: FilterChip['kind'] | BrowseChip['kind'] };

export interface ChipQuery {
  search?: string;
  category?: string;
  chips?: readonly Chip[];
}

type AppliedRequirement = NonNullable<InventoryFilter['applied']>[number];
/**
 * Requirements come in more than one form; this picks the one that lists kits.
 */
type AppliedKit = Extract<AppliedRequirement, { kits: unknown }>['kits'][number];

/** What is absent restricts nothing; a list that is there and empty lets nothing through. */
export interface ResolvedChips {
  matchKeys?: string[];
  wearBands?: WearBand[];
  applied?: AppliedRequirement[];
}

/** Chips of one kind widen each other, chips of different kinds narrow. */
export function resolveChips(catalogue: CatalogueIndex, query: ChipQuery): ResolvedChips {
  const { chips = [] } = query;
  const selections = selectionsOf(catalogue, query);
  // Null means that nothing was asked, and the check also keeps reduce from throwing on an empty
  // array. The set drops repeats, as when two names find the same key.
  const matchKeys = selections.length > 0 ? [...new Set(selections.reduce(narrowed))] : null;
  // A value of 0 is a valid norm, so it is compared with undefined and not tested for truth.
  const norms = chips.flatMap(({ kind, op, value }): Norm[] =>
    kind === 'norm' && op && value !== undefined ? [{ op, value }] : [],
  );
  // Each applied text stays a requirement of its own. One that finds no sticker, patch or charm
  // keeps an empty list of kits and is not dropped.
  const applied = textsOf(chips, 'applied').map((text) => ({
    kits: appliedFromKeys(keysOfItem(catalogue, text)),
  }));
  const wanted = () => matchKeys && new Set(matchKeys);
  // Absent conditions get no property at all, since filters.ts counts properties to see whether a
  // filter restricts anything. An empty array is truthy, so matchKeys is kept even when no key is
  // left in it.
  return {
    ...(matchKeys && { matchKeys }),
    ...(norms.length > 0 && {
      wearBands: wearBandsForNorms(catalogue.floatEntries(), norms, wanted()),
    }),
    ...(applied.length > 0 && { applied }),
  };
}

/** The keys that each kind of condition selects; what is not asked for has no list. */
function selectionsOf(catalogue: CatalogueIndex, query: ChipQuery): string[][] {
  const { chips = [], search = '', category = '' } = query;
  const selections: string[][] = [];
  const selectWhere = (isWanted: (entry: CatalogueEntry) => boolean) => {
    const entries = catalogue.allEntries().filter(isWanted);
    selections.push(entries.map(({ key }) => key));
  };

  const known = new Set(catalogue.categories());
  const named = textsOf(chips, 'item', 'name');
  // An item or name chip whose text is exactly a category, such as Sticker, selects by category
  // below. The search text is not checked for that, and a blank one adds nothing.
  const names = named.filter((text) => !known.has(text)).concat(search.trim() || []);
  const chosen = new Set(textsOf(chips, 'item'));
  const keysNamed = (name: string) =>
    chosen.has(name) ? keysOfItem(catalogue, name) : catalogue.search(name);
  if (names.length > 0) selections.push(names.flatMap(keysNamed));

  const categories = new Set(
    named.filter((text) => known.has(text)).concat(textsOf(chips, 'type'), category.trim() || []),
  );
  if (categories.size > 0) selectWhere((entry) => categories.has(entry.category));

  const weapons = new Set(textsOf(chips, 'weapon').map(foldText));
  if (weapons.size > 0) selectWhere((entry) => weapons.has(foldText(weaponNameOf(entry) ?? '')));

  const rarities = chips.filter(
    ({ kind, text, rarityId }) => kind === 'rarity' && (rarityId || text.trim()),
  );
  if (rarities.length > 0) {
    // A text that fits no rarity gives undefined, which equals no entry's rarity id, so that chip
    // selects nothing.
    const ids = new Set(rarities.map((chip) => chip.rarityId ?? rarityNamed(catalogue, chip.text)));
    selectWhere(({ rarity }) => rarity !== null && ids.has(rarity.id));
  }

  const collections = textsOf(chips, 'collection');
  if (collections.length > 0) {
    const isWanted = (name: string) => collections.some((text) => containsFolded(name, text));
    const wanted = catalogue.collectionList().filter(({ name }) => isWanted(name));
    const ids = new Set(wanted.map(({ id }) => id));
    selectWhere(({ collectionId }) => collectionId !== null && ids.has(collectionId));
  }

  // Chips of the kind "category" carry a quality, not a category of the catalogue.
  const qualities = chips.flatMap(({ kind, quality }) => (kind === 'category' && quality) || []);
  if (qualities.length > 0) {
    selectWhere(({ marketHashNameBase: name }) => qualities.some((one) => hasQuality(name, one)));
  }
  return selections;
}

/** A text that is no item's whole name means all that have its words. */
function keysOfItem(catalogue: CatalogueIndex, name: string): string[] {
  const found = catalogue.search(name);
  const meant = found.filter((key) => isMeantBy(name, catalogue.entry(key)));
  return meant.length > 0 ? meant : found;
}

function textsOf(chips: readonly Chip[], ...kinds: Chip['kind'][]): string[] {
  return chips.flatMap(({ kind, text }) => (kinds.includes(kind) && text.trim()) || []);
}

/** Those of the keys that are also among the others. */
export function narrowed(keys: readonly string[], others: readonly string[]): string[] {
  const wanted = new Set(others);
  // Order and repeats are those of the first list.
  return keys.filter((key) => wanted.has(key));
}

function rarityNamed(catalogue: CatalogueIndex, text: string): string | undefined {
  // Either text may contain the other, so "classif" is enough for a longer name, and a longer text
  // finds the name within it. The first fit wins.
  return catalogue
    .rarities()
    .find(({ name }) => containsFolded(name, text) || containsFolded(text, name))?.id;
}

function containsFolded(text: string, part: string): boolean {
  return foldText(text).includes(foldText(part));
}

function hasQuality(name: string, quality: ItemQuality): boolean {
  const isStatTrak = name.includes('StatTrak');
  const isSouvenir = name.includes('Souvenir');
  if (quality === 'normal') return !isStatTrak && !isSouvenir;
  return quality === 'stattrak' ? isStatTrak : isSouvenir;
}

/** The stickers, patches and charms among the keys, as they are applied to items. */
function appliedFromKeys(keys: readonly string[]): AppliedKit[] {
  return keys.flatMap((key): AppliedKit[] => {
    const item = parseMatchKey(key);
    switch (item?.def) {
      case STICKER:
      case PATCH: {
        const kitId = item.kit.get(STICKER_ATTRIBUTE);
        return kitId === undefined ? [] : [{ slot: 'sticker-slot', kitId }];
      }
      case CHARM: {
        const kitId = item.kit.get(CHARM_ATTRIBUTE);
        const highlight = item.kit.get(HIGHLIGHT_ATTRIBUTE);
        // What is applied tells of a slab only that it is one, and not which sticker it holds.
        if (kitId === undefined || item.kit.has(SLAB_ATTRIBUTE)) return [];
        // The key 1355::12:299=36,314=5 gives kit 36 with highlight 5. Without a highlight the
        // property is left out.
        return [{ slot: 'charm-slot', kitId, ...(highlight !== undefined && { highlight }) }];
      }
      default:
        return [];
    }
  });
}
