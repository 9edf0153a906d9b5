import { createHash } from 'node:crypto';
import type { Rarity } from '#shared/answers/catalogue.ts';
import { isLoadableImageRef } from '#shared/images.ts';
import { type Fields, isObject } from '#shared/json.ts';
import type { CatalogueCollection, CatalogueEntry } from './entries.ts';

// The maker's documents, checked to the last field. One that breaks a rule is refused whole.

const SCHEMA = 1;
const MATCH_KEY = /^\d+:\d*:\d+:[A-Za-z0-9=,]*$/;
const PLAIN_FILE = /^[A-Za-z0-9._-]+$/;
const DIGEST = /^[0-9a-f]{64}$/;
const DATE = /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])$/;

export interface CatalogueShardRef {
  file: string;
  count: number;
  sha256: string;
}

export interface CatalogueIndexDocument {
  revision: string;
  generatedAt: string;
  entryCount: number;
  shards: CatalogueShardRef[];
  imageHosts: string[];
}

export class CatalogueParseError extends Error {
  override name = 'CatalogueParseError';

  constructor(words: string) {
    super(`catalogue: ${words}`);
  }
}

export function sha256Hex(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}

export function parseCatalogueIndex(json: unknown): CatalogueIndexDocument {
  const index = objectAt(json, 'index');
  requireSchema(index, 'index');
  const revision = textAt(index, 'revision', 'index');
  if (!Array.isArray(index.shards) || index.shards.length === 0) {
    throw new CatalogueParseError('index.shards is not a non-empty array');
  }
  const files = new Set<string>();
  const shards = index.shards.map((shard, position) =>
    parseShardRef(shard, `index.shards[${position}]`, files),
  );
  return {
    revision,
    shards,
    entryCount: countAt(index, 'entry_count', 'index'),
    generatedAt: textAt(index, 'generated_at', 'index'),
    imageHosts: Array.isArray(index.image_hosts) ? index.image_hosts.filter(isText) : [],
  };
}

function parseShardRef(json: unknown, path: string, files: Set<string>): CatalogueShardRef {
  const shard = objectAt(json, path);
  const file = textAt(shard, 'file', path);
  if (!PLAIN_FILE.test(file) || file.includes('..')) {
    throw new CatalogueParseError(`${path}.file is not a plain filename`);
  }
  if (files.has(file)) throw new CatalogueParseError(`index.shards names ${file} twice`);
  files.add(file);
  const sha256 = textAt(shard, 'sha256', path);
  if (!DIGEST.test(sha256)) {
    throw new CatalogueParseError(`${path}.sha256 is not a sha-256 digest`);
  }
  return { file, sha256, count: countAt(shard, 'count', path) };
}

/** Checks the text that arrived, not what it parses to: the digest covers every byte. */
export function parseCatalogueShard(
  text: string,
  { file, sha256 }: CatalogueShardRef,
  revision: string,
): CatalogueEntry[] {
  if (sha256Hex(text) !== sha256) {
    throw new CatalogueParseError(`shard ${file} does not match the digest the index published`);
  }
  const path = `shard ${file}`;
  const shard = objectAt(parseJson(text, path), path);
  requireSchema(shard, path);
  const own = textAt(shard, 'revision', path);
  if (own !== revision) {
    throw new CatalogueParseError(`${path} belongs to revision ${own}, not ${revision}`);
  }
  if (!Array.isArray(shard.entries)) {
    throw new CatalogueParseError(`${path}.entries is not an array`);
  }
  const keys = new Set<string>();
  return shard.entries.map((json, position) => {
    const entry = parseCatalogueEntry(json, `${path}.entries[${position}]`);
    if (keys.has(entry.key)) throw new CatalogueParseError(`${path} names key ${entry.key} twice`);
    keys.add(entry.key);
    return entry;
  });
}

