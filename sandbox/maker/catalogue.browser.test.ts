import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type OpenDesk, openDesk } from '../desk/open-desk.ts';

const SANDBOX = resolve('dist/sandbox/sandbox-desk.js');

let folder: string;
let desk: OpenDesk | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-names-'));
});

afterEach(async () => {
  desk?.process.kill('SIGTERM');
  await desk?.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** What the window is told of an item and how wide its picture is once it is drawn. */
async function shown(page: Page, revision: string) {
  await page.waitForFunction(
    async (wanted) => {
      const status = await window.trading?.invoke?.({ type: 'catalogue.status' });
      return (status as { revision: string }).revision === wanted;
    },
    { polling: 100 },
    revision,
  );
  return page.evaluate(async () => {
    const command = { type: 'catalogue.suggest', text: 'ak-47 redline' };
    const answer = await window.trading?.invoke?.(command);
    const [item] = (answer as { items: { name: string; image: string }[] }).items;
    const picture = new Image();
    picture.src = item?.image ?? '';
    await picture.decode();
    return { name: item?.name, width: picture.naturalWidth };
  });
}

test('names and pictures come from the maker, and stay when the network goes away', async () => {
  desk = await openDesk(folder, SANDBOX);
  const online = await shown(desk.page, '1');
  expect(online).toEqual({ name: 'AK-47 | Redline', width: expect.any(Number) });
  expect(online.width).toBeGreaterThan(0);
  expect(await desk.close()).toBe(0);

  desk = await openDesk(folder);
  expect(await shown(desk.page, '1')).toEqual(online);
});
