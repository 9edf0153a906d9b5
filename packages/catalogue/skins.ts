import type { CollectionTile } from '#shared/answers/catalogue.ts';
import type { CatalogueEntry } from './entries.ts';
import { displayNameOf, QUALITY_ORDER, qualityOf, stripQuality } from './naming/names.ts';
import { inOrder } from './text.ts';

// A skin is what an item looks like, whatever its wear and quality: one tile of the Items page.

const WEAPON_CATEGORIES: ReadonlySet<string> = new Set([
  'Pistol',
  'Rifle',
  'SMG',
  'Heavy',
  'Knife',
  'Gloves',
  'Equipment',
]);

function isWeaponEntry({ category }: CatalogueEntry): boolean {
  return WEAPON_CATEGORIES.has(category);
}

/**
 * Whether who chooses an item by its whole name means this one. "Sticker | Max" is no "Sticker | Max (Holo)",
 * and "★ Bayonet | Fade" no M9 Bayonet. "AK-47" is any of its finishes, in every quality.
 */
export function isMeantBy(name: string, entry: CatalogueEntry | null): boolean {
  if (entry === null || !isWeaponEntry(entry)) return entry?.marketHashNameBase === name;
  const chosen = stripQuality(name);
  const own = stripQuality(displayNameOf(entry));
  return own === chosen || [' | ', ' — '].some((more) => own.startsWith(chosen + more));
}

export function isSkinEntry(entry: CatalogueEntry): boolean {
  return entry.marketable !== false && !isPlainWeapon(entry);
}

/** A weapon without a finish; a knife without one is still worth showing. */
function isPlainWeapon(entry: CatalogueEntry): boolean {
  const name = entry.marketHashNameBase;
  return isWeaponEntry(entry) && !name.includes(' | ') && !name.startsWith('★');
}

/** The weapon that the skin is for, unless that says no more than its category. */
export function weaponNameOf(entry: CatalogueEntry): string | null {
  if (!isWeaponEntry(entry) || !isSkinEntry(entry)) return null;
  const [weapon = ''] = withoutStar(skinOf(entry)).split(' | ');
  return weapon.trim() !== entry.category && weapon.trim() ? weapon.trim() : null;
}

export function skinOf({ marketHashNameBase }: CatalogueEntry): string {
  return stripQuality(marketHashNameBase);
}

function withoutStar(name: string): string {
  return name.replace(/^★ /, '');
}

const RARITY_ORDER = [
  'common',
  'uncommon',
  'rare',
  'mythical',
  'legendary',
  'ancient',
  'contraband',
];

function rarityRank({ rarity }: CatalogueEntry): number {
  const [word = ''] = (rarity?.id ?? '').replace(/^rarity_/, '').split('_');
  return RARITY_ORDER.indexOf(word) + 1;
}

/** One entry for each skin, the plain quality with a picture if there is one; the rarest first. */
export function skinList(entries: readonly CatalogueEntry[]): CatalogueEntry[] {
  const skins = new Map<string, CatalogueEntry>();
  for (const entry of entries) {
    if (!isSkinEntry(entry)) continue;
    const skin = skinOf(entry);
    const kept = skins.get(skin);
    if (!kept || preferEntry(entry, kept)) skins.set(skin, entry);
  }
  const sortable = [...skins].map(([skin, entry]) => ({
    entry,
    name: withoutStar(skin),
    rank: rarityRank(entry),
  }));
  return sortable
    .sort((one, other) => other.rank - one.rank || inOrder(one.name, other.name))
    .map(({ entry }) => entry);
}

function preferEntry(entry: CatalogueEntry, kept: CatalogueEntry): boolean {
  const rank = ({ marketHashNameBase }: CatalogueEntry) =>
    QUALITY_ORDER.indexOf(qualityOf(marketHashNameBase));
  const difference = rank(entry) - rank(kept);
  return difference < 0 || (difference === 0 && !kept.image && Boolean(entry.image));
}

const COLLECTION_KIND_BY_CATEGORY: ReadonlyMap<string, CollectionTile['kind']> = new Map([
  ['Sticker', 'sticker'],
  ['Charm', 'charm'],
  ['Agent', 'agent'],
]);

/** What a collection is, judged by its skins: only those of cases exist as StatTrak™. */
export function collectionKindOf(skins: readonly CatalogueEntry[]): CollectionTile['kind'] {
  const weapons = skins.filter(isWeaponEntry);
  if (weapons.length > 0) {
    const hasStatTrak = weapons.some((entry) => qualityOf(entry.marketHashNameBase) === 'stattrak');
    return hasStatTrak ? 'case' : 'collection';
  }
  const [category = '', ...others] = new Set(skins.map((skin) => skin.category));
  return (others.length === 0 && COLLECTION_KIND_BY_CATEGORY.get(category)) || 'other';
}
