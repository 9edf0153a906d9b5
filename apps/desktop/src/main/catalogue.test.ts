import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CatalogueFiles, readGeneration } from '#catalogue/files.ts';
import { writeFirstCopy } from '#catalogue/maker/write.ts';
import { CSFLOAT_SCHEMA, itemsNamed } from '#catalogue/testing.ts';
import { CATALOGUE_HOST } from '#shared/hosts.ts';
import { cachedImageUrl } from '#shared/images.ts';
import { patiently } from '#shared/testing.ts';
import { startCatalogue } from './catalogue.ts';
import { ImageCache } from './images/cache.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-start-'));
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

test('behind a web filter items keep the names of the build, and the log says what helps', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
  await new CatalogueFiles(folder).save({
    revision: '0',
    fetchedAt: '',
    etag: null,
    entries: [...itemsNamed('Desert Eagle | Blaze').catalogue.allEntries()],
    collections: [],
  });
  const filter = async () => new Response('<!DOCTYPE html>', { status: 403 });
  const announce = vi.fn();
  const catalogue = startCatalogue({
    userData: folder,
    firstCopy: folder,
    fetches: { catalogueFetch: filter, csfloatSchemaFetch: filter },
    hasMaker: true,
    announce,
  });
  await vi.waitFor(() => expect(announce).toHaveBeenCalledTimes(2), patiently);
  expect(catalogue.catalogue.search('blaze')).toEqual(['1:37:4:']);
  expect(catalogue.status().stale).toBe(true);
  expect(warn).toHaveBeenCalledWith(
    `Catalogue sync blocked: a web filter or proxy answered ${CATALOGUE_HOST} with an HTML page. Allow that host, then restart.`,
  );
});

test('a desk that has started knows which kinds CSFloat trades, and so does the next one', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
  const csfloatSchemaFetch = vi.fn(async () => Response.json(CSFLOAT_SCHEMA));
  for (let start = 0; start < 2; start += 1) {
    const catalogue = startCatalogue({
      userData: folder,
      firstCopy: folder,
      fetches: { catalogueFetch: () => Promise.reject(new Error('away')), csfloatSchemaFetch },
      hasMaker: true,
      announce() {},
    });
    await vi.waitFor(
      () => expect(catalogue.csfloat.support('7:282:4:')).toBe('supported'),
      patiently,
    );
    expect(await catalogue.refreshCsfloatKinds()).toMatchObject({ kind: 'current' });
  }
  expect(csfloatSchemaFetch).toHaveBeenCalledOnce();
});

test('pictures of the build need no network, and do not wait for one that is silent', async () => {
  const table = join(folder, 'items.tsv');
  writeFileSync(table, '\nweapon\t7\t282\tAK-47 | Redline\t\t\t#d32ce6');
  await writeFirstCopy(table, folder);
  const generation = await readGeneration(join(folder, 'generation.json'));
  const images = new ImageCache({
    folder: join(folder, 'images'),
    builtIn: join(folder, 'pictures'),
    fetchImage: () => new Promise(() => {}),
  });
  for (let avatar = 0; avatar < 9; avatar += 1) {
    void images.handle(cachedImageUrl(`avatar:${String(avatar).repeat(40)}`) ?? '');
  }
  const redline = cachedImageUrl(generation?.entries[0]?.image) ?? '';
  expect(await images.handle(redline)).toMatchObject({
    status: 200,
    headers: { 'content-type': 'image/svg+xml' },
  });
});
