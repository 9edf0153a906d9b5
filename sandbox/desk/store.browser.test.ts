import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { click, typeOver } from '#renderer/testing/stage.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { patiently } from '#shared/testing.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-store-'));
let desk: OpenDesk;
let page: Page;

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const texts = (selector: string) =>
  page.$$eval(selector, (elements) => elements.map(({ textContent }) => textContent));

const purchaseReads = (words: RegExp) =>
  expect.poll(() => texts('.store-purchase')).toEqual([expect.stringMatching(words)]);

/** Buys on the account, and answers the checkout's page. */
async function buy(accountName: string, name: string, quantity: number): Promise<Page> {
  await click(page, `.account-tab[title*=${accountName} i]`);
  await click(page, '.nav-item[title^="CS2 shop"]');
  await click(page, '.store ::-p-text(Refresh price sheet)');
  await typeOver(page, `[aria-label="Quantity of ${name}"]:enabled`, String(quantity));
  await click(page, '.store-total button:enabled');
  const target = await page
    .browser()
    .waitForTarget((found) => found.url().includes('/approvetxn/'), patiently);
  const checkout = await target.asPage();
  await checkout.waitForSelector('form');
  return checkout;
}

const cookiesOf = async (checkout: Page) =>
  (await checkout.cookies()).filter(({ name }) => name === 'steamLoginSecure').map((c) => c.value);

let firstCookies: string[] = [];

test('two storage units are approved in the checkout, delivered and in the inventory', async () => {
  const checkout = await buy('cora', 'Storage Unit', 2);
  firstCookies = await cookiesOf(checkout);
  await checkout.evaluate('document.cookie = "left=behind; path=/"');
  expect(await checkout.evaluate('[document.title, typeof trading]')).toEqual([
    'Steam checkout',
    'undefined',
  ]);
  await purchaseReads(/^Approve in the Steam checkout window/);

  await checkout.click('a[target=_blank]');
  await checkout.click('a[href*=elsewhere]');
  expect(await checkout.evaluate('open("/checkout/done")')).toBeNull();
  await checkout.click('button[value="1"]');
  await purchaseReads(/^Delivered2 × casket \(2 seen\)/);
  await expect.poll(() => checkout.isClosed()).toBe(true);

  const { accounts } = await act(folder, 'state');
  const bought = accounts.find((one) => one.accountName === 'cora')?.items.slice(-2) ?? [];
  const { rows } = await invoke<RowsPage<InventoryRow>>(page, {
    type: 'inventory.page',
    accountIds: ['cora'],
    pageSize: 250,
    filter: { search: 'Storage Unit' },
  });
  expect(rows.map(({ assetId }) => assetId)).toEqual(
    expect.arrayContaining(bought.map(({ id }) => id)),
  );
});

test("the next account's checkout has its own cookies, and closing it leaves the desk", async () => {
  const checkout = await buy('finn', 'Kilowatt Case Key', 1);
  const cookies = await cookiesOf(checkout);
  expect([firstCookies.length, cookies.length]).toEqual([1, 1]);
  expect(cookies).not.toEqual(firstCookies);
  expect(await checkout.evaluate('document.cookie')).not.toContain('left=');
  expect(await page.browser().defaultBrowserContext().cookies()).toEqual([]);

  await checkout.close();
  await purchaseReads(/^Cancelled1 × community_33_key/);
  for (const secret of [...firstCookies, ...cookies]) expect(desk.log()).not.toContain(secret);
});
