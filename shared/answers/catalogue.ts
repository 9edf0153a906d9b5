export interface CatalogueStatus {
  revision: string | null;
  fetchedAt: string | null;
  entries: number;
  /** Match keys that were shown and that the catalogue does not hold. */
  misses: number;
  /** The last sync could not reach or could not accept the maker's catalogue. */
  stale: boolean;
}

/** The answer of "catalogue.status". */
export interface CatalogueStatusAnswer extends CatalogueStatus {
  categories: readonly string[];
  rarities: readonly Rarity[];
  collections: readonly { id: string; name: string }[];
}

export interface Rarity {
  id: string;
  name: string;
  colour: string;
}

/** Why an item has no entry in the catalogue; "no-identity" when nothing says which item it was. */
export type UnresolvedReason =
  'not-in-revision' | 'lookup-failed' | 'never-fetched' | 'no-identity';

/** Whether CSFloat lists items of this kind. */
export type CsfloatSupport = 'supported' | 'unsupported';

/** Decides which filters a CSFloat buy order for the item may have. */
export type CsfloatItemClass =
  | 'gun'
  | 'knife'
  | 'gloves'
  | 'sticker'
  | 'patch'
  | 'charm'
  | 'highlight-charm'
  | 'music-kit'
  | 'agent'
  | 'container'
  | 'souvenir-package'
  | 'collectible'
  | 'other';

/** What the shell tells of the item in a row that the engine answered. */
export interface CatalogueFields {
  /** Empty when the row names no kind. */
  matchKey: string;
  name: string;
  /** Steam sells all phases of a wear under one name, so its book tells the cheapest. */
  skinPhase: string | null;
  /** None when the item cannot be sold on the market. */
  marketHashName: string | null;
  category: string | null;
  rarity: Rarity | null;
  collection: { id: string; name: string } | null;
  imageUrl: string | null;
  unresolved: UnresolvedReason | null;
  minFloat: number | null;
  maxFloat: number | null;
  csfloatSupport: CsfloatSupport | null;
  catalogueMarketable: boolean | null;
}

/** A row of the engine as the window receives it. */
export type Named<Row> = Omit<Row, keyof CatalogueFields> & CatalogueFields;

/** The wears and qualities in which an item exists, as its market names. */
export interface ItemVariants {
  /** The market name without a wear. */
  base: string;
  known: boolean;
  category: string | null;
  rarity: Rarity | null;
  imageUrl: string | null;
  marketable: boolean | null;
  minFloat: number | null;
  maxFloat: number | null;
  collection: { id: string; name: string; imageUrl: string | null } | null;
  variants: ItemVariant[];
  /** The plain one of all qualities. */
  skin: string;
  /** None unless there are several. */
  qualities: { id: ItemQuality; label: string; name: string; current: boolean }[];
}

export interface ItemVariant {
  name: string;
  tier: string | null;
  label: string | null;
  band: number | null;
  keys: readonly string[];
}

export type ItemQuality = 'normal' | 'stattrak' | 'souvenir';

/** The answer of "catalogue.suggest". Counts of skins come only when a person browses. */
export interface Suggestions {
  items: SuggestedItem[];
  weapons?: { name: string; category: string; skins: number }[];
  collections: { id: string; name: string; skins?: number }[];
  keywords: SuggestedKeyword[];
  /** What the accounts hold is still being counted, so the order may change. */
  pending?: true;
}

export interface SuggestedItem {
  name: string;
  category: string;
  image: string | null;
  /** How many entries of the catalogue share the name. */
  keys: number;
  /** How many the accounts hold, when they were asked about. */
  owned?: number;
}

export type SuggestedKeyword =
  | { kind: 'item'; text: string; label: string; skins?: number }
  | { kind: 'rarity'; text: string; label: string; rarityId: string };

/** The answer of "catalogue.skins". */
export interface SkinsPage {
  total: number;
  skins: SkinTile[];
  /** The offset of the next page. */
  next: number | null;
}

export interface SkinTile {
  name: string;
  category: string;
  rarity: Rarity | null;
  imageUrl: string | null;
}

/** One of "catalogue.collections". */
export interface CollectionTile {
  id: string;
  name: string;
  imageUrl: string | null;
  skins: number;
  releaseDate: string | null;
  kind: 'case' | 'collection' | 'sticker' | 'charm' | 'agent' | 'other';
}

/** One of "catalogue.accessories". */
export interface AccessoryChoice {
  id: number;
  name: string;
  imageUrl: string | null;
}
