import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { wallClock } from '#market/clock.ts';
import type { PortfolioValuation } from '#shared/answers/valuation.ts';
import { SimulatedPrices } from '../prices/prices.ts';
import { marketNameOf } from '../steam/market/names.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk } from './open-desk.ts';
import { signIn, signInMember } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-prices-'));
const accountIds = ['cora', 'finn', 'quinn'];
const patiently = { timeout: 45_000, interval: 500 };
let desk: OpenDesk;

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  await act(folder, 'holdPricesStill');
  await act(folder, 'setWallet', 'cora', { currency: 1, balanceCents: 5000 });
  await act(folder, 'setWallet', 'finn', { currency: 3, balanceCents: 9000 });
  await act(folder, 'setWallet', 'quinn', { currency: 1, balanceCents: 1 });
  await signInMember(desk.page);
  await signIn(desk.page, 'cora', 'K3STR');
  await signIn(desk.page, 'finn');
  await signIn(desk.page, 'quinn');
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test("three accounts are worth, to the cent, what the sandbox's wallets and prices come to", async () => {
  let cents = 5000 + 10_000 + 1;
  for (const account of accountIds) cents += await act(folder, 'worthOfItems', account);
  await expect
    .poll(
      () => invoke<PortfolioValuation>(desk.page, { type: 'portfolio.valuation', accountIds }),
      patiently,
    )
    .toMatchObject({ base: 'USD', valued: true, total: { cents, complete: true } });
});

test('"Price", highest first, begins with the dearest item', async () => {
  const { page } = desk;
  const state = await act(folder, 'state');
  const prices = new SimulatedPrices(wallClock, state.prices);
  const twiceMid = (name: string) => {
    const { asks, bids } = prices.ladder(name) ?? {};
    return (asks?.[0]?.[0] ?? 0) + (bids?.[0]?.[0] ?? 0);
  };
  const [dearest = ''] = state.accounts
    .flatMap(({ items }) => items.map(marketNameOf))
    .sort((one, other) => twiceMid(other) - twiceMid(one));

  await page.locator('.account-tab ::-p-text(All accounts)').click();
  await page.locator('nav ::-p-aria(Inventory)').click();
  await page.locator('::-p-aria(Tiles)').click();
  await page.select('[aria-label="Sort items by"]', 'price');
  await page.locator('[aria-label^="Ascending"]').click();
  const finish = dearest.replace(/^.*\| | \(.*$/g, '');
  await expect
    .poll(() => page.evaluate(() => document.querySelector('.tile')?.textContent), patiently)
    .toContain(finish);
});
