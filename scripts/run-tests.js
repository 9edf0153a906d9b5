// `npm test`: installs what is missing, builds, and runs every test, those in a real browser too.
// Arguments go to the test runner: `npm test -- engine/db`.
import { join } from 'node:path';
import { root, run, setUpTests } from './setup.js';

await setUpTests();
const { buildDesk } = await import('./build.js');
await Promise.all([buildDesk(), buildDesk(['sandbox'])]);

const runner = join(root, 'node_modules/vitest/vitest.mjs');
// The build leaves "production" behind.
const env = { ...process.env, NODE_ENV: 'test' };
const reporters = ['--reporter=default', `--reporter=${join(root, 'scripts/count-reporter.js')}`];
process.exit(
  run(process.execPath, [runner, 'run', ...reporters, ...process.argv.slice(2)], { env }),
);
