// Runs a TypeScript program of this repository, with the arguments behind it: `node scripts/run.js bench/<file>`.
// A name without a slash stands for a kind of bench file: `bench` for every bench/*.bench.ts, one after another.
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { underNewNode } from './node-version.js';
import { root, run } from './setup.js';

await new Promise(underNewNode);
const { buildDesk, buildPrograms } = await import('./build.js');

const [wanted, ...args] = process.argv.slice(2);
const files = /^\w+$/.test(wanted ?? '')
  ? readdirSync(join(root, 'bench'))
      .filter((name) => name.endsWith(`.${wanted}.ts`))
      .map((name) => `bench/${name}`)
  : [wanted];

const programs = Object.fromEntries(files.map((file) => [basename(file, '.ts'), join(root, file)]));
const into = join(root, 'dist/programs');
await Promise.all([buildDesk(), buildDesk(['sandbox']), buildPrograms(programs, into)]);

let failed = 0;
for (const name of Object.keys(programs)) {
  if (files.length > 1) console.log(`\n${name}`);
  if (run(process.execPath, [join(into, `${name}.js`), ...args]) !== 0) failed += 1;
}
process.exit(failed === 0 ? 0 : 1);
