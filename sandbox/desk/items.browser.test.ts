/*
 * Drives a sandbox desk through its browser window to check the pages of single items: reaching
 * one from a staged listing, watching its book and curve change there, and getting back to where
 * it was opened. Both tests share one desk, one page and one signed-in account, so the second
 * starts from what the first left behind. The sandbox is steered through `act` on the desk's
 * folder, and the outcome is read from the page.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { click, focusOn, pressKey, typeOver } from '#renderer/testing/stage.ts';
import { act } from './door.ts';
import { type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn, signInMember } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-items-'));
let desk: OpenDesk;
let page: Page;

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await act(folder, 'holdPricesStill');
  // 5000 cents in currency 1 are the $50.00 USD that the account tab must show before any test
  // types.
  await act(folder, 'setWallet', 'finn', { currency: 1, balanceCents: 5000 });
  await signInMember(page);
  await signIn(page, 'finn');
  // What is typed before that is known to be in its money does not stay.
  await shows(page, '.account-tab ::-p-text($50.00 USD)');
});

afterAll(async () => {
  // The folder may go only after the process has ended, as a running desk could still write into
  // it.
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Looks once without waiting, and gives undefined where nothing matches. What may still be on its
 * way has to be polled.
 */
const text = (selector: string) =>
  page.evaluate((wanted) => document.querySelector(wanted)?.textContent, selector);

const press = (selector: string) => pressKey(page, selector);

test('a staged skin is studied on its page, whose book moves with the market', async () => {
  await press('.nav-item[title^=Inventory]');
  await click(page, '::-p-aria(Tiles)');
  await typeOver(page, '[role=combobox][aria-label="Filter inventory"]', 'f > 0.01');
  await page.keyboard.press('Enter');
  // The tile needs an accessory because this test later opens a sticker or charm from the
  // inspector.
  await click(page, '.tile:has(.accessories):not(:has(.tile-badge))');
  await press('.action-tabs ::-p-text(Stage listing)');
  await typeOver(page, '.dock-row [aria-label^="Buyer pays"]', '43.21');
  // Keeps four decimals, such as 0.1234. The chart's tip shows one more, which the `\\d` after it
  // in the last pattern takes up.
  const float = /0\.\d{4}/.exec((await text('.dock-row .row-meta')) ?? '')?.[0];
  await press('.dock-row [aria-label^="Item page"]');

  await expect.poll(() => text('.live-mark .tip-trigger')).toBe('Live');
  expect(await text('.held')).toMatch(/^\d+ held/);
  expect(await page.$('.flash')).toBeNull();
  // A change flashes only until the next look.
  const flash = page.waitForSelector('.level[title="2 at $44.00 USD"] .flash');
  await act(folder, 'setBook', (await text('.item-head h2')) ?? '', {
    asks: [[4400, 2]],
    bids: [[4200, 3]],
  });
  await flash;
  // The mid lies halfway between the best ask and the best bid: (44.00 + 42.00) / 2 = 43.00.
  expect(await text('.quote')).toMatch(/^Ask\$44\.00 USD.Bid\$42\.00 USD.Mid\$43\.00 USD.$/);

  await page.waitForSelector('.staged-mark circle');
  await page.$eval('.curve-chart', (chart) => chart.scrollIntoView());
  await expect
    .poll(async () => {
      // Hovering again at each look keeps the pointer on the mark if the chart moved after the
      // scroll.
      await page.hover('.staged-mark > g > circle');
      return text('.curve-chart .chart-tip');
    })
    .toMatch(new RegExp(`${float}\\d\\$43\\.21 USD`));

  await focusOn(page, '.curve-chart');
  await page.keyboard.press('+');
  await page.waitForSelector('[aria-label="Reset zoom"]:enabled');
  // The first Escape takes back the zoom and the second leaves the page. Waiting for the disabled
  // button between them keeps the two steps apart.
  await page.keyboard.press('Escape');
  await page.waitForSelector('[aria-label="Reset zoom"]:disabled');
  await page.keyboard.press('Escape');
  await expect.poll(() => text('h1')).toBe('Inventory');

  await press('.inspector [aria-label$="on the Items page"]');
  await expect.poll(() => text('.item-head h2')).toMatch(/^(Sticker|Charm) \| /);
  await press('.items-bar > .button');
  await press('.inspector ::-p-text(Item page)');
  await expect.poll(() => text('.items-bar > .button')).toBe('Back to Inventory');
});

test('Escape returns to the tile far down a collection that an item was opened from', async () => {
  await press('.nav-item[title^=Items]');
  await typeOver(page, '[aria-label="Find an item"]', '2018 inferno collection');
  await click(page, '[aria-label=Collection] [role=option]');
  const last = '.skin-tiles > :last-child .skin-tile';
  await page.waitForSelector(last);
  // At 480 pixels the collection overflows its page, so returning to the last tile needs a scroll
  // position above zero.
  await page.setViewport({ width: 980, height: 480 });
  await click(page, last);
  await shows(page, '.item-head');
  await page.keyboard.press('Escape');
  await page.waitForSelector(`${last}:focus`);
  expect(await page.$eval('.items-page', ({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
});
