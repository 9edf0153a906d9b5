import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { itemsNamed } from '#catalogue/testing.ts';
import { CATALOGUE_HOST } from '#shared/hosts.ts';
import { startCatalogue } from './catalogue.ts';
import { withBuiltInEmblems } from './images/emblems.ts';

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
  writeFileSync(
    join(folder, 'generation.json'),
    JSON.stringify({
      revision: '0',
      entries: itemsNamed('Desert Eagle | Blaze').catalogue.allEntries(),
    }),
  );
  const filter = async () => new Response('<!DOCTYPE html>', { status: 403 });
  const announce = vi.fn();
  const catalogue = startCatalogue({
    userData: folder,
    firstCopy: folder,
    fetches: { catalogueFetch: filter, csfloatSchemaFetch: filter },
    announce,
  });
  await vi.waitFor(() => expect(announce).toHaveBeenCalledTimes(2));
  expect(catalogue.catalogue.search('blaze')).toEqual(['1:37:4:']);
  expect(catalogue.status().stale).toBe(true);
  expect(warn).toHaveBeenCalledWith(
    `Catalogue sync blocked: a web filter or proxy answered ${CATALOGUE_HOST} with an HTML page. Allow that host, then restart.`,
  );
});

test('an emblem of the build needs no network, any other picture does', async () => {
  mkdirSync(join(folder, 'emblems'));
  writeFileSync(join(folder, 'emblems', 'known.svg'), '<svg/>');
  const network = vi.fn(async () => new Response('from the network'));
  const fetchImage = withBuiltInEmblems(join(folder, 'emblems'), network);
  const path = `https://${CATALOGUE_HOST}/free/v1/catalogue/emblems`;
  expect(await (await fetchImage(`${path}/known.svg`)).text()).toBe('<svg/>');
  expect(network).not.toHaveBeenCalled();
  expect(await (await fetchImage(`${path}/new.svg`)).text()).toBe('from the network');
});
