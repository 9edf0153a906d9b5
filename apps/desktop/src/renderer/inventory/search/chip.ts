export type Comparison = '>' | '>=' | '<' | '<=' | '=';
export type Quality = 'stattrak' | 'souvenir' | 'normal';
export type LockKind = 'market' | 'trade';
export type Accessory = 'sticker' | 'charm';

export type ChipKind =
  | 'wear'
  | 'float'
  | 'norm'
  | 'seed'
  | 'category'
  | 'rarity'
  | 'collection'
  | 'unit'
  | 'account'
  | 'where'
  | 'tradable'
  | 'lock'
  | 'applied'
  | 'item'
  | 'name'
  | 'weapon'
  | 'type';

/** One condition of a search. A field that is not set is left out: its presence is asked for. */
export interface SearchChip {
  kind: ChipKind;
  text: string;
  op?: Comparison;
  value?: number;
  minWear?: number;
  maxWear?: number;
  quality?: Quality;
  location?: 'MAIN' | 'CASKET';
  listed?: true;
  lock?: LockKind;
  accessory?: Accessory;
  rarityId?: string;
  accountId?: string;
  casketId?: string;
}

/** A float that is "about" a value lies this close to it. */
const FLOAT_TOLERANCE = 0.0005;

interface WearTier {
  code: string;
  min: number;
  max: number;
}

export function wearChip({ code, min, max }: WearTier): SearchChip {
  return { kind: 'wear', text: code.toLowerCase(), minWear: min, maxWear: max };
}

export function floatChip(op: Comparison, value: number): SearchChip {
  const chip: SearchChip = { kind: 'float', text: `${op} ${value}`, op, value };
  switch (op) {
    case '>':
    case '>=':
      return { ...chip, minWear: value };
    case '<':
    case '<=':
      return { ...chip, maxWear: value };
    case '=':
      return {
        ...chip,
        minWear: Math.max(0, value - FLOAT_TOLERANCE),
        maxWear: Math.min(1, value + FLOAT_TOLERANCE),
      };
  }
}

export function categoryChip(quality: Quality, text: string = quality): SearchChip {
  return { kind: 'category', text, quality };
}

export function lockChip(lock: LockKind, text: string = lock): SearchChip {
  return { kind: 'lock', text, lock };
}

/** Anything in that kind of slot. */
export function appliedChip(accessory: Accessory): SearchChip {
  return { kind: 'applied', text: accessory === 'sticker' ? 'stickers' : 'charm', accessory };
}

export const TRADABLE: SearchChip = { kind: 'tradable', text: 'tradable' };

// Storage units and places answer the same question, so one takes the other's place.
const SLOTS: Partial<Record<ChipKind, string>> = {
  wear: 'wear',
  where: 'where',
  unit: 'where',
  tradable: 'tradable',
  lock: 'lock',
  seed: 'seed',
  category: 'category',
};

/** Kinds with a slot stand once in a search; the others may repeat. */
export function slotOf(kind: ChipKind): string | null {
  return SLOTS[kind] ?? null;
}
