import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CatalogueStatus, Rarity } from '#shared/answers/catalogue.ts';
import { rowsNamed, type WordedName, wordedName } from '#shared/items/names.ts';
import {
  type CatalogueIndexDocument,
  CatalogueParseError,
  parseCatalogueShard,
} from './documents.ts';
import type { CatalogueCollection, CatalogueEntry, CatalogueGeneration } from './entries.ts';
import type { CatalogueFiles } from './files.ts';
import { Gradual, type Steps } from './gradual.ts';
import {
  afterLookup,
  type CatalogueMiss,
  dueKeys,
  MISSES_PER_PASS,
  type MissReason,
} from './misses.ts';
import type { CatalogueSource } from './source.ts';
import { foldText, inOrder } from './text.ts';
import { entryTold, type ToldName } from './told-names.ts';

type Lookup = { kind: 'entry'; entry: CatalogueEntry } | { kind: 'unresolved'; reason: MissReason };

export type SyncResult =
  | { kind: 'applied'; revision: string; entries: number }
  | { kind: 'current'; revision: string }
  | { kind: 'unreachable'; detail: string }
  | { kind: 'refused'; reason: string };

export interface SearchRow {
  key: string;
  /** Name, phase and category, folded. */
  haystack: string;
  /** The same, as typed words find it. */
  words: WordedName;
  category: string;
}

function* searchRowsOf(entries: readonly CatalogueEntry[]): Steps<readonly SearchRow[]> {
  const rows: SearchRow[] = [];
  for (const { key, marketHashNameBase, phase, category } of entries) {
    const name = phase ? `${marketHashNameBase} ${phase}` : marketHashNameBase;
    const haystack = foldText(`${marketHashNameBase} ${phase ?? ''} ${category}`);
    rows.push({ key, haystack, words: wordedName(name, category), category });
    yield;
  }
  return rows;
}

/** For so long the thread is kept from the window at a time. */
const TURN_MS = 4;

interface CatalogueIndexOptions {
  source: CatalogueSource;
  store: CatalogueFiles;
  /** The catalogue that came with the build, for a desk that holds none of its own yet. */
  firstCopy?: () => Promise<CatalogueGeneration | null>;
  now?: () => Date;
}

/** The catalogue in memory: one entry for each match key, in the order of the catalogue. */
export class CatalogueIndex {
  readonly #source: CatalogueSource;
  readonly #store: CatalogueFiles;
  readonly #firstCopy: () => Promise<CatalogueGeneration | null>;
  readonly #now: () => Date;

  #entries = new Map<string, CatalogueEntry>();
  /** What others than the maker name, of all that he lacks. */
  readonly #told = new Map<string, CatalogueEntry>();
  #collections = new Map<string, CatalogueCollection>();
  readonly #misses = new Map<string, CatalogueMiss>();
  #revision: string | null = null;
  #fetchedAt: string | null = null;
  #etag: string | null = null;
  #stale = false;

  #version = 0;
  /** Each may need those before it. */
  readonly #gradual: (() => Gradual<unknown>)[] = [];
  #preparation: Promise<void> | null = null;
  #opening: Promise<void> = Promise.resolve();
  #writes: Promise<unknown> = Promise.resolve();

  constructor({ source, store, firstCopy, now }: CatalogueIndexOptions) {
    this.#source = source;
    this.#store = store;
    this.#firstCopy = firstCopy ?? (async () => null);
    this.#now = now ?? (() => new Date());
  }

  open(): Promise<void> {
    this.#opening = this.#open();
    return this.#opening;
  }

