import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile, uniqueSuffix } from '#shared/files.ts';
import type { CatalogueGeneration } from './entries.ts';
import type { CatalogueMiss } from './misses.ts';

/** Where a catalogue outlives the desk. */
export interface CatalogueStore {
  load(): Promise<CatalogueGeneration | null>;
  save(generation: CatalogueGeneration): Promise<void>;
  loadMisses(): Promise<CatalogueMiss[]>;
  saveMisses(misses: CatalogueMiss[]): Promise<void>;
}

export class CatalogueFiles implements CatalogueStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  load(): Promise<CatalogueGeneration | null> {
    return readGeneration(join(this.#folder, 'generation.json'));
  }

  save(generation: CatalogueGeneration): Promise<void> {
    return writeJson(this.#folder, 'generation.json', generation);
  }

  async loadMisses(): Promise<CatalogueMiss[]> {
    const misses = await readJson(join(this.#folder, 'misses.json'));
    if (!Array.isArray(misses)) return [];
    return misses.filter((miss) => typeof miss?.key === 'string');
  }

  saveMisses(misses: CatalogueMiss[]): Promise<void> {
    return writeJson(this.#folder, 'misses.json', misses);
  }
}

/**
 * Reads a stored generation. One that another build wrote in a form of its own counts as none: the
 * next sync brings it again, while half of it would fail every search until then.
 */
export async function readGeneration(file: string): Promise<CatalogueGeneration | null> {
  const stored = (await readJson(file)) as Partial<CatalogueGeneration> | null;
  const { revision, fetchedAt = '', etag = null, entries, collections = [] } = stored ?? {};
  if (
    typeof revision !== 'string' ||
    !isListWith(entries, ['key', 'marketHashNameBase', 'category'])
  ) {
    return null;
  }
  if (!isListWith(collections, ['id', 'name'])) return null;
  return { revision, fetchedAt, etag, entries, collections };
}

function isListWith<T>(list: T[] | undefined, texts: readonly (keyof T)[]): list is T[] {
  if (!Array.isArray(list)) return false;
  return list.every((element) => texts.every((field) => typeof element?.[field] === 'string'));
}

export async function readJson(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch {
    return null;
  }
}

export async function writeJson(folder: string, name: string, value: unknown): Promise<void> {
  await mkdir(folder, { recursive: true });
  await replaceFile(join(folder, name), JSON.stringify(value), { suffix: uniqueSuffix() });
}
