import type { ItemQuality, ItemVariant, ItemVariants } from '#shared/answers/catalogue.ts';
import { cachedImageUrl } from '#shared/images.ts';
import { WEAR_TIER_LIMITS } from '#shared/items/wear.ts';
import type { CatalogueEntry } from '../entries.ts';
import { pictureOf } from '../pictures.ts';
import { foldText } from '../text.ts';
import { type KnownItems, keysByName } from './known-items.ts';
import { qualityOf, stripQuality, wearSuffixOf } from './names.ts';

const QUALITY_LABELS: Readonly<Record<ItemQuality, string>> = {
  normal: 'Normal',
  stattrak: 'StatTrak™',
  souvenir: 'Souvenir',
};

/** In which wears and qualities the item of a market name exists. A phase may follow the name. */
export function variantsOf(items: KnownItems, asked: string): ItemVariants {
  const [marketName = '', phase = null] = asked.split(' — ').map((part) => part.trim());
  const one = variantsAlone(items, marketName, phase);
  const names = one.known ? items.names().qualities.get(foldText(stripQuality(one.base))) : null;
  const skin = names?.[0] ?? one.base;
  if (!names || names.length < 2) return { ...one, skin, qualities: [] };

  const wear = wearSuffixOf(marketName);
  const qualities = names.map((name) => {
    const { variants } = name === one.base ? one : variantsAlone(items, name, null);
    const sameWear = variants.find(({ label }) => label !== null && label === wear);
    const id = qualityOf(name);
    return {
      id,
      label: QUALITY_LABELS[id],
      name: (sameWear ?? variants[0])?.name ?? name,
      current: name === one.base,
    };
  });
  return { ...one, skin, qualities };
}

type BaseVariants = Omit<ItemVariants, 'skin' | 'qualities'>;

function variantsAlone(items: KnownItems, name: string, phase: string | null): BaseVariants {
  const { catalogue } = items;
  const entries = keysByName(items, name).flatMap((key) => catalogue.entry(key) ?? []);
  const [first] = entries;
  if (!first) return unknownItem(name);

  const pictured =
    entries.find((entry) => phase !== null && entry.phase === phase && entry.image) ??
    entries.find(({ image }) => image) ??
    first;
  const ranges = entries.flatMap(({ minFloat, maxFloat }) =>
    minFloat === null || maxFloat === null ? [] : [{ minFloat, maxFloat }],
  );
  const range = ranges.length > 0 && {
    minFloat: Math.min(...ranges.map(({ minFloat }) => minFloat)),
    maxFloat: Math.max(...ranges.map(({ maxFloat }) => maxFloat)),
  };
  const base = first.marketHashNameBase;
  const keys = entries.map(({ key }) => key);
  const collected = entries.find(({ collectionId }) => collectionId !== null);
  const collection = catalogue.collection(collected?.collectionId ?? null);
  return {
    base,
    known: true,
    category: pictured.category,
    rarity: pictured.rarity,
    imageUrl: pictureOf(pictured),
    marketable: marketableOf(entries),
    minFloat: range ? range.minFloat : null,
    maxFloat: range ? range.maxFloat : null,
    collection: collection && {
      id: collection.id,
      name: collection.name,
      imageUrl: cachedImageUrl(collection.image, 256),
    },
    variants: entries.some(({ wearSuffixed }) => wearSuffixed)
      ? wearVariants(base, keys, range || { minFloat: 0, maxFloat: 1 })
      : [{ name: base, tier: null, label: null, band: null, keys }],
  };
}

/** One for each wear that the item's floats reach. */
function wearVariants(
  base: string,
  keys: string[],
  { minFloat, maxFloat }: { minFloat: number; maxFloat: number },
): ItemVariant[] {
  return WEAR_TIER_LIMITS.filter(({ max }, position) => {
    const from = WEAR_TIER_LIMITS[position - 1]?.max ?? 0;
    return from < maxFloat && max > minFloat;
  }).map(({ code, label, band }) => ({
    name: `${base} (${label})`,
    tier: code,
    label,
    band,
    keys,
  }));
}

function marketableOf(entries: readonly CatalogueEntry[]): boolean | null {
  if (entries.every(({ marketable }) => marketable === false)) return false;
  return entries.some(({ marketable }) => marketable) || null;
}

function unknownItem(name: string): BaseVariants {
  return {
    base: name,
    known: false,
    category: null,
    rarity: null,
    imageUrl: null,
    marketable: null,
    minFloat: null,
    maxFloat: null,
    collection: null,
    variants: [{ name, tier: null, label: null, band: null, keys: [] }],
  };
}
