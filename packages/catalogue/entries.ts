import type { Rarity } from '#shared/answers/catalogue.ts';

/** One kind of item, as the catalogue describes it. */
export interface CatalogueEntry {
  /** The match key, by which the engine's rows name the same kind. */
  key: string;
  /** The Steam market hash name without any wear. */
  marketHashNameBase: string;
  wearSuffixed: boolean;
  category: string;
  rarity: Rarity | null;
  collectionId: string | null;
  /** Which Doppler, for example: one market name covers them all. */
  phase: string | null;
  minFloat: number | null;
  maxFloat: number | null;
  image: string | null;
  /** Null when the catalogue does not know. */
  marketable: boolean | null;
}

export interface CatalogueCollection {
  id: string;
  name: string;
  image: string | null;
  /** As year-month-day. */
  releaseDate: string | null;
}

/** A catalogue as it was adopted, whole. */
export interface CatalogueGeneration {
  revision: string;
  fetchedAt: string;
  /** The tag by which the maker's service knows that nothing has changed since. */
  etag: string | null;
  entries: CatalogueEntry[];
  collections: CatalogueCollection[];
}
