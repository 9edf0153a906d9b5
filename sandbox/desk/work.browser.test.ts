/*
 * Follows commands and trades through the window from their start to their end: the work panel,
 * the records, the ledger and the trade view. One desk with cora and finn serves all tests, which
 * take their items from a shared stock of skins per account. A test typically submits a command,
 * changes the simulated Steam through the folder, has the engine read that change at once, and
 * then polls what the page shows. The tests build on this order, as the transfer test expects that
 * no trade has been made before it.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { click, pressKey, selectOption } from '#renderer/testing/stage.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { patiently } from '#shared/testing.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

// Steam takes a listing every two seconds, so this is a short command.
const LISTED_BY_EACH = 3;

const folder = mkdtempSync(join(tmpdir(), 'kestrova-work-'));
let desk: OpenDesk;
let page: Page;
/** Skins of each account that nothing keeps from being sold or traded. */
const skins = { cora: [] as Named<InventoryRow>[], finn: [] as Named<InventoryRow>[] };

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  for (const accountId of ['cora', 'finn'] as const) {
    const command = { type: 'inventory.page', accountIds: [accountId], pageSize: 250 };
    // Each try replaces the list, so only the last answer counts and no skin appears twice.
    await vi.waitUntil(async () => {
      const filter = { location: 'MAIN' };
      const { rows } = await invoke<RowsPage<Named<InventoryRow>>>(page, { ...command, filter });
      skins[accountId] = rows.filter(
        (row) =>
          row.marketHashName &&
          !row.tradableAfter &&
          !row.tradeProtectedUntil &&
          !row.cannotTrade &&
          row.paintWear !== null,
      );
      return skins[accountId].length > 0;
    }, patiently);
  }
  await click(page, '.account-tab ::-p-text(All accounts)');
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Reads what is on the page at that moment and does not wait, so callers poll it wherever the text
 * may still change.
 */
const texts = (selector: string) =>
  page.$$eval(selector, (elements) => elements.map(({ textContent }) => textContent));

const press = (selector: string) => pressKey(page, selector);

/** Has the engine read now what it would read in time. */
async function sync(accountId: string, ...types: string[]): Promise<void> {
  // The reads run one after the other in the order given, so a later one can build on what an
  // earlier one brought in.
  for (const type of types) await invoke(page, { type, accountId });
}

/** Reads the offers of both accounts, and unlike a sync spends no read of their trade history. */
async function readOffers(): Promise<void> {
  const accounts = { destinationAccountId: 'finn', accountIds: ['cora'] };
  await invoke(page, { type: 'transfer.refresh', ...accounts });
}

