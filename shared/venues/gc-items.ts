/** How the game coordinator writes an attribute's value. */
export type GcAttributeKind = 'uint32' | 'float' | 'floored-float' | 'string' | 'vector';

export interface GcItemAttribute {
  defIndex: number;
  /** The value as the game coordinator sent it. */
  valueBytes?: Uint8Array;
  kind?: GcAttributeKind;
  value?: number | string;
}

/** One unit as the CS2 game coordinator shows it. A field it did not give is left out. */
export interface GcItem {
  /** The asset id. */
  id: string;
  defIndex: number;
  quality: number;
  quantity?: number;
  paintIndex?: number;
  paintWear?: number;
  paintSeed?: number;
  rarity?: number;
  flags?: number;
  origin?: number;
  tradableAfter?: string;
  /** The storage unit that holds it; absent or null for a unit in the main inventory. */
  casketId?: string | null;
  /** For a storage unit: how many items the game coordinator counts inside. */
  casketContainsCount?: number;
  customName?: string | null;
  attributes?: readonly GcItemAttribute[];
  expiresAt?: string;
}
