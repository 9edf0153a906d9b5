/*
 * Compares the totals and the order of items that the desk shows with what the sandbox's own
 * wallets and prices give. The whole suite runs twice, on a desk with the maker's hourly prices
 * and on one that has only Steam's books, and `maker` also decides which of the tests exist. Each
 * run opens its own desk on a new folder, stops the prices from moving, and signs in three
 * accounts. Expected values are worked out from the sandbox's state through `act`, not from the
 * desk's answers.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { wallClock } from '#market/clock.ts';
import { MARKET_DB_FILE } from '#market/host.ts';
import { MarketStore } from '#market/store/store.ts';
import { formatAmount } from '#renderer/lib/money/format.ts';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, selectOption } from '#renderer/testing/stage.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as Rows } from '#shared/answers/page.ts';
import { currencyById } from '#shared/money/currencies.ts';
import { bookUnitPrice } from '#shared/money/prices.ts';
import { patiently } from '#shared/testing.ts';
import { SimulatedPrices } from '../prices/prices.ts';
import { marketNameOf } from '../steam/market/names.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn, signInMember } from './sign-in.ts';
import { storeBooks } from './stored-books.ts';

const accountIds = ['cora', 'finn', 'quinn'];
/**
 * Both are assigned anew for each of the two runs, and the helpers below read them when called, so
 * they reach the desk of the current run.
 */
let folder: string;
let desk: OpenDesk;

