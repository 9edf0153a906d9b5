import type { ItemQuality } from '#shared/answers/catalogue.ts';
import type { CommandOf, FilterChip, InventoryFilter } from '#shared/commands/types.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import {
  CHARM,
  CHARM_ID,
  HIGHLIGHT_ID,
  PATCH,
  parseMatchKey,
  STICKER,
  STICKER_ID,
} from '../match-keys.ts';
import { weaponOf } from '../search/skins.ts';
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
type AppliedKit = Extract<AppliedRequirement, { kits: unknown }>['kits'][number];

/** What is absent restricts nothing; a list that is there and empty lets nothing through. */
export interface ResolvedChips {
  matchKeys?: string[];
  wearBands?: WearBand[];
  applied?: AppliedRequirement[];
}

/** Chips of one kind widen each other, chips of different kinds narrow. */
export function resolveChips(catalogue: CatalogueIndex, query: ChipQuery): ResolvedChips {
  const chips = query.chips ?? [];
  const textsOf = (...kinds: Chip['kind'][]) =>
    chips.flatMap(({ kind, text }) => (kinds.includes(kind) && text.trim()) || []);
  const keysWhere = (isWanted: (entry: CatalogueEntry) => boolean) =>
    catalogue
      .allEntries()
      .filter(isWanted)
      .map(({ key }) => key);

  const known = new Set(catalogue.categories());
  const named = textsOf('item', 'name');
  const names = named.filter((text) => !known.has(text)).concat(query.search?.trim() || []);
  const categories = named
    .filter((text) => known.has(text))
    .concat(textsOf('type'), query.category?.trim() || []);

  const selections: string[][] = [];
  if (names.length > 0) selections.push(names.flatMap((name) => catalogue.search(name)));
  if (categories.length > 0) {
    selections.push(categories.flatMap((category) => catalogue.search('', category)));
  }
  const weapons = new Set(textsOf('weapon').map(foldText));
  if (weapons.size > 0) {
    selections.push(keysWhere((entry) => weapons.has(foldText(weaponOf(entry) ?? ''))));
  }
  const rarities = chips.filter(
    ({ kind, text, rarityId }) => kind === 'rarity' && (rarityId || text.trim()),
  );
  if (rarities.length > 0) {
    const ids = new Set(rarities.map((chip) => chip.rarityId ?? rarityNamed(catalogue, chip.text)));
    selections.push(keysWhere(({ rarity }) => rarity !== null && ids.has(rarity.id)));
  }
  const collections = textsOf('collection');
  if (collections.length > 0) {
    const ids = new Set(
      catalogue
        .collectionList()
        .filter(({ name }) => collections.some((text) => containsFolded(name, text)))
        .map(({ id }) => id),
    );
    selections.push(
      keysWhere(({ collectionId }) => collectionId !== null && ids.has(collectionId)),
    );
  }
  const qualities = chips.flatMap(({ kind, quality }) => (kind === 'category' && quality) || []);
  if (qualities.length > 0) {
    selections.push(
      keysWhere((entry) =>
        qualities.some((quality) => hasQuality(entry.marketHashNameBase, quality)),
      ),
    );
  }

  const matchKeys = selections.length > 0 ? selections.reduce(narrowed) : null;
  const norms = chips.flatMap(({ kind, op, value }): Norm[] =>
    kind === 'norm' && op && value !== undefined ? [{ op, value }] : [],
  );
  const applied = textsOf('applied').map((text) => ({ kits: kitsOf(catalogue.search(text)) }));
  return {
    ...(matchKeys && { matchKeys: [...new Set(matchKeys)] }),
    ...(norms.length > 0 && {
      wearBands: wearBandsForNorms(
        catalogue.floatEntries(),
        norms,
        matchKeys && new Set(matchKeys),
      ),
    }),
    ...(applied.length > 0 && { applied }),
  };
}

/** Those of the keys that are also among the others. */
export function narrowed(keys: readonly string[], others: readonly string[]): string[] {
  const wanted = new Set(others);
  return keys.filter((key) => wanted.has(key));
}

function rarityNamed(catalogue: CatalogueIndex, text: string): string | undefined {
  return catalogue
    .rarities()
    .find(({ name }) => containsFolded(name, text) || containsFolded(text, name))?.id;
}

function containsFolded(text: string, part: string): boolean {
  return foldText(text).includes(foldText(part));
}

function hasQuality(name: string, quality: ItemQuality): boolean {
  const isStatTrak = /stattrak/i.test(name);
  const isSouvenir = /souvenir/i.test(name);
  if (quality === 'normal') return !isStatTrak && !isSouvenir;
  return quality === 'stattrak' ? isStatTrak : isSouvenir;
}

/** The stickers, patches and charms among the keys, as they are applied to items. */
function kitsOf(keys: readonly string[]): AppliedKit[] {
  return keys.flatMap((key): AppliedKit[] => {
    const item = parseMatchKey(key);
    switch (item?.def) {
      case STICKER:
      case PATCH: {
        const kitId = item.kit.get(STICKER_ID);
        return kitId === undefined ? [] : [{ slot: 'sticker-slot', kitId }];
      }
      case CHARM: {
        const kitId = item.kit.get(CHARM_ID);
        const highlight = item.kit.get(HIGHLIGHT_ID);
        if (kitId === undefined) return [];
        return [{ slot: 'charm-slot', kitId, ...(highlight !== undefined && { highlight }) }];
      }
      default:
        return [];
    }
  });
}
