/*
 * Gives an account a skin and a sticker whose names the desk's build does not know, and checks how
 * the desk comes to name and find them. The skin gets its name from a market listing, while the
 * sticker is searched for by name and opened with its book. Desk, page and account are set up once
 * and shared by both tests.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, typeOver } from '#renderer/testing/stage.ts';
import type { Suggestions } from '#shared/answers/catalogue.ts';
import { NEW_PAINT, NEW_STICKER } from '../game-items.ts';
import { float, steamItem, uint32 } from '../steam/items.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const STICKER = 'Sticker | Kestrels (Gold) | Cologne 2027';
/**
 * The wear of 0.9995 lies just above the 0.999 that the first test filters by.
 */
const SKIN = { id: '49000000001', wear: 0.9995 };

const folder = mkdtempSync(join(tmpdir(), 'kestrova-new-names-'));
let desk: OpenDesk;
let page: Page;

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'), { maker: false });
  page = desk.page;
  await act(folder, 'holdPricesStill');
  await act(folder, 'setBook', STICKER, { asks: [[4400, 2]], bids: [[4200, 3]] });
  await act(folder, 'setWallet', 'finn', { currency: 1, balanceCents: 5000 });
  // The same attribute goes on both items: it makes the first one this sticker, and puts the
  // sticker on the skin, whose inspector later links to it.
  const sticker = { 113: uint32(NEW_STICKER) };
  const painted = { 6: float(NEW_PAINT), 7: float(1), 8: float(SKIN.wear) };
  await act(folder, 'give', 'finn', steamItem('49000000000', 1209, { attributes: sticker }));
  await act(
    folder,
    'give',
    'finn',
    steamItem(SKIN.id, 7, { attributes: { ...painted, ...sticker } }),
  );
  await signIn(page, 'finn');
  await openSection(page, 'Inventory');
  await click(page, '::-p-aria(Tiles)');
  // A list whose first key comes while it is empty goes on following the account by itself.
  await shows(page, '.tile');
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const filter = async (text: string) => {
  await typeOver(page, '[role=combobox][aria-label="Filter inventory"]', text);
  await page.keyboard.press('Enter');
};

test('a skin that came out after the build has the name that Steam gives its listing', async () => {
  await filter('f > 0.999');
  await shows(page, '.tile ::-p-text(Paint 1999)');
  await act(folder, 'listElsewhere', 'finn', { assetId: SKIN.id, priceCents: 5000 });
  // Reads the account's market now, since the new listing is what brings the skin's name.
  await invoke(page, { type: 'market.sync', accountId: 'finn' });
  const suggested = () =>
    invoke<Suggestions>(page, { type: 'catalogue.suggest', text: 'aloft' }).then(
      ({ items }) => items[0]?.name,
    );
  // The inventory is refreshed only once the catalogue has the name; an earlier refresh could draw
  // the tile as `Paint 1999` again.
  await expect.poll(suggested).toBe('AK-47 | Aloft');
  await click(page, '::-p-text(Out of date: refresh)');
  await shows(page, '.tile ::-p-text(Aloft)');
  await click(page, '.tile ::-p-text(Aloft)');
  await shows(page, `.inspector [aria-label="Open ${STICKER} on the Items page"]`);
});

test('a sticker that came out after the build is found by half its name, and has its order book', async () => {
  await openSection(page, 'Items');
  // `go` is enough for the `(Gold)` in the sticker's name.
  await typeOver(page, '[aria-label="Find an item"]', 'kestrels go');
  await click(page, `[role=option] ::-p-text(${STICKER})`);
  // `$eval` rejects while there is no heading. The empty text given instead lets the poll go on.
  // The 1 held is the loose sticker, without the one on the skin.
  await expect
    .poll(() => page.$eval('.item-head', ({ textContent }) => textContent).catch(() => ''))
    .toMatch(/Kestrels.*1 held.*Ask\$44\.00.*Bid\$42\.00/);
});
