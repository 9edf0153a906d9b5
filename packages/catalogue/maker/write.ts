import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../documents.ts';
import { CatalogueFiles } from '../files.ts';
import { emblemUrl } from './emblems.ts';
import { generationOf, type PublishedCatalogue, publishCatalogue } from './publish.ts';
import { allItemRows } from './table.ts';

/** Lower than any revision the maker will publish, so that the first of those replaces it. */
const FIRST_REVISION = '0';

/** Writes what the maker's host serves below "/free/v1/catalogue/". */
export async function writePublishedCatalogue(table: string, folder: string): Promise<string> {
  const generatedAt = new Date().toISOString();
  const published = await publish(table, { revision: generatedAt, generatedAt });
  writeAll(join(folder, 'en'), published.documents);
  writeAll(join(folder, 'emblems'), published.emblems);
  return published.revision;
}

/** Writes the copy that comes with the desk, in the form in which a desk keeps its own. */
export async function writeFirstCopy(table: string, folder: string): Promise<void> {
  const generatedAt = new Date().toISOString();
  const published = await publish(table, { revision: FIRST_REVISION, generatedAt });
  await new CatalogueFiles(folder).save(generationOf(published));
  // The desk looks for a picture under the digest of its address.
  const pictures = [...published.emblems].map(
    ([name, svg]) => [`${sha256Hex(emblemUrl(name))}.svg`, svg] as const,
  );
  writeAll(join(folder, 'pictures'), new Map(pictures));
}

async function publish(
  table: string,
  edition: { revision: string; generatedAt: string },
): Promise<PublishedCatalogue> {
  return publishCatalogue(allItemRows(await readFile(table, 'utf8')), edition);
}

/** One after the other: they are more files than a system lets a program open at once. */
function writeAll(folder: string, files: ReadonlyMap<string, string>): void {
  const folders = new Set([...files.keys()].map((path) => join(folder, path, '..')));
  for (const each of folders) mkdirSync(each, { recursive: true });
  for (const [path, text] of files) writeFileSync(join(folder, path), text);
}
