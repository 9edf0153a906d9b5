/*
 * Drives a built sandbox desk through transfers and listings that are cancelled, cut short or
 * corrected while Steam still has them. One desk, one page and one temporary folder serve every
 * test, with the accounts cora and finn signed in. The setup fills a stock of cora's items, and
 * each test splices its own off the front, so no item is used twice. Commands mostly go to the
 * engine directly, the panel is then pressed and read, and the simulated Steam is questioned or
 * changed through the folder. The order of the tests matters, since offers and arranged Steam
 * behaviour outlast the test that made them.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, focusOn, pressKey, selectOption } from '#renderer/testing/stage.ts';
import { OFFER } from '#sandbox/steam/trades/state.ts';
import type { InventoryRow, StorageUnitRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { patiently } from '#shared/testing.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-taken-back-'));
let desk: OpenDesk;
let page: Page;
const free: InventoryRow[] = [];
/**
 * Cuts a row down to the two ids by which a command names its members.
 */
const named = ({ accountId, localId }: InventoryRow) => ({ accountId, localId });

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  await click(page, '.account-tab ::-p-text(All accounts)');
  const filter = { location: 'MAIN' };
  const command = { type: 'inventory.page', accountIds: ['cora'], pageSize: 250, filter };
  // The inventory may not be read yet right after signing in, so the page is asked for again until
  // something free turns up. A try that adds rows also ends the wait, so no row gets into the
  // stock twice.
  await vi.waitUntil(async () => {
    const { rows } = await invoke<RowsPage<InventoryRow>>(page, command);
    const isFree = (row: InventoryRow) =>
      !row.tradableAfter && !row.tradeProtectedUntil && !row.cannotTrade && row.paintWear !== null;
    free.push(...rows.filter(isFree));
    return free.length > 0;
  }, patiently);
});