describe.each([
  ['with the prices of the hour', true],
  ["as it ships, with Steam's own books alone", false],
])('a desk %s', (_state, maker) => {
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'kestrova-prices-'));
    desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'), { maker });
    // The desk and the sandbox are read at different moments, and their sums agree to the cent
    // only while prices stand still.
    await act(folder, 'holdPricesStill');
    await act(folder, 'setWallet', 'cora', { currency: 1, balanceCents: 5000 });
    // Finn has euros only where the hour's prices are there. On the other desk all three wallets
    // are in dollars, so their sum needs no rate.
    await act(folder, 'setWallet', 'finn', { currency: maker ? 3 : 1, balanceCents: 9000 });
    await act(folder, 'setWallet', 'quinn', { currency: 1, balanceCents: 1 });
    if (maker) await signInForPrices();
    else await storeBooks(folder, accountIds);
    await signIn(desk.page, 'cora', 'K3STR');
    await signIn(desk.page, 'finn');
    await signIn(desk.page, 'quinn');
  });

  afterAll(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });

  /** They come with the sign-in, and a computer that was too busy for them asks again an hour later. */
  async function signInForPrices(): Promise<void> {
    // `split` gives one piece more than there are misses: 1 for none, 2 for one. Only the growth
    // since `before` counts, so that does no harm.
    const misses = () => desk.log().split('prices: not read').length;
    const before = misses();
    await signInMember(desk.page);
    await vi.waitUntil(() => hasPrices() || misses() > before, patiently);
    if (hasPrices()) return;
    // Signing out and in again asks for the prices at once. The next round takes a new `before`,
    // and a round with neither prices nor a miss ends when `waitUntil` gives up.
    await invoke(desk.page, { type: 'kestrova.signOut' });
    await signInForPrices();
  }

  // Opens and closes the store at each look, so the test holds no connection to it between two
  // looks.
  function hasPrices(): boolean {
    const store = MarketStore.open(join(folder, MARKET_DB_FILE));
    const snapshot = store.priceSnapshot('steam');
    store.close();
    return Boolean(snapshot);
  }

  const total = () =>
    desk.page.evaluate(() => document.querySelector('.figure-hero .money')?.textContent);

  /** What the sandbox's own wallets and prices come to. A euro is a dollar and a ninth. */
  async function worthOfAll(): Promise<string> {
    let cents = 0;
    for (const account of accountIds) {
      const { currency, balanceCents } = (await act(folder, 'market', account)).wallet;
      // Finn's 9000 euro cents are 9000 / 0.9 = 10,000 dollar cents. With cora's 5000 and quinn's
      // 1 the wallets start at 15,001 before the items are added.
      cents += currency === 3 ? Math.round(balanceCents / 0.9) : balanceCents;
      cents += await act(folder, 'worthOfItems', account);
    }
    return `≈ ${formatAmount(cents, 'USD')}`;
  }

  test("three accounts are worth, to the cent, what the sandbox's wallets and prices come to", async () => {
    await click(desk.page, '.account-tab ::-p-text(All accounts)');
    // The expected sum is worked out once, before the polling, while the total on the page may
    // still be catching up.
    await expect.poll(total).toBe(await worthOfAll());
  });

  if (maker)
    test('then the page rests: its own reads call for no more', async () => {
      // Fetching a curve for every skin would keep it busy for minutes.
      await act(folder, 'arrange', 'float-curve', 'limited', 1000);
      await shows(desk.page, '[aria-label="Float value"][data-state=deferred]');
      // The first mark is set at once, so the rest is measured from now even if no read follows.
      // Later marks share its name, and the last of them tells when the newest read was. The name
      // is returned because the next function runs in the page without access to this one's
      // variables.
      const lastRead = await desk.page.$eval('.inventory-value .panel-header', (header) => {
        const name = 'read';
        performance.mark(name);
        // Every read puts a spinner there.
        new MutationObserver(() => performance.mark(name)).observe(header, { childList: true });
        return name;
      });
      // Longer than the shell and the page together hold a notice back.
      await desk.page.waitForFunction(
        (name) =>
          performance.now() - (performance.getEntriesByName(name).at(-1)?.startTime ?? 0) > 4000,
        { polling: 250 },
        lastRead,
      );
    });

  test('a listing that sells moves the total without a press', async () => {
    const { rows } = await invoke<Rows<Named<InventoryRow>>>(desk.page, {
      type: 'inventory.page',
      accountIds: ['quinn'],
      filter: { location: 'MAIN', tradableOnly: true },
    });
    // The first item with a name will do; the sale is made in the sandbox, not by the desk.
    const assetId = rows.find(({ marketHashName }) => marketHashName)?.assetId ?? '';
    const before = await total();
    const { id } = await act(folder, 'listElsewhere', 'quinn', { assetId, priceCents: 12_345 });
    await act(folder, 'buyerBuys', 'quinn', id);
    // Only asks for some change, as the item can leave the total before the money arrives. The
    // exact sum is checked after the sync.
    await expect.poll(total).not.toBe(before);
    // The game tells at once that the item is gone; the wallet is read in its turn, or now.
    await invoke(desk.page, { type: 'market.sync', accountId: 'quinn' });
    await expect.poll(total).toBe(await worthOfAll());
  });

  test('"Price", highest first, begins with the dearest item', async () => {
    const { page } = desk;
    const state = await act(folder, 'state');
    // Rebuilds the prices from the sandbox's saved state, so the expected order does not rest on
    // what the desk believes.
    const prices = new SimulatedPrices(wallClock, state.prices);
    // A name without a book passes two nulls on and counts as 0 if no price comes of them.
    const worthOf = (name: string) => {
      const { asks, bids } = prices.ladder(name) ?? {};
      const top = {
        lowestAskCents: asks?.[0]?.[0] ?? null,
        highestBidCents: bids?.[0]?.[0] ?? null,
      };
      return bookUnitPrice(top)?.cents ?? 0;
    };
    const names = state.accounts.flatMap(({ items }) => items.map(marketNameOf));
    const most = Math.max(...names.map(worthOf));
    // What is worth more than Steam allows all stands at the same bid.
    const dearest = names.filter((name) => worthOf(name) === most);

    await openSection(page, 'Inventory');
    await click(page, '::-p-aria(Tiles)');
    await selectOption(page, '[aria-label="Sort items by"]', 'price');
    // The button is labelled with the present direction, so pressing it while it says Ascending
    // puts the highest first.
    await click(page, '[aria-label^="Ascending"]');
    // Cuts all up to the bar and the wear in brackets: `AK-47 | Redline (Field-Tested)` leaves
    // `Redline`. Several names at the top price become alternatives, as any of them may stand
    // first.
    const finishes = dearest.map((name) => name.replace(/^.*\| | \(.*$/g, ''));
    await expect
      .poll(() => page.evaluate(() => document.querySelector('.tile')?.textContent))
      .toMatch(new RegExp(finishes.join('|')));
  });

  // Each row has the wallet's currency, then the place whose money Steam answers in. The two
  // differ in every row.
  if (!maker)
    test.each([
      ['dollars', 1, 3],
      ['euros', 3, 5],
      ['yen', 8, 1],
      ['tenge', 37, 5],
    ])(
      'a wallet in %s that Steam answers in other money has a true order and total',
      async (_money, wallet, place) => {
        const { page } = desk;
        // A book that the desk reads meanwhile may still come in the money of the place before.
        await act(folder, 'arrange', 'order-book', 'limited', 1000);
        await act(folder, 'moveTo', place);
        await act(folder, 'setWallet', 'quinn', { currency: wallet, balanceCents: 50_000 });
        await storeBooks(folder, ['quinn']);
        await invoke(page, { type: 'wallet.sync', accountId: 'quinn' });
        const base = currencyById(wallet)?.code;
        const currency = { base, baseSource: 'chosen', showAccountPagesInBase: false };
        await invoke(page, { type: 'settings.currency', currency });
        await openSection(page, 'Portfolio');
        await click(page, '.account-tab ::-p-text(quinn)');
        const worth = await act(folder, 'worthOfItems', 'quinn', place);
        // The total is the worth of the items alone, in the money of the place. The 50,000 in the
        // wallet stays out, and the chip checked next says that there is no rate for it.
        await expect.poll(total).toBe(`≈ ${formatAmount(worth, place)}`);
        await shows(page, `.holdings-chips ::-p-text(no rate for ${base})`);

        const { rows } = await invoke<Rows<Named<InventoryRow>>>(page, {
          type: 'inventory.page',
          accountIds: ['quinn'],
          sort: 'price',
          pageSize: 250,
        });
        const prices = new SimulatedPrices(wallClock, (await act(folder, 'state')).prices);
        // Takes the middle of best ask and best bid, so 4400 and 4200 give 4300. Rows without a
        // name or without both sides drop out.
        const cents = rows.flatMap(({ marketHashName }) => {
          const { asks, bids } = (marketHashName && prices.book(marketHashName, place)) || {};
          return asks?.[0] && bids?.[0] ? Math.round((asks[0][0] + bids[0][0]) / 2) : [];
        });
        // A short or empty list would pass the check of the order without proving much.
        expect(cents.length).toBeGreaterThan(100);
        // No direction was asked for, so the cheapest comes first. Comparing prices rather than
        // names leaves items of equal price free to stand in either order.
        expect(cents).toEqual(cents.toSorted((one, other) => one - other));
      },
    );
});
