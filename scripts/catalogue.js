// Builds the item catalogue from the item table. `node scripts/catalogue.js site` writes into
// "site" what the maker's host serves below "/free/v1/catalogue/", pictures included.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { runnerImport } from 'vite';
import { root, stop } from './setup.js';

const maker = join(root, 'packages/catalogue/maker');
const table = join(maker, 'items/items.tsv');

async function loadMaker() {
  const { module } = await runnerImport(join(maker, 'write.ts'), { configFile: false, root });
  return module;
}

/** The copy that the build carries, so that items have names before any server was reached. */
export async function buildFirstCopy(folder) {
  const { writeFirstCopy } = await loadMaker();
  await writeFirstCopy(table, folder);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const folder = process.argv[2];
  if (!folder) stop('Name the folder to write the catalogue into: node scripts/catalogue.js site');
  const { writePublishedCatalogue } = await loadMaker();
  console.log(`Catalogue ${await writePublishedCatalogue(table, folder)} is in ${folder}.`);
}
