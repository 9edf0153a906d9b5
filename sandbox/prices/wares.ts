import { entriesOf } from '#catalogue/maker/entries.ts';
import type { ItemRow, ItemType } from '#catalogue/maker/table.ts';
import { qualityOf } from '#catalogue/naming/names.ts';
import { WEAR_TIER_LIMITS } from '#shared/items/wear.ts';
import { gameItems } from '../game-items.ts';
import { STORAGE_UNIT } from '../steam/items.ts';

/** One name of the market. */
export interface Ware {
  name: string;
  /** All its luck follows from this. The wears of one skin share it, so they move together. */
  seed: number;
  /** In US cents, in an ordinary year. */
  usualCents: number;
  /** The floats of the whole skin, and those of this wear. */
  floats: { min: number; max: number; from: number; to: number } | null;
}

/** A number between 0 and 1 that is the same whenever it is asked for with the same two. */
export function luck(seed: number, step: number): number {
  let bits = Math.imul(seed ^ Math.imul(step, 0x9e3779b1), 0x85ebca6b);
  bits = Math.imul(bits ^ (bits >>> 15), 0xc2b2ae35);
  return ((bits ^ (bits >>> 16)) >>> 0) / 2 ** 32;
}

export function seedOf(text: string): number {
  let seed = 7;
  for (let index = 0; index < text.length; index += 1) {
    seed = (Math.imul(seed, 31) + text.charCodeAt(index)) | 0;
  }
  return seed;
}

/** A skin loses most over its first hundredths of wear. */
export function wearFactor(float: number): number {
  return 0.7 + 1.3 * Math.exp(-7 * float);
}

const CENTS_BY_TYPE: Partial<Record<ItemType, number>> = {
  melee: 32_000,
  glove: 18_000,
  case: 110,
  key: 900,
  musickit: 450,
  graffiti: 7,
};
const CENTS_BY_RARITY: Record<string, number> = {
  '#b0c3d9': 12,
  '#5e98d9': 25,
  '#4b69ff': 60,
  '#8847ff': 260,
  '#d32ce6': 1100,
  '#eb4b4b': 4200,
  '#e4ae39': 120_000,
};
/** Of the same rarity, these cost less than a weapon does. */
const FACTORS_BY_TYPE: Partial<Record<ItemType, number>> = { sticker: 0.15, patch: 0.3 };
/** What everybody knows the price of, in US cents; skins in the middle of their wear. */
// biome-ignore format: a table
const KNOWN_CENTS: Readonly<Record<string, number>> = {
  'AK-47 | Asiimov': 4100, 'AK-47 | Bloodsport': 6800, 'AK-47 | Case Hardened': 16_500,
  'AK-47 | Fire Serpent': 98_000, 'AK-47 | Redline': 3300, 'AK-47 | Slate': 520,
  'AK-47 | Vulcan': 21_000, 'AWP | Asiimov': 14_500, 'AWP | Atheris': 640,
  'AWP | Dragon Lore': 720_000, 'AWP | Hyper Beast': 3700, 'AWP | Neo-Noir': 3900,
  'Desert Eagle | Printstream': 5200, 'Glock-18 | Fade': 165_000, 'Glock-18 | Vogue': 610,
  'M4A1-S | Hyper Beast': 2900, 'M4A1-S | Player Two': 3100, 'M4A1-S | Printstream': 17_800,
  'M4A4 | Howl': 480_000, 'M4A4 | Neo-Noir': 3400, 'P250 | Asiimov': 980, 'USP-S | Cortex': 450,
  'USP-S | Kill Confirmed': 6100, '★ Butterfly Knife | Fade': 240_000,
  '★ Karambit | Doppler': 125_000, '★ M9 Bayonet | Lore': 88_000,
  'Clutch Case': 95, 'Dreams & Nightmares Case': 170, 'Fracture Case': 62, 'Glove Case': 1150,
  'Kilowatt Case': 74, 'Operation Bravo Case': 7800, 'Recoil Case': 48, 'Revolution Case': 71,
  'Snakebite Case': 52,
};
const QUALITY_FACTORS = { normal: 1, stattrak: 1.8, souvenir: 1.4 };

function waresOf(row: ItemRow): Ware[] {
  const seed = seedOf(row.marketName);
  const ofItsRarity = (CENTS_BY_RARITY[row.rarityColour] ?? 50) * (FACTORS_BY_TYPE[row.type] ?? 1);
  const ofItsLike = CENTS_BY_TYPE[row.type] ?? ofItsRarity;
  const basicCents = KNOWN_CENTS[row.marketName] ?? ofItsLike * 3 ** (2 * luck(seed, 0) - 1);
  const { minFloat: min, maxFloat: max } = row;
  return entriesOf(row, '').flatMap(({ market_hash_name_base: name, marketable }): Ware[] => {
    if (marketable === false || row.definitionIndex === STORAGE_UNIT) return [];
    const usualCents = basicCents * QUALITY_FACTORS[qualityOf(name)];
    if (min === null || max === null) return [{ name, seed, usualCents, floats: null }];
    return WEAR_TIER_LIMITS.flatMap((tier) => {
      const from = Math.max(min, WEAR_TIER_LIMITS[tier.band - 1]?.max ?? 0);
      const to = Math.min(max, tier.max);
      if (from >= to) return [];
      return {
        name: `${name} (${tier.label})`,
        seed,
        usualCents: usualCents * wearFactor((from + to) / 2),
        floats: { min, max, from, to },
      };
    });
  });
}

let wares: ReadonlyMap<string, Ware> | undefined;

/** Everything that the market sells, by its name there. */
export function allWares(): ReadonlyMap<string, Ware> {
  wares ??= new Map(
    gameItems()
      .flatMap(waresOf)
      .map((ware) => [ware.name, ware]),
  );
  return wares;
}
