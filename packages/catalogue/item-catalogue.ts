import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CatalogueStatusAnswer } from '#shared/answers/catalogue.ts';
import type { MarketNameTold } from '#shared/answers/inventory.ts';
import { CatalogueIndex, type SyncResult } from './catalogue-index.ts';
import { CsfloatKinds, type KindsRefresh } from './csfloat-kinds.ts';
import { CatalogueFiles, readGeneration } from './files.ts';
import { type KnownItems, type NameIndex, nameIndexOf } from './naming/known-items.ts';
import { CatalogueSearch } from './search/catalogue-search.ts';
import type { CatalogueSource, Fetch } from './source.ts';
import { namesFromCsfloat } from './told-names.ts';

interface ItemCatalogueOptions {
  userData: string;
  source: CatalogueSource;
  fetchCsfloatSchema: Fetch;
  /** The generation that came with the build. */
  firstCopy: string;
  now?: () => Date;
}

/** The engine is asked about as many keys at once. */
const ASKED_AT_ONCE = 1000;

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
    this.catalogue.learn(namesFromCsfloat(this.csfloat.names));
  }

  prepare(): Promise<void> {
    return this.catalogue.prepare();
  }

  sync(): Promise<SyncResult> {
    return this.catalogue.sync();
  }

  async refreshCsfloatKinds(): Promise<KindsRefresh> {
    const result = await this.csfloat.refresh();
    if (result.kind === 'applied') this.catalogue.learn(namesFromCsfloat(this.csfloat.names));
    return result;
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
   * Gives items that go by no name the one that a venue told, and says whether there was any. `ask`
   * answers what is told of some keys.
   */
  async nameAsVenuesDo(
    ask: (matchKeys: string[]) => Promise<readonly MarketNameTold[]>,
  ): Promise<boolean> {
    // Whoever asks for this names rows in the same turn, which shows what has no name.
    await nextTurn();
    const unnamed = this.catalogue.unnamed().slice(-ASKED_AT_ONCE);
    if (unnamed.length === 0) return false;
    const told = await ask(unnamed);
    return this.catalogue.learn(
      told.map(({ matchKey: key, marketName, neverTrades }) => {
        const category = this.#categoryOf(key);
        const phase = this.#phaseOf(key, marketName);
        return [{ key, marketName, category, phase, ...(neverTrades && { marketable: false }) }];
      }),
    );
  }

  /** That of its weapon, or of what else is told apart by a paint or a kit. */
  #categoryOf(key: string): string {
    const definition = key.slice(0, key.indexOf(':') + 1);
    const alike = this.catalogue.allEntries().find((entry) => entry.key.startsWith(definition));
    return alike?.category ?? '';
  }

  /** The market sells all phases under one name. A paint that other knives have is the same phase there. */
  #phaseOf(key: string, marketName: string): string | null {
    if (!marketName.includes('Doppler')) return null;
    const paintOf = (matchKey: string) => matchKey.split(':')[1];
    const paint = paintOf(key);
    const alike = this.catalogue
      .allEntries()
      .find((one) => one.phase && paintOf(one.key) === paint);
    return alike?.phase ?? `Paint ${paint}`;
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