  async #open(): Promise<void> {
    for (const miss of await this.#store.loadMisses()) this.#misses.set(miss.key, miss);
    const generation = (await this.#store.load()) ?? (await this.#firstCopy());
    if (generation) this.adopt(generation);
  }

  adopt({ revision, fetchedAt, etag, entries, collections }: CatalogueGeneration): void {
    this.#entries = new Map(entries.map((entry) => [entry.key, entry]));
    this.#collections = new Map(collections.map((collection) => [collection.id, collection]));
    this.#revision = revision;
    this.#fetchedAt = fetchedAt;
    this.#etag = etag;
    this.#version += 1;
    // Rows may have named them before this catalogue was there.
    for (const key of this.#misses.keys()) {
      if (this.#entries.has(key)) this.#misses.delete(key);
    }
    for (const key of this.#told.keys()) {
      if (this.#entries.has(key)) this.#told.delete(key);
    }
  }

  /**
   * Takes names for what the catalogue lacks, until it has that itself. An item comes with all that is
   * derived from it, such as its StatTrak™ copy, behind it. Says whether any name is news.
   */
  learn(items: Iterable<readonly ToldName[]>): boolean {
    let isNews = false;
    for (const names of items) {
      if (names[0] && this.#entries.has(names[0].key)) continue;
      for (const name of names) {
        const entry = entryTold(name);
        const { key, marketHashNameBase } = entry;
        if (this.#entries.has(key)) continue;
        if (this.#told.get(key)?.marketHashNameBase === marketHashNameBase) continue;
        this.#told.set(key, entry);
        isNews = true;
      }
    }
    if (isNews) this.#version += 1;
    return isNews;
  }

  status(): CatalogueStatus {
    return {
      revision: this.#revision,
      fetchedAt: this.#fetchedAt,
      entries: this.#entries.size,
      misses: this.#misses.size,
      stale: this.#stale,
    };
  }

  /** Grows whenever the catalogue has changed. */
  get version(): number {
    return this.#version;
  }

  /**
   * Remembers what is computed from the whole catalogue until the catalogue changes. Call it once,
   * where the result is kept, and the function it answers wherever the result is read.
   */
  derive<T>(compute: () => T): () => T {
    let computed: { version: number; value: T } | null = null;
    return () => {
      if (computed?.version !== this.#version) {
        computed = { version: this.#version, value: compute() };
      }
      return computed.value;
    };
  }

  /**
   * The same for what takes so long that it would hold the window. `prepare` makes it beforehand;
   * whoever reads it earlier gets all of it nonetheless.
   */
  deriveGradually<T>(compute: () => Steps<T>): () => T {
    const derived = this.derive(() => new Gradual(compute()));
    this.#gradual.push(derived);
    return () => derived().whole();
  }

  /** Resolves once nothing that is derived from the present catalogue takes long any more. */
  prepare(): Promise<void> {
    this.#preparation ??= this.#prepareAll().finally(() => {
      this.#preparation = null;
    });
    return this.#preparation;
  }

  async #prepareAll(): Promise<void> {
    await this.#opening;
    // The catalogue may change between two turns, so each looks at all of them.
    const isReadyBy = (untilMs: number) =>
      this.#gradual.every((derived) => derived().goOn(untilMs));
    while (!isReadyBy(performance.now() + TURN_MS)) await nextTurn();
  }

  // Lookups

  entry(key: string): CatalogueEntry | null {
    return this.#entries.get(key) ?? this.#told.get(key) ?? null;
  }

  lookup(key: string): Lookup {
    const entry = this.entry(key);
    if (entry) return { kind: 'entry', entry };
    if (this.#revision === null) return { kind: 'unresolved', reason: 'never-fetched' };
    return { kind: 'unresolved', reason: this.#misses.get(key)?.reason ?? 'not-in-revision' };
  }

  collection(id: string | null): CatalogueCollection | null {
    return (id !== null && this.#collections.get(id)) || null;
  }

  readonly allEntries = this.derive((): readonly CatalogueEntry[] => [
    ...this.#entries.values(),
    ...this.#told.values(),
  ]);

  readonly floatEntries = this.derive(() =>
    this.allEntries().filter(({ minFloat, maxFloat }) => minFloat !== null && maxFloat !== null),
  );

  readonly unmarketableKeys = this.derive((): readonly string[] =>
    this.allEntries()
      .filter(({ marketable }) => marketable === false)
      .map(({ key }) => key),
  );

  readonly searchRows = this.deriveGradually(() => searchRowsOf(this.allEntries()));

  readonly categories = this.derive((): readonly string[] =>
    [...new Set(this.allEntries().map(({ category }) => category))].filter(Boolean).sort(),
  );

  readonly rarities = this.derive((): readonly Rarity[] => {
    const byId = new Map<string, Rarity>();
    for (const { rarity } of this.allEntries()) {
      if (rarity && !byId.has(rarity.id)) byId.set(rarity.id, rarity);
    }
    return [...byId.values()].sort((a, b) => inOrder(a.name, b.name));
  });

  readonly collectionList = this.derive((): readonly { id: string; name: string }[] =>
    [...this.#collections.values()]
      .map(({ id, name }) => ({ id, name }))
      .sort((a, b) => inOrder(a.name, b.name)),
  );

  /** The keys that the text names by words of their name, phase or category; in one, or in all. */
  search(text: string, category = ''): string[] {
    const wanted = category.trim();
    const rows = this.searchRows().filter((row) => !wanted || row.category === wanted);
    const found = text.trim() ? rowsNamed(rows, ({ words }) => words, text) : rows;
    return found.map(({ key }) => key);
  }

  // Keeping up with the maker

  async sync(): Promise<SyncResult> {
    const answer = await this.#source.fetchIndex(this.#etag);
    switch (answer.kind) {
      case 'not-modified':
        this.#fetchedAt = this.#now().toISOString();
        return this.#current(this.#revision ?? '');
      case 'absent':
        return this.#unreachable('index absent');
      case 'failed':
        return this.#unreachable(answer.detail);
      case 'ok':
        if (this.#revision !== null && answer.value.revision <= this.#revision) {
          return this.#current(this.#revision);
        }
        return this.#apply(answer.value, answer.etag);
    }
  }

  async #apply(index: CatalogueIndexDocument, etag: string | null): Promise<SyncResult> {
    const { revision } = index;
    const entries: CatalogueEntry[] = [];
    for (const shard of index.shards) {
      const answer = await this.#source.fetchShard(shard);
      if (answer.kind !== 'ok') {
        const detail = answer.kind === 'failed' ? answer.detail : answer.kind;
        return this.#unreachable(`shard ${shard.file}: ${detail}`);
      }
      try {
        for (const entry of parseCatalogueShard(answer.value, shard, revision)) entries.push(entry);
      } catch (error) {
        if (!(error instanceof CatalogueParseError)) throw error;
        this.#stale = true;
        return { kind: 'refused', reason: error.message };
      }
    }
    const collections = await this.#fetchCollections();
    const fetchedAt = this.#now().toISOString();
    this.adopt({ revision, fetchedAt, etag, entries, collections });
    this.#stale = false;
    await this.#save();
    await this.#saveMisses();
    return { kind: 'applied', revision, entries: entries.length };
  }

  /** Only a catalogue without collections has none; one that could not be asked keeps its last. */
  async #fetchCollections(): Promise<CatalogueCollection[]> {
    const answer = await this.#source.fetchCollections();
    if (answer.kind === 'ok') return answer.value;
    return answer.kind === 'absent' ? [] : [...this.#collections.values()];
  }

  async #current(revision: string): Promise<SyncResult> {
    this.#stale = false;
    if (this.#collections.size === 0) {
      // They may have failed when this revision was fetched, and no later sync would ask again.
      const collections = await this.#fetchCollections();
      if (collections.length > 0) {
        this.#collections = new Map(collections.map((collection) => [collection.id, collection]));
        this.#version += 1;
        await this.#save();
      }
    }
    return { kind: 'current', revision };
  }

  #unreachable(detail: string): SyncResult {
    this.#stale = true;
    return { kind: 'unreachable', detail };
  }

  // Keys the catalogue lacks

  /**
   * Notes that rows named a key that the maker's catalogue lacks, if it does. Being shown again does not
   * put off its lookup.
   */
  noteMiss(key: string, reason: MissReason = 'not-in-revision'): void {
    if (this.#entries.has(key) || this.#misses.has(key)) return;
    this.#misses.set(key, afterLookup(undefined, key, reason, this.#now().toISOString()));
  }

  /** Those that go by no name at all. */
  unnamed(): string[] {
    return [...this.#misses.keys()].filter((key) => !this.#told.has(key));
  }

  dueForResolve(limit = MISSES_PER_PASS): string[] {
    return dueKeys(this.#misses.values(), this.#now().getTime(), limit);
  }

  async resolveMissing(
    keys: Iterable<string>,
  ): Promise<{ resolved: number; missing: number; failed: number }> {
    const counts = { resolved: 0, missing: 0, failed: 0 };
    const unknown = [...new Set(keys)].filter((key) => !this.#entries.has(key));
    for (const key of unknown.slice(0, MISSES_PER_PASS)) {
      const answer = await this.#source.fetchKey(key);
      // A sync may have brought it meanwhile.
      if (this.#entries.has(key)) continue;
      if (answer.kind === 'ok') {
        this.#entries.set(key, answer.value);
        this.#told.delete(key);
        this.#misses.delete(key);
        counts.resolved += 1;
        continue;
      }
      const isAbsent = answer.kind === 'absent';
      const reason = isAbsent ? 'not-in-revision' : 'lookup-failed';
      const now = this.#now().toISOString();
      this.#misses.set(key, afterLookup(this.#misses.get(key), key, reason, now));
      counts[isAbsent ? 'missing' : 'failed'] += 1;
    }
    if (counts.resolved > 0) {
      this.#version += 1;
      await this.#save();
    }
    await this.#saveMisses();
    return counts;
  }

  // One write after the other, each of what is held at that moment, so that none outdates the last.

  #save(): Promise<void> {
    return this.#write(async () => {
      if (this.#revision === null) return;
      await this.#store.save({
        revision: this.#revision,
        fetchedAt: this.#fetchedAt ?? this.#now().toISOString(),
        etag: this.#etag,
        entries: [...this.#entries.values()],
        collections: [...this.#collections.values()],
      });
    });
  }

  #saveMisses(): Promise<void> {
    return this.#write(() => this.#store.saveMisses([...this.#misses.values()]));
  }

  #write(task: () => Promise<void>): Promise<void> {
    const written = this.#writes.then(task);
    this.#writes = written.catch(() => {});
    return written;
  }
}
