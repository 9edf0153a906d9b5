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

/** An entry names its rarity and its picture by their places in the lists of all. */
interface StoredEntry extends Omit<CatalogueEntry, 'rarity' | 'image'> {
  rarity: number | null;
  image: number | null;
}

/**
 * Tens of thousands of entries have the same few rarities and pictures. Repeated for each of them, they
 * would be half of what every start has to read and keep in memory.
 */
interface StoredGeneration extends Omit<CatalogueGeneration, 'entries'> {
  entries: StoredEntry[];
  rarities: Rarity[];
  images: string[];
}

/** So many entries become text in a millisecond. */
const PIECE = 100;

/** Made while it is written: at once, so many entries would hold the window for a third of a second. */
function* jsonOf({ entries, ...rest }: CatalogueGeneration): Iterable<string> {
  const rarities = new Map<string, number>();
  const images = new Map<string, number>();
  const storedForm = ({ rarity, image, ...entry }: CatalogueEntry): StoredEntry => ({
    ...entry,
    rarity: rarity && placeOf(asciiJson(rarity), rarities),
    image: image === null ? null : placeOf(image, images),
  });
  yield `${asciiJson(rest).slice(0, -1)},"entries":[`;
  yield* piecesOf(entries, storedForm);
  yield `],"rarities":[${[...rarities.keys()]}],"images":[`;
  yield* piecesOf([...images.keys()], (image) => image);
  yield ']}';
}

function* piecesOf<T>(list: readonly T[], storedForm: (element: T) => unknown): Iterable<string> {
  for (let start = 0; start < list.length; start += PIECE) {
    const piece = asciiJson(list.slice(start, start + PIECE).map(storedForm)).slice(1, -1);
    yield start === 0 ? piece : `,${piece}`;
  }
}

/** A text that is new takes the next place. */
function placeOf(text: string, places: Map<string, number>): number {
  const place = places.get(text) ?? places.size;
  places.set(text, place);
  return place;
}

/**
 * Reads a stored generation. One that another build wrote in a form of its own counts as none: the
 * next sync brings it again, while half of it would fail every search until then.
 */
export async function readGeneration(file: string): Promise<CatalogueGeneration | null> {
  const stored = (await readJson(file)) as Partial<StoredGeneration> | null;
  const { revision, fetchedAt = '', etag = null, collections = [] } = stored ?? {};
  const { entries, rarities, images } = stored ?? {};
  if (typeof revision !== 'string' || !isListOf(isCollection, collections)) return null;
  if (!isListOf(isEntry, entries) || !isListOf(isRarity, rarities)) return null;
  if (!isListOf(isText, images)) return null;
  const at = <T>(list: readonly T[], place: number | null) =>
    place === null ? null : (list[place] ?? null);
  return {
    revision,
    fetchedAt,
    etag,
    collections,
    // Not copied: that would take longer than to read them.
    entries: entries.map((entry) =>
      Object.assign(entry, { rarity: at(rarities, entry.rarity), image: at(images, entry.image) }),
    ),
  };
}

type Check = (value: unknown) => boolean;
type Form<T> = Readonly<Record<keyof T, Check>>;

const isNumber: Check = (value) => typeof value === 'number';
const isBoolean: Check = (value) => typeof value === 'boolean';
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);

const isRarity = hasForm<Rarity>({ id: isText, name: isText, colour: isText });

const isEntry = hasForm<StoredEntry>({
  key: isText,
  marketHashNameBase: isText,
  wearSuffixed: isBoolean,
  category: isText,
  rarity: orNull(isNumber),
  collectionId: orNull(isText),
  phase: orNull(isText),
  minFloat: orNull(isNumber),
  maxFloat: orNull(isNumber),
  image: orNull(isNumber),
  marketable: orNull(isBoolean),
});

const isCollection = hasForm<CatalogueCollection>({
  id: isText,
  name: isText,
  image: orNull(isText),
  releaseDate: orNull(isText),
});

function hasForm<T>(form: Form<T>): (value: unknown) => value is T {
  return (value): value is T => {
    if (!isObject(value)) return false;
    for (const field in form) {
      if (!form[field](value[field])) return false;
    }
    return true;
  };
}

function isListOf<T>(is: (value: unknown) => value is T, list: unknown): list is T[] {
  return Array.isArray(list) && list.every(is);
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
function asciiJson(value: unknown): string {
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
