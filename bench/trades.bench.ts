import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { percentile, print } from './figures.ts';
import { putLargeRecord, withDesk } from './large-desk.ts';
import { waitOf } from './wait-of.ts';

// How long a trader with ten accounts, 20,000 trades and 60,000 ledger rows waits in the window:
// from a press on a trade to its items, and from a key in "Find record" to the new list.

const LIMIT_MS = 100;
const PRESSES = 40;

/** What is typed into each tab, key by key: the number of a record that is there. */
const NUMBERS = { Orders: 'trader3-sell-2417', Trades: '76561199000000042', Ledger: 'event:4711' };

function printWaits(what: string, waits: number[]): void {
  const median = percentile(waits, 0.5);
  print(
    `  ${what.padEnd(28)} ${median.toFixed(0)} ms; at worst ${Math.max(...waits).toFixed(0)} ms`,
    median >= LIMIT_MS && `take less than ${LIMIT_MS} ms at the median`,
  );
}

async function pressTrades(page: Page): Promise<void> {
  const items = '.trade :is(.tile, .group-row)';
  await page.locator('.nav-item[title^=Trades]').click();
  await page.waitForSelector(items);
  console.log(await page.$eval('.rail .list-head', ({ textContent }) => textContent));
  await page.focus('.trade-row .row-press');
  const waits: number[] = [];
  for (let press = 0; press < PRESSES; press += 1) {
    await page.keyboard.press('ArrowDown');
    // The list may have moved on under the pointer, and the window ignores who presses before he has seen it.
    await pause(500);
    waits.push(await waitOf(page, items, () => page.click('.trade-row:focus-within')));
  }
  printWaits('a press to its items', waits);
}

async function findRecords(page: Page): Promise<void> {
  const list = '.records .list[aria-busy=false]';
  await page.locator('.nav-item[title^=Records]').click();
  for (const [tab, number] of Object.entries(NUMBERS)) {
    await page.locator(`[role=tab]::-p-text(${tab})`).click();
    await pause(300);
    await page.waitForSelector(`${list} .record-row`);
    console.log(`${tab}: ${await page.$eval('.list-head', ({ textContent }) => textContent)}`);
    await page.focus('[aria-label="Find record"]');
    const waits: number[] = [];
    for (const key of number) waits.push(await waitOf(page, list, () => page.keyboard.type(key)));
    await page.waitForSelector('.record-row');
    for (const _ of number) {
      waits.push(await waitOf(page, list, () => page.keyboard.press('Backspace')));
    }
    printWaits('a key to the new list', waits);
  }
}

await withDesk(
  'quiet-desk',
  async ({ page }) => {
    await page.waitForSelector('.account-tab ::-p-text(trader3)');
    await pressTrades(page);
    await findRecords(page);
  },
  putLargeRecord,
);
