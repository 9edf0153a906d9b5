import type { AccessoryFamily } from '#shared/answers/accessories.ts';
import type {
  AccessoryChoice,
  CollectionTile,
  SkinsPage,
  SkinTile,
  SuggestedKeyword,
  Suggestions,
} from '#shared/answers/catalogue.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import { resolveChips } from '../filters/chips.ts';
import type { Steps } from '../gradual.ts';
import { ACCESSORY_FAMILIES, ACCESSORY_QUALITY } from '../naming/accessories.ts';
import { displayNameOf } from '../naming/names.ts';
import { pictureOf } from '../pictures.ts';
import { skinList } from '../skins.ts';
import { browseIndexOf } from './browse.ts';
import { fuzzyRank, gradeRank, type Prepared, prepareText } from './ranking.ts';
import { rankByHoldings, suggestItems, suggestionIndexOf } from './suggestions.ts';

type SkinsQuery = Omit<CommandOf<'catalogue.skins'>, 'type'>;
type AccessoriesQuery = Omit<CommandOf<'catalogue.accessories'>, 'type'>;

interface SuggestQuery {
  text: string;
  limit?: number;
  /** Adds the weapons, and finds all but items by whole words. */
  browse?: boolean;
  /** Match key → quantity: what the accounts hold comes first. */
  held?: ReadonlyMap<string, number> | null;
}

const LIMIT = 8;
const COLLECTIONS = 5;
const WEAPON_SUGGESTIONS = 6;
const KEYWORDS = 3;
const SKINS_TAIL_DIVISOR = 5;

/** Answers what a person types or browses by. */
export class CatalogueSearch {
  readonly #catalogue: CatalogueIndex;
  readonly #suggestions;
  readonly #browse;
  readonly #accessories;
  #skins: { chips: string; list: () => CatalogueEntry[] } | null = null;

  constructor(catalogue: CatalogueIndex) {
    this.#catalogue = catalogue;
    this.#suggestions = catalogue.deriveGradually(() => suggestionIndexOf(catalogue));
    this.#browse = catalogue.deriveGradually(() => browseIndexOf(catalogue));
    this.#accessories = catalogue.deriveGradually(() => accessoryIndexOf(catalogue));
  }

  suggest({ text, limit = LIMIT, browse = false, held }: SuggestQuery): Suggestions {
    if (!text.trim()) return { items: [], collections: [], keywords: [] };
    const index = this.#suggestions();
    const items = held
      ? rankByHoldings(index, text, limit, held)
      : suggestItems(index, text, limit);
    const collections = Math.min(COLLECTIONS, limit);
    if (!browse) {
      return {
        items,
        collections: fuzzyRank(text, index.collections, collections),
        keywords: [
          ...fuzzyRank(text, index.categories, KEYWORDS).map(categoryKeyword),
          ...fuzzyRank(text, index.rarities, KEYWORDS).map(rarityKeyword),
        ],
      };
    }
    const words = this.#browse();
    return {
      items,
      weapons: gradeRank(text, words.weapons, WEAPON_SUGGESTIONS),
      collections: gradeRank(text, words.collections, collections),
      keywords: [
        ...gradeRank(text, words.categories, KEYWORDS).map(({ name, skins }) => ({
          ...categoryKeyword(name),
          skins,
        })),
        ...gradeRank(text, words.rarities, KEYWORDS).map(rarityKeyword),
      ],
    };
  }

  collectionTiles(): readonly CollectionTile[] {
    return this.#browse().tiles;
  }

  skins({ chips, offset, limit }: SkinsQuery): SkinsPage {
    const key = JSON.stringify(chips);
    if (this.#skins?.chips !== key) {
      this.#skins = { chips: key, list: this.#catalogue.derive(() => this.#skinsOf(chips)) };
    }
    const skins = this.#skins.list();
    // A last page of a few is not worth another request.
    const rest = skins.length - offset - limit;
    const end = rest <= limit / SKINS_TAIL_DIVISOR ? skins.length : offset + limit;
    return {
      total: skins.length,
      skins: skins.slice(offset, end).map(skinTile),
      next: end < skins.length ? end : null,
    };
  }

  #skinsOf(chips: SkinsQuery['chips']): CatalogueEntry[] {
    const { matchKeys = [] } = resolveChips(this.#catalogue, { chips });
    return skinList(matchKeys.flatMap((key) => this.#catalogue.entry(key) ?? []));
  }

  /** Stickers, patches or charms by name. */
  accessories({ family, text, limit = LIMIT }: AccessoriesQuery): AccessoryChoice[] {
    return fuzzyRank(text, this.#accessories()[family], limit).map(({ id, name, entry }) => ({
      id,
      name,
      imageUrl: pictureOf(entry),
    }));
  }
}

function skinTile(entry: CatalogueEntry): SkinTile {
  const { marketHashNameBase: name, category, rarity } = entry;
  return { name, category, rarity, imageUrl: pictureOf(entry) };
}

function categoryKeyword(category: string): SuggestedKeyword {
  return { kind: 'item', text: category, label: category };
}

function rarityKeyword({ id, name }: { id: string; name: string }): SuggestedKeyword {
  return { kind: 'rarity', text: name, label: name, rarityId: id };
}

type AccessoryRow = Prepared<{ id: number; name: string; entry: CatalogueEntry }>;

function* accessoryIndexOf(
  catalogue: CatalogueIndex,
): Steps<Readonly<Record<AccessoryFamily, readonly AccessoryRow[]>>> {
  return {
    sticker: yield* accessoriesOf(catalogue, 'sticker'),
    patch: yield* accessoriesOf(catalogue, 'patch'),
    charm: yield* accessoriesOf(catalogue, 'charm'),
  };
}

function* accessoriesOf(
  catalogue: CatalogueIndex,
  family: AccessoryFamily,
): Steps<readonly AccessoryRow[]> {
  const { defIndex, attribute } = ACCESSORY_FAMILIES[family];
  const start = `${defIndex}::${ACCESSORY_QUALITY}:${attribute}=`;
  const rows: AccessoryRow[] = [];
  for (const entry of catalogue.allEntries()) {
    yield;
    if (!entry.key.startsWith(start)) continue;
    // A charm with a highlight goes on after its number, and cannot be asked for by it.
    const id = Number(entry.key.slice(start.length));
    if (!Number.isSafeInteger(id)) continue;
    const name = displayNameOf(entry);
    rows.push(prepareText(name, { id, name, entry }));
  }
  return rows;
}