afterAll(async () => {
  // The folder is removed only after the process has ended, since a running desk could still be
  // using its files.
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('a transfer whose offer stands is removed in the panel', async () => {
  const between = { destinationAccountId: 'finn', accountIds: ['cora'] };
  await invoke(page, { type: 'transfer.refresh', ...between });
  const transfer = { destinationAccountId: 'finn', members: free.splice(0, 2).map(named) };
  await invoke(page, { type: 'transfer.submit', commandId: randomUUID(), ...transfer });
  await pressKey(page, '.work');
  await shows(page, '.work-line ::-p-text(On Steam, waiting for your phone confirmation)');
  // While it is under way the command is labelled "Transferring", and at its end "Transferred 0 of
  // 2 items", so matching the start of the label finds it only while there is something to remove.
  await pressKey(page, '.command[aria-label^=Transferring] button::-p-text(Remove)');
  // The cancellation reaches Steam some time after the press, so the offers are polled. The array
  // of one state also shows that a single offer was made.
  await expect
    .poll(async () => (await act(folder, 'offers', 'cora')).map(({ state }) => state))
    .toEqual([OFFER.cancelled]);
  // Has the offers read again, so that the panel can learn that the offer is gone.
  await invoke(page, { type: 'transfer.refresh', ...between });
  await shows(page, '.command[aria-label="Transferred 0 of 2 items"]');
  await page.keyboard.press('Escape');
});

test('what is stored out of an offer that stands stays stored, and the rest goes without it', async () => {
  const between = { destinationAccountId: 'finn', accountIds: ['cora'] };
  await invoke(page, { type: 'transfer.refresh', ...between });
  // The first item will be put into a storage unit while the offer stands, and the second must
  // still reach finn.
  const [stored, sent] = free.splice(0, 2) as [InventoryRow, InventoryRow];
  const transfer = { destinationAccountId: 'finn', members: [stored, sent].map(named) };
  await invoke(page, { type: 'transfer.submit', commandId: randomUUID(), ...transfer });
  await shows(page, '.waiting-pill');

  await openSection(page, 'Inventory');
  await click(page, '::-p-aria(Tiles)');
  await focusOn(page, '[aria-label="Filter inventory"]');
  await page.keyboard.type(`seed ${stored.paintSeed}`);
  // Enter takes the selected suggestion, so the one for this seed has to be selected first.
  await shows(page, `[role=option][aria-selected=true] ::-p-text(${stored.paintSeed})`);
  await page.keyboard.press('Enter');
  // Several items can share a seed, so the tile is picked by its wear as well, rounded to five
  // places: 0.1234567 is looked for as 0.12346. The stock holds no row without a wear.
  const wear = stored.paintWear?.toFixed(5);
  await pressKey(page, `::-p-xpath(//*[@class="tile"][contains(., "${wear}")])`);
  await pressKey(page, '.action-tabs [role=tab]::-p-text(Store)');
  const units = { type: 'storage.page', accountIds: ['cora'], pageSize: 250 };
  const { rows } = await invoke<RowsPage<StorageUnitRow>>(page, units);
  const unit = rows.find(({ label }) => label === 'Stickers')?.casketId ?? '';
  await selectOption(page, '[aria-label="Destination cora"]', unit);
  await pressKey(page, '.button:not([aria-disabled])::-p-text(Store all 1 item anyway)');

  // Offers that were given up stay in the list, so the newest is read from its end. The poll below
  // waits until that one gives the second item alone, which means the offer for both has been
  // replaced.
  const lastOffer = async () => (await act(folder, 'offers', 'cora')).at(-1);
  await expect
    .poll(async () => (await lastOffer())?.senderGives.map(({ id }) => id))
    .toEqual([sent.assetId]);
  await act(folder, 'confirmOffer', (await lastOffer())?.id ?? '');
  await pressKey(page, '.work');
  await shows(page, '.command[aria-label="Transferred 1 of 2 items"]');
  await shows(page, '.work-line ::-p-text(Given up for a later request)');
  // Unlike the setup, this filter names no location, because the item is now expected inside a
  // unit. It is found again by its localId, and its casketId must be that of the chosen unit.
  const where = { type: 'inventory.page', accountIds: ['cora'], pageSize: 250 };
  const filter = { paintSeed: stored.paintSeed };
  const found = await invoke<RowsPage<InventoryRow>>(page, { ...where, filter });
  expect(found.rows.find(({ localId }) => localId === stored.localId)?.casketId).toBe(unit);
  await page.keyboard.press('Escape');
});

test('a price that is corrected while Steam has not answered is not for sale in the end', async () => {
  // Without phone confirmation a listing becomes active by itself, which the polls of active
  // prices below rely on.
  await act(folder, 'setConfirms', 'cora', { listings: false });
  await act(folder, 'arrange', 'market-sell', 'silent');
  const [item] = free.splice(0, 1).map(named);
  // Each call makes a new commandId, so the second price arrives as a command of its own and not
  // as a repeat of the first.
  const list = (priceReceiveCents: number) => {
    const members = [{ ...item, priceReceiveCents }];
    const command = { commandId: randomUUID(), kind: 'LIST', members, oneByOne: true };
    return invoke(page, { type: 'command.submit', ...command });
  };
  // Only active listings count. The others map to an empty array, which flatMap drops.
  const prices = async () => {
    const { listings } = await act(folder, 'market', 'cora');
    return listings.flatMap((one) => (one.state === 'active' ? [one.priceCents] : []));
  };
  await list(1590);
  await expect.poll(prices).toEqual([1590]);
  await list(159_000);
  await pressKey(page, '.work');
  await shows(page, '.work-line ::-p-text(Waiting for Steam to show what became of the earlier)');
  // The two polls belong in this order: first the listing at 15.90 must be gone, and only then may
  // the one at 1,590.00 appear. The item is thus not on sale at both prices.
  await expect.poll(prices).toEqual([]);
  await expect.poll(prices).toEqual([159_000]);
  await page.waitForSelector('.command[aria-label^=Listing]', { hidden: true });
  await page.keyboard.press('Escape');
});

// Late in the file: Steam wants to be left alone for a minute then.
test('a listing that Steam has put off is removed in the panel', async () => {
  await act(folder, 'arrange', 'market-sell', 'limited');
  // The spread keeps this working on the array that splice returns, and leaves the command with a
  // single member at 15.90.
  const members = free.splice(0, 1).map((item) => ({ ...named(item), priceReceiveCents: 1590 }));
  await invoke(page, { type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  await pressKey(page, '.work');
  await shows(page, '.work-line ::-p-text(Steam asked to slow down)');
  const listing = '.command[aria-label^=Listing]';
  await pressKey(page, `${listing} button::-p-text(Remove all queued)`);
  // Nothing of this command was listed, so it leaves the panel altogether, where the removed
  // transfer above stayed with a count of 0 of 2.
  await page.waitForSelector(listing, { hidden: true });
});