test('a list command is followed from its press to its end', async () => {
  // Cora's listings wait for her phone, and one of Finn's is more than his wallet may hold.
  await act(folder, 'setConfirms', 'finn', { listings: false });
  // Finn's items come first, so index 1 below is his second one, the listing that is meant to
  // fail.
  const items = [...skins.finn.splice(0, LISTED_BY_EACH), ...skins.cora.splice(0, LISTED_BY_EACH)];
  // With 1,990.00 in the wallet, a sale that pays 0.05 still fits, while one that pays 50.00 goes
  // beyond the maximum.
  await act(folder, 'setWallet', 'finn', { balanceCents: 199_000 });
  const members = items.map(({ accountId, localId }, index) => ({
    accountId,
    localId,
    priceReceiveCents: index === 1 ? 5000 : 5,
  }));
  await invoke(page, { type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  await shows(page, '.work:not([data-mode=idle])');

  // A failure outranks the listings that wait for the phone. Once the panel has been opened and
  // closed, the same button shows "waiting" further down.
  await shows(page, '.work[data-mode=failed]');
  await press('.work');
  const count = async (label: string) =>
    (await texts('.work-line > .badge')).filter((text) => text === label).length;
  const onPhone = 'On Steam, waiting for your phone confirmation';
  await expect.poll(() => count(onPhone)).toBe(LISTED_BY_EACH);
  // The three groups add up to the six members: three of Cora's on the phone, two of Finn's
  // completed and one failed.
  await expect.poll(() => count('Completed')).toBe(LISTED_BY_EACH - 1);
  // Both sides are sorted, because the order of the lines is not under test. Names that occur
  // twice must still occur twice.
  expect((await texts('.work-line .name')).sort()).toEqual(items.map(({ name }) => name).sort());
  expect(await texts('.work-line[data-state=FAILED]')).toEqual([
    expect.stringMatching(/you receive \$50\.00 USD.*maximum wallet balance.*Failed$/),
  ]);

  await press('[role=tab][aria-selected=false]::-p-text(Waiting on you)');
  await expect.poll(() => count('Confirm on phone')).toBe(LISTED_BY_EACH);
  await page.keyboard.press('Escape');
  // Besides the mode, this checks that Escape gives the focus back to the button that opened the
  // panel.
  await shows(page, '.work[data-mode=waiting]:focus');

  // The wait starts before the confirmation, so that the state is not missed should it pass while
  // the sync is still running.
  const done = shows(page, '.work[data-mode=done]');
  await act(folder, 'confirmOnMarket', 'cora');
  await sync('cora', 'market.sync');
  await done;
  await page.waitForSelector('.waiting-pill', { hidden: true });
  await press('.work');
  const all = 2 * LISTED_BY_EACH;
  // Five of six: the failed listing stays in the total but not in the count.
  await shows(page, `.command[aria-label="Listed ${all - 1} of ${all} items"]`);
  await page.keyboard.press('Escape');
});

test('a listing that vanishes without a trace is closed by hand', async () => {
  // Taken from the end of the stock, while the other tests take from the front.
  const assetId = skins.cora.pop()?.assetId ?? '';
  // This listing is made on Steam and not by a command of the desk, which learns of it through the
  // sync. Its 1234 cents are the $12.34 by which the row is found below.
  const { id } = await act(folder, 'listElsewhere', 'cora', { assetId, priceCents: 1234 });
  await press('.nav-item[title^=Records]');
  const amount = '$12.34 USD to receive';
  // Each call presses the last button at the foot of the list and waits until the list is no
  // longer busy, then gives the text of the row with this amount. Without such a row it gives an
  // empty text, which fails the check and lets the poll try again.
  const stateOfOrder = async () => {
    await press('.records .list-foot .button:last-child');
    await shows(page, '.records .list[aria-busy=false]');
    return (await texts('.record-row')).find((text) => text?.endsWith(amount)) ?? '';
  };
  await sync('cora', 'market.sync');
  await expect.poll(stateOfOrder).toContain('Open');
  await act(folder, 'loseListing', 'cora', id);
  await sync('cora', 'market.sync');
  // The history may tell of a sale some minutes late.
  await act(folder, 'goForward', 6 * 60_000);
  // None of these reads can account for the listing, neither as a sale nor as an item that came
  // back, so the order ends up unexplained.
  await sync('cora', 'market.history', 'inventory.sync', 'market.sync');
  await expect.poll(stateOfOrder).toContain('Unexplained');

  await press('.record-row:has([data-tone=warn]) button');
  await press('.record-endings button:last-child');
  // The state and the amount are separate elements, and textContent joins them without a space.
  await expect
    .poll(() => texts('.record-row'))
    .toContainEqual(expect.stringContaining(`Sold${amount}`));
  await press('[role=tab]::-p-text(Ledger)');
  await selectOption(page, '[aria-label="Ledger kind"]', 'CORRECTION');
  // Closing the order by hand must have written exactly one correction to the ledger.
  await expect.poll(() => texts('.record-row .name')).toEqual(['Correction']);
});

// Late in the file: it needs reads of the trade history, of which Steam allows one in 15 seconds.
test('a transfer is one trade, whose stage follows by itself', async () => {
  await press('.nav-item[title^=Trades]');
  await shows(page, '::-p-text(No trades yet)');
  // The count of 16 checked below needs twenty fitting skins of Cora's at the start: three were
  // listed, one vanished, and sixteen go here.
  const members = skins.cora
    .splice(0, 16)
    .map(({ accountId, localId }) => ({ accountId, localId }));
  const transfer = { commandId: randomUUID(), destinationAccountId: 'finn', members };
  await readOffers();
  await invoke(page, { type: 'transfer.submit', ...transfer });
  await shows(page, '.trade-state ::-p-text(Waiting for you to confirm on the Steam mobile app)');
  await shows(page, '.trade .group-row');

  const [offer] = await act(folder, 'offers', 'cora');
  // Stands in for the confirmation on the phone. The engine does not know of it until the offers
  // are read again.
  await act(folder, 'confirmOffer', offer?.id ?? '');
  await readOffers();
  await shows(page, '.trade-header .badge ::-p-text(Reversal period)');
  // Finn's history may tell of the trade before the offers do.
  await expect.poll(() => texts('.trade-row .row-name .cut')).toEqual(['Transfer to finn']);
  expect(await texts('.trade-side h3')).toEqual(['You gave · 16 items', 'You received · nothing']);
  await press('.trade .row-press');
  await press('.traded-copy .row-press');
  await shows(page, '.inspector ::-p-text(No longer held by cora: traded away)');

  await press('.trade-header summary');
  // It says so for a moment only.
  const copying = shows(page, '[aria-label=Copied]');
  await press('.trade-header [aria-label="Copy all details"]');
  await copying;
  // Only reading the clipboard back needs this permission, so it is given after the window has
  // made its copy.
  await page.browserContext().overridePermissions(page.url(), ['clipboard-read']);
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // The line break after the number makes sure that it was copied whole.
  expect(copied).toContain(`Offer number: ${offer?.id}\n`);
  expect(copied).toContain(`Transfer command: ${transfer.commandId}\n`);
});

test("an offer's message is shown as its characters", async () => {
  const asks = skins.finn.splice(0, 1).map(({ assetId }) => assetId ?? '');
  await act(folder, 'sendOffer', {
    from: '76561198999000001',
    to: 'finn',
    asks,
    message: '<b>hi</b>',
  });
  const row = '.row-press[aria-label^="Offer from another user"]';
  // Finn is the receiving account of this read, so an offer that was sent to him is found by it.
  await readOffers();
  await press(row);
  await shows(page, '.trade .tile');
  await press('.trade-header summary');
  // Had the message been put in as markup, its text would be just "hi" and this selector would
  // find nothing.
  await shows(page, 'dd ::-p-text(<b>hi</b>)');
});
