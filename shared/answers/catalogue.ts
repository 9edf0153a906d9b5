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
  rarities: readonly { id: string; name: string; colour: string }[];
  collections: readonly { id: string; name: string }[];
}