export function parseCatalogueEntry(json: unknown, path: string): CatalogueEntry {
  const entry = objectAt(json, path);
  const key = textAt(entry, 'key', path);
  if (!MATCH_KEY.test(key)) throw new CatalogueParseError(`${path}.key is not a match key`);
  const minFloat = optionalNumberAt(entry, 'min_float', path);
  const maxFloat = optionalNumberAt(entry, 'max_float', path);
  if (minFloat !== null && maxFloat !== null && minFloat > maxFloat) {
    throw new CatalogueParseError(`${path} has min_float above max_float`);
  }
  return {
    key,
    minFloat,
    maxFloat,
    image: optionalImageAt(entry, path),
    rarity: optionalRarityAt(entry, path),
    wearSuffixed: booleanAt(entry, 'wear_suffixed', path),
    marketable: isAbsent(entry.marketable) ? null : booleanAt(entry, 'marketable', path),
    marketHashNameBase: textAt(entry, 'market_hash_name_base', path),
    category: textAt(entry, 'category', path),
    collectionId: optionalTextAt(entry, 'collection_id', path),
    phase: optionalTextAt(entry, 'phase', path),
  };
}

export function parseCollections(json: unknown): CatalogueCollection[] {
  const document = objectAt(json, 'collections');
  requireSchema(document, 'collections');
  if (!Array.isArray(document.collections)) {
    throw new CatalogueParseError('collections.collections is not an array');
  }
  return document.collections.map((element, position) => {
    const path = `collections[${position}]`;
    const collection = objectAt(element, path);
    const image = optionalImageAt(collection, path);
    const { icon, release_date: released } = collection;
    return {
      id: textAt(collection, 'id', path),
      name: textAt(collection, 'name', path),
      image: isLoadableImageRef(icon) ? icon : image,
      releaseDate: isText(released) && DATE.test(released) ? released : null,
    };
  });
}

function parseJson(text: string, path: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new CatalogueParseError(`${path} is not JSON`);
  }
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

function objectAt(value: unknown, path: string): Fields {
  if (!isObject(value)) throw new CatalogueParseError(`${path} is not an object`);
  return value;
}

function requireSchema({ schema }: Fields, path: string): void {
  if (schema !== SCHEMA) {
    throw new CatalogueParseError(
      `${path} has unsupported schema ${schema}; this build reads ${SCHEMA}`,
    );
  }
}

function textAt(fields: Fields, field: string, path: string): string {
  const value = fields[field];
  if (!isText(value) || value === '') {
    throw new CatalogueParseError(`${path}.${field} is not a non-empty string`);
  }
  return value;
}

function optionalTextAt(fields: Fields, field: string, path: string): string | null {
  return isAbsent(fields[field]) ? null : textAt(fields, field, path);
}

function countAt(fields: Fields, field: string, path: string): number {
  const value = fields[field];
  if (typeof value !== 'number' || !Number.isInteger(value) || value < 0) {
    throw new CatalogueParseError(`${path}.${field} is not a count`);
  }
  return value;
}

function optionalNumberAt(fields: Fields, field: string, path: string): number | null {
  const value = fields[field];
  if (isAbsent(value)) return null;
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new CatalogueParseError(`${path}.${field} is not a finite number`);
  }
  return value;
}

function booleanAt(fields: Fields, field: string, path: string): boolean {
  const value = fields[field];
  if (typeof value !== 'boolean') {
    throw new CatalogueParseError(`${path}.${field} is not a boolean`);
  }
  return value;
}

function optionalImageAt({ image }: Fields, path: string): string | null {
  if (isAbsent(image)) return null;
  if (!isLoadableImageRef(image)) {
    throw new CatalogueParseError(`${path}.image is not a loadable reference`);
  }
  return image;
}

function optionalRarityAt({ rarity }: Fields, path: string): Rarity | null {
  if (isAbsent(rarity)) return null;
  const fields = objectAt(rarity, `${path}.rarity`);
  return {
    id: textAt(fields, 'id', `${path}.rarity`),
    name: textAt(fields, 'name', `${path}.rarity`),
    colour: textAt(fields, 'colour', `${path}.rarity`),
  };
}
