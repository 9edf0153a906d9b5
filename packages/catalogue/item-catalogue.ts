import { join } from 'node:path';
import type { CatalogueStatusAnswer } from '#shared/answers/catalogue.ts';
import { CatalogueIndex, type SyncResult } from './catalogue-index.ts';
import { CsfloatKinds, type KindsRefresh } from './csfloat-kinds.ts';
import { CatalogueFiles, readGeneration } from './files.ts';
import { type KnownItems, type NameIndex, nameIndexOf } from './naming/known-items.ts';
import { CatalogueSearch } from './search/catalogue-search.ts';
import type { CatalogueSource, Fetch } from './source.ts';

interface ItemCatalogueOptions {
  userData: string;
  source: CatalogueSource;
  fetchCsfloatSchema: Fetch;
  /** The generation that came with the build. */
  firstCopy: string;
  now?: () => Date;
}

/** What the shell knows of items: the catalogue itself, and which kinds CSFloat trades. */
export class ItemCatalogue implements KnownItems {
  readonly catalogue: CatalogueIndex;
  readonly csfloat: CsfloatKinds;
  readonly names: () => NameIndex;
  readonly search: CatalogueSearch;
  #isResolving = false;

  constructor({ userData, source, fetchCsfloatSchema, firstCopy, now }: ItemCatalogueOptions) {
    const folder = join(userData, 'catalogue');
    this.catalogue = new CatalogueIndex({
      source,
      store: new CatalogueFiles(folder),
      firstCopy: () => readGeneration(firstCopy),
      now,
    });
    this.csfloat = new CsfloatKinds({ folder, fetch: fetchCsfloatSchema, now });
    this.names = this.catalogue.deriveGradually(() => nameIndexOf(this.catalogue));
    this.search = new CatalogueSearch(this.catalogue);
  }

  async open(): Promise<void> {
    await Promise.all([this.catalogue.open(), this.csfloat.open()]);
  }

  prepare(): Promise<void> {
    return this.catalogue.prepare();
  }

  sync(): Promise<SyncResult> {
    return this.catalogue.sync();
  }

  refreshCsfloatKinds(): Promise<KindsRefresh> {
    return this.csfloat.refresh();
  }

  /** Grows whenever items may be named or described otherwise than before. */
  get version(): number {
    return this.catalogue.version + this.csfloat.version;
  }

  status(): CatalogueStatusAnswer {
    return {
      ...this.catalogue.status(),
      categories: this.catalogue.categories(),
      rarities: this.catalogue.rarities(),
      collections: this.catalogue.collectionList(),
    };
  }

  /**
   * Looks up unknown keys that are due, and says whether any was found. Every page of rows asks
   * for this; while one pass runs, it speaks for all of them.
   */
  async resolvePending(): Promise<boolean> {
    if (this.#isResolving) return false;
    const keys = this.catalogue.dueForResolve();
    if (keys.length === 0) return false;
    this.#isResolving = true;
    try {
      return (await this.catalogue.resolveMissing(keys)).resolved > 0;
    } finally {
      this.#isResolving = false;
    }
  }
}
