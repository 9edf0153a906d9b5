import { cpSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

const PARTS = ['shell', 'window'];
const SOURCE = 'engine/db/store.ts';

/** A checkout with one source that was built just now. */
async function openCheckout() {
  const root = mkdtempSync(join(tmpdir(), 'kestrova-built-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const write = (file: string, text = file) => writeFileSync(join(root, file), text);
  for (const folder of ['apps', 'engine/db', 'packages', 'sandbox', 'shared', 'dist/window'])
    mkdirSync(join(root, folder), { recursive: true });
  for (const script of ['scripts/built.js', 'scripts/setup.js']) cpSync(script, join(root, script));
  for (const file of [SOURCE, 'dist/main.js', 'dist/window/index.html']) write(file);
  const { isBuilt, noteBuilt, sourcesNow, statesBelow } = await import(
    pathToFileURL(join(root, 'scripts/built.js')).href
  );
  const dist = join(root, 'dist');
  noteBuilt(dist, PARTS, sourcesNow(), statesBelow(dist));
  const remove = (file: string) => rmSync(join(root, file));
  const date = (file: string, time: string) =>
    utimesSync(join(root, file), new Date(time), new Date(time));
  return { write, remove, date, isBuilt: () => isBuilt(dist, PARTS) as boolean };
}

type Checkout = Awaited<ReturnType<typeof openCheckout>>;

test.each<[string, boolean, (checkout: Checkout) => void]>([
  ['nothing has changed', true, () => {}],
  ['a test is new', true, ({ write }) => write('engine/db/store.test.ts')],
  ['a source has changed', false, ({ write }) => write(SOURCE, 'other')],
  ['a source is new', false, ({ write }) => write('engine/db/new.ts')],
  ['a source has gone', false, ({ remove }) => remove(SOURCE)],
  ['a source is an older one', false, ({ date }) => date(SOURCE, '2020-01-01')],
  ['other packages were installed', false, ({ write }) => write('package.json')],
  ['another build was cut off', false, ({ write }) => write('dist/main.js', 'newer')],
  ['a part of the build has gone', false, ({ remove }) => remove('dist/window/index.html')],
])('where %s, it is %s that the build still counts', async (_what, counts, change) => {
  const checkout = await openCheckout();
  change(checkout);
  expect(checkout.isBuilt()).toBe(counts);
});
