import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Rarity } from '#shared/answers/catalogue.ts';
import { replaceFile, uniqueSuffix } from '#shared/files.ts';
import { isObject } from '#shared/json.ts';
import { isText } from './documents.ts';
import type { CatalogueCollection, CatalogueEntry, CatalogueGeneration } from './entries.ts';
import type { CatalogueMiss } from './misses.ts';

/** Where a catalogue outlives the desk. */
export class CatalogueFiles {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  load(): Promise<CatalogueGeneration | null> {
    return readGeneration(join(this.#folder, 'generation.json'));
  }

  save(generation: CatalogueGeneration): Promise<void> {
    return writeWhole(this.#folder, 'generation.json', jsonOf(generation));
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

/** So many entries become text in a millisecond. */
const PIECE = 100;

/** Made while it is written: at once, so many entries would hold the window for a third of a second. */
function* jsonOf({ entries, ...rest }: CatalogueGeneration): Iterable<string> {
  yield `${asciiJson(rest).slice(0, -1)},"entries":[`;
  for (let start = 0; start < entries.length; start += PIECE) {
    const list = asciiJson(entries.slice(start, start + PIECE)).slice(1, -1);
    yield start === 0 ? list : `,${list}`;
  }
  yield ']}';
}

/**
 * Reads a stored generation. One that another build wrote in a form of its own counts as none: the
 * next sync brings it again, while half of it would fail every search until then.
 */
export async function readGeneration(file: string): Promise<CatalogueGeneration | null> {
  const stored = (await readJson(file)) as Partial<CatalogueGeneration> | null;
  const { revision, fetchedAt = '', etag = null, entries, collections = [] } = stored ?? {};
  if (typeof revision !== 'string') return null;
  if (!isListOf(ENTRY, entries) || !isListOf(COLLECTION, collections)) return null;
  return { revision, fetchedAt, etag, entries, collections };
}

type Check = (value: unknown) => boolean;
type Form<T> = Readonly<Record<keyof T, Check>>;

const isNumber: Check = (value) => typeof value === 'number';
const isBoolean: Check = (value) => typeof value === 'boolean';
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);

const RARITY: Form<Rarity> = { id: isText, name: isText, colour: isText };

const ENTRY: Form<CatalogueEntry> = {
  key: isText,
  marketHashNameBase: isText,
  wearSuffixed: isBoolean,
  category: isText,
  rarity: orNull((rarity) => hasForm(RARITY, rarity)),
  collectionId: orNull(isText),
  phase: orNull(isText),
  minFloat: orNull(isNumber),
  maxFloat: orNull(isNumber),
  image: orNull(isText),
  marketable: orNull(isBoolean),
};

const COLLECTION: Form<CatalogueCollection> = {
  id: isText,
  name: isText,
  image: orNull(isText),
  releaseDate: orNull(isText),
};

function hasForm<T>(form: Form<T>, value: unknown): value is T {
  if (!isObject(value)) return false;
  for (const field in form) {
    if (!form[field](value[field])) return false;
  }
  return true;
}

function isListOf<T>(form: Form<T>, list: T[] | undefined): list is T[] {
  return Array.isArray(list) && list.every((element) => hasForm(form, element));
}

export async function readJson(file: string): Promise<unknown> {
  try {
    // Decoded in one piece: `readFile` would join it from many, which takes half as long again.
    return JSON.parse((await readFile(file)).toString('utf8'));
  } catch {
    return null;
  }
}

/** Plain ASCII, for one ★ makes megabytes of text twice as wide in memory and slower to read. */
export function asciiJson(value: unknown): string {
  return JSON.stringify(value).replace(
    /[\u0080-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

export function writeJson(folder: string, name: string, value: unknown): Promise<void> {
  return writeWhole(folder, name, asciiJson(value));
}

async function writeWhole(folder: string, name: string, text: string | Iterable<string>) {
  await mkdir(folder, { recursive: true });
  await replaceFile(join(folder, name), text, { suffix: uniqueSuffix() });
}
