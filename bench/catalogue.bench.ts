import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CatalogueIndex } from '#catalogue/catalogue-index.ts';
import type { CatalogueGeneration } from '#catalogue/entries.ts';
import { CatalogueFiles } from '#catalogue/files.ts';
import { writeFirstCopy } from '#catalogue/maker/write.ts';
import { CatalogueSource } from '#catalogue/source.ts';

// How long the shell takes to open the whole stored catalogue and to look up a page of rows in it,
// beside the barest program that does the same: one parse of the file, and one plain map.

const ROUNDS = 21;
const PAGE = 250;

const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
await writeFirstCopy('packages/catalogue/maker/items/items.tsv', folder);

async function milliseconds(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await milliseconds(work));
  return times.sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
}

function print(what: string, ours: number, bare: number): void {
  console.log(`${what}: ${ours.toFixed(2)} ms, ${(ours / bare).toFixed(1)} times the barest`);
}

const source = new CatalogueSource({
  language: 'en',
  timeoutMs: 1,
  fetch: () => Promise.reject(new Error('The bench reaches no network.')),
});
const newIndex = () => new CatalogueIndex({ source, store: new CatalogueFiles(folder) });
const parse = (): CatalogueGeneration =>
  JSON.parse(readFileSync(join(folder, 'generation.json'), 'utf8'));

print('opening the stored catalogue', await median(() => newIndex().open()), await median(parse));

const index = newIndex();
await index.open();
const { entries } = parse();
const map = new Map(entries.map((entry) => [entry.key, entry]));
const keys = entries.filter((_, position) => position % 60 === 0).map(({ key }) => key);
const page = keys.slice(0, PAGE);
print(
  `looking up ${page.length} rows`,
  await median(() => index.resolveAll(page)),
  await median(() => page.map((key) => map.get(key))),
);

rmSync(folder, { recursive: true });
