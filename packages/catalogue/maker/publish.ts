import { EMBLEM_HOST } from '#shared/images.ts';
import { parseCatalogueShard, parseCollections, sha256Hex } from '../documents.ts';
import type { CatalogueGeneration } from '../entries.ts';
import { collectionOf } from './collections.ts';
import { emblemOf, emblemUrl } from './emblems.ts';
import { collectionIdOf, type EntryDocument, entriesOf } from './entries.ts';
import type { ItemRow } from './table.ts';

/** All that the maker's host serves below its catalogue path. */
export interface PublishedCatalogue {
  revision: string;
  generatedAt: string;
  /** Path below the language → text. */
  documents: ReadonlyMap<string, string>;
  /** File name → drawing. */
  emblems: ReadonlyMap<string, string>;
}

interface Edition {
  /** Desks take a catalogue whose revision, compared as text, is greater than their own. */
  revision: string;
  generatedAt: string;
}

export function publishCatalogue(
  rows: readonly ItemRow[],
  { revision, generatedAt }: Edition,
): PublishedCatalogue {
  const emblems = new Map<string, string>();
  const documents = new Map<string, string>();
  const shards = new Map<string, EntryDocument[]>();
  const collections = new Map<string, { id: string; name: string; image: string }>();

  for (const row of rows) {
    const emblem = emblemOf(row);
    emblems.set(emblem.name, emblem.svg);
    const image = emblemUrl(emblem.name);
    const entries = entriesOf(row, image);
    const file = `${row.type}.json`;
    const shard = shards.get(file) ?? [];
    shards.set(file, shard);
    for (const entry of entries) {
      shard.push(entry);
      documents.set(`key/${sha256Hex(entry.key)}.json`, JSON.stringify(entry));
    }
    const name = collectionOf(row);
    if (name && !collections.has(name)) {
      collections.set(name, { id: collectionIdOf(name), name, image });
    }
  }

  const index = [...shards].map(([file, entries]) => {
    const text = JSON.stringify({ schema: 1, revision, entries });
    documents.set(file, text);
    return { file, sha256: sha256Hex(text), count: entries.length };
  });
  documents.set(
    'collections.json',
    JSON.stringify({ schema: 1, collections: [...collections.values()] }),
  );
  documents.set(
    'index.json',
    JSON.stringify({
      schema: 1,
      revision,
      generated_at: generatedAt,
      entry_count: index.reduce((total, { count }) => total + count, 0),
      shards: index,
      image_hosts: [EMBLEM_HOST],
    }),
  );
  return { revision, generatedAt, documents, emblems };
}

/** The published documents as a desk holds them once it has read them. */
export function generationOf(published: PublishedCatalogue): CatalogueGeneration {
  const { revision, generatedAt: fetchedAt, documents } = published;
  const read = (path: string) => documents.get(path) ?? '';
  const { shards } = JSON.parse(read('index.json')) as {
    shards: Parameters<typeof parseCatalogueShard>[1][];
  };
  return {
    revision,
    fetchedAt,
    etag: null,
    entries: shards.flatMap((shard) => parseCatalogueShard(read(shard.file), shard, revision)),
    collections: parseCollections(JSON.parse(read('collections.json'))),
  };
}
