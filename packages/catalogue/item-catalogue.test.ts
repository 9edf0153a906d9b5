/*
 * Runs an item catalogue in a temporary folder with a clock moved by hand and a fake fetch that
 * notes each URL. A missed key is not looked up at once, and calls that overlap share one request.
 * The steps build on each other, since each starts from the key and the time that the last one
 * left.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ItemCatalogue } from './item-catalogue.ts';
import { CatalogueSource } from './source.ts';

test('many pages ask for unknown items, and one pass answers for them all', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-items-'));
  const asked: string[] = [];
  let published: object | null = null;
  const fetch = async (url: string) => {
    asked.push(url);
    return published ? Response.json(published) : new Response(null, { status: 404 });
  };
  let nowMs = Date.parse('2026-03-01T10:00:00Z');
  const items = new ItemCatalogue({
    userData: folder,
    source: new CatalogueSource({ language: 'en', timeoutMs: 1000, fetch }),
    fetchCsfloatSchema: fetch,
    firstCopy: join(folder, 'none.json'),
    now: () => new Date(nowMs),
  });
  await items.open();
  items.catalogue.noteMiss('7:282:4:');
  expect(await items.resolvePending()).toBe(false);
  expect(asked).toEqual([]);
  nowMs += 5 * 60_000;
  // The first call marks the pass as running before it first waits, so the other two return false
  // without a request. The 404 leaves the key unknown.
  await Promise.all([items.resolvePending(), items.resolvePending(), items.resolvePending()]);
  expect(asked).toHaveLength(1);

  published = {
    key: '7:282:4:',
    market_hash_name_base: 'AK-47 | Redline',
    wear_suffixed: true,
    category: 'Rifle',
  };
  nowMs += 30 * 60_000;
  expect(await Promise.all([items.resolvePending(), items.resolvePending()])).toEqual([
    true,
    false,
  ]);
  expect(items.catalogue.entry('7:282:4:')?.category).toBe('Rifle');
  rmSync(folder, { recursive: true });
});
