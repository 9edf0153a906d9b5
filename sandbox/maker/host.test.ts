/*
 * Checks that one sync with the maker's host is enough for a desk to show an item later without a
 * network. shown builds a catalogue and an image cache over a folder, syncs and reads one rifle;
 * the test calls it twice on the same folder, first with the host and then with a network that
 * fails.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ItemCatalogue } from '#catalogue/item-catalogue.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import { CatalogueSource } from '#catalogue/source.ts';
import { guardedFetches, type Send } from '#main/fetches/fetches.ts';
import { ImageCache } from '#main/images/cache.ts';
import { makerHost } from './host.ts';

/** What a desk shows of one rifle when its build brought neither names nor pictures. */
async function shown(userData: string, send: Send) {
  const { catalogueFetch, csfloatSchemaFetch, fetchImage } = guardedFetches(send);
  // Nothing is ever created at this path, so neither a first copy nor built-in pictures can stand
  // in for what the host sent.
  const nothing = join(userData, 'nothing');
  const items = new ItemCatalogue({
    userData,
    source: new CatalogueSource({ language: 'en', fetch: catalogueFetch, timeoutMs: 60_000 }),
    fetchCsfloatSchema: csfloatSchemaFetch,
    firstCopy: nothing,
  });
  const images = new ImageCache({ folder: join(userData, 'images'), builtIn: nothing, fetchImage });
  await Promise.all([items.open(), images.open()]);
  const sync = await items.sync();
  const { name, collection, imageUrl } = enrich(items, { matchKey: '7:282:4:', paintWear: 0.2 });
  return { sync: sync.kind, name, collection, picture: await images.handle(imageUrl ?? '') };
}

test('a name and a picture that came from the host are still there without a network', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kestrova-maker-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const host = makerHost();
  const online = await shown(userData, host);
  expect(online).toMatchObject({
    sync: 'applied',
    name: 'AK-47 | Redline (Field-Tested)',
    collection: { name: 'The Phoenix Collection' },
    picture: { status: 200, headers: { 'content-type': 'image/svg+xml' } },
  });
  // shown makes new objects here, so only the files under userData can carry the name and the
  // picture over from the first call.
  const offline = await shown(userData, () => Promise.reject(new Error('no network')));
  expect(offline).toEqual({ ...online, sync: 'unreachable' });
});
