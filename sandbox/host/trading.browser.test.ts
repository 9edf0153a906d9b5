/*
 * Trades through the window while it is connected to a host, and checks the outcome in the host's
 * world. The setup connects by command, reloads the window and links CSFloat with a key from that
 * world. The tests build on each other: the listings of the first and the transfer of the second
 * are what the records show later. Deeds outside the window, such as a buyer's purchase or the
 * phone's confirmation, go through act on the host's folder.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, focusOn, selectOption, textsOf, typeOver } from '#renderer/testing/stage.ts';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import { patiently } from '#shared/testing.ts';
import { act } from '../desk/door.ts';
import { invoke, shows } from '../desk/open-desk.ts';
import { type DeskAndHost, openDeskAndHost } from './open-both.ts';
import type { OpenHost } from './open-host.ts';

let both: DeskAndHost;
let page: Page;
let remote: OpenHost;

beforeAll(async () => {
  both = await openDeskAndHost();
  page = both.desk.page;
  remote = both.remote;
  const { url, token } = remote.host;
  await invoke(page, { type: 'engine.connect', url, label: 'Attic', token });
  await page.reload();
  // The listings below are never confirmed by a test, while the trade offer is.
  await act(remote.folder, 'setConfirms', 'finn', { listings: false });
  await act(remote.folder, 'setOnCsfloat', 'finn', { copyMaxAgeMs: 10_000 });
  const { apiKey } = await act(remote.folder, 'csfloat', 'finn');
  await invoke(page, { type: 'marketplace.connect', accountId: 'finn', venue: 'csfloat', apiKey });
  await press('.account-tab ::-p-text(finn)');
});

afterAll(() => both.close());

const press = (selector: string) => click(page, selector);

async function refresh(): Promise<void> {
  await press('.list-foot .button:not([aria-disabled])');
  // A tile alone is not enough, as old ones may still stand there during the read.
  await shows(page, '.list[aria-busy=false] .tile');
}

/** Picks the first item that nothing keeps from being sold, stored or sent. */
async function pickFree(tab: string): Promise<void> {
  await refresh();
  // Leaves out tiles that are listed, busy or locked, so that the action chosen next can be
  // carried out.
  await press('.tile:not(:has(.listing-mark, .tile-busy, [data-corner=lock]))');
  await press(`.action-tabs [role=tab]::-p-text(${tab})`);
}

/** What the seller receives on Steam, and what the buyer pays on CSFloat. */
async function pricesAtVenues(): Promise<number[]> {
  // Steam's prices come first and CSFloat's after them, and the expected lists rely on that order.
  const { listings } = await act(remote.folder, 'market', 'finn');
  const { contracts } = await act(remote.folder, 'csfloat', 'finn');
  return [...listings.map(({ priceCents }) => priceCents), ...contracts.map(({ price }) => price)];
}

test('items are listed on both markets, and get another price', async () => {
  await openSection(page, 'Inventory');
  await press('::-p-aria(Tiles)');
  await focusOn(page, '[aria-label="Filter inventory"]');
  for (const word of ['tradable', 'f > 0.01', 'inventory']) {
    await page.keyboard.type(word);
    await page.keyboard.press('Enter');
  }
  // All three chips must be in place before an item is picked, or the pick could fall on one that
  // they rule out.
  await expect.poll(() => textsOf(page, '.chip')).toHaveLength(3);
  // The lists are what stands at the venues after each round. A buyer's price of 56.78 leaves the
  // seller 49.39 on Steam, since fees of 5% and 10%, rounded down, add 2.46 and 4.93. CSFloat
  // holds the buyer's price itself.
  for (const [venue, prices] of [
    ['steam', [4939]],
    ['csfloat', [4939, 5678]],
  ] as const) {
    await pickFree('Stage listing');
    // Steam needs no press, as the dock already has it chosen.
    if (venue === 'csfloat') await press('.dock-row [title=CSFloat]');
    await typeOver(page, '.dock-row [aria-label^="Buyer pays"]', '56.78');
    await press('.dock > footer .button');
    await expect.poll(pricesAtVenues).toEqual(prices);
    // The list says that it is old. Until it is read again, the same item could be picked once more.
    const markedTiles = async () => {
      const isOld = await page.$('.list-head ::-p-text(Out of date)');
      if (isOld) await refresh();
      return (await page.$$('.tile .listing-mark')).length;
    };
    // One mark per listing so far. The next round must not begin earlier, because pickFree goes by
    // these marks.
    await expect.poll(markedTiles).toBe(prices.length);
  }

  await openSection(page, 'Listings');
  await expect.poll(() => textsOf(page, '.tile')).toHaveLength(2);
  // Both buttons are clicked within one evaluation, so the window cannot redraw the list between
  // them.
  await page.$$eval('[aria-label^="Reprice "]', (buttons) => {
    for (const button of buttons) (button as HTMLElement).click();
  });
  await expect.poll(() => textsOf(page, '.dock-row')).toHaveLength(2);
  for (const place of ['first', 'last']) {
    await typeOver(page, `.dock-row:${place}-child [aria-label^="Buyer pays"]`, '67.89');
  }
  await press('.dock > footer .button');
  // CSFloat has the new price at once, while Steam still has the old one.
  await expect.poll(pricesAtVenues).toEqual([4939, 6789]);
  // Steam takes no new price in a listing's first minutes. The engine sleeps by the clock on the wall,
  // and tries again as soon as it has read the market.
  await act(remote.folder, 'goForward', 600_000);
  await vi.waitFor(
    async () => {
      // Asked anew at each attempt, since it is the read of the market that sets the engine trying
      // again. In the end 67.89 leaves the seller 59.04 on Steam: 5904 + 295 + 590 = 6789.
      await invoke(page, { type: 'refresh.now', accountIds: ['finn'] });
      expect(await pricesAtVenues()).toEqual([5904, 6789]);
    },
    { ...patiently, interval: 1000 },
  );
});

test('items are stored, and sent to another account', async () => {
  await openSection(page, 'Inventory');
  await pickFree('Store');
  const unit = await page.waitForSelector('[aria-label="Destination finn"] option:last-child');
  // The id is made by the host's world, so it is read from the last option and not written down
  // here.
  const casketId = await unit?.evaluate((option) => (option as HTMLOptionElement).value);
  await selectOption(page, '[aria-label="Destination finn"]', casketId ?? '');
  // The button is there before it can be used, so the selector waits until it is no longer
  // disabled.
  await press('.action-detail .button:not([aria-disabled])::-p-text(Store 1 item)');
  await shows(page, '.metrics ::-p-text(221)');

  await pickFree('Transfer');
  await selectOption(page, '[aria-label="Destination account"]', 'quinn');
  await press('.action-detail .button:not([aria-disabled])::-p-text(Transfer 1 item)');
  await press('.waiting-pill');
  await shows(page, '[role=dialog] ::-p-text(Confirm on phone)');
  await page.keyboard.press('Escape');
  const [offer] = await act(remote.folder, 'offers', 'finn');
  // Plays the part of the phone: the window can only show that the offer waits for it.
  await act(remote.folder, 'confirmOffer', offer?.id ?? '');
});

test('every page of the records shows what has happened', async () => {
  const { listings } = await act(remote.folder, 'market', 'finn');
  // The first test left one listing on Steam, at its new price, and this sells it.
  await act(remote.folder, 'buyerBuys', 'finn', listings[0]?.id ?? '');
  await act(remote.folder, 'goForward', 900_000);
  await openSection(page, 'Records');
  // Each title stems from an earlier deed: the listing, its sale, the transfer and the money for
  // the sale.
  for (const [tab, title] of Object.entries({
    Orders: 'Sell listing',
    History: 'Sold',
    Trades: 'Trade offer',
    Ledger: 'Market sale',
  })) {
    await press(`[role=tab]::-p-text(${tab})`);
    // A page of the records does not follow what is read later.
    await vi.waitFor(async () => {
      await press('.list-foot ::-p-text(Refresh)');
      expect((await textsOf(page, '.record-row')).join()).toContain(title);
    }, patiently);
  }
});

test('a state that only the host knows is no silence', async () => {
  await press('.sidebar-foot [title^=Settings]');
  await press('.settings-rail ::-p-text(Steam)');
  for (const [kind, words] of [
    ['authenticating', 'Signing in…'],
    ['dreaming', 'Signed in'],
  ]) {
    // The second round replaces the rewrite of the first. "dreaming" is a state that the window
    // has no words for, and it has to be shown as signed in and not as nothing.
    remote.host.rewrites.set('session.status', (rows) =>
      (rows as SteamConnection[]).map((row) => ({
        ...row,
        steam: { kind },
        gc: { ...row.gc, state: kind },
      })),
    );
    await expect
      .poll(() => textsOf(page, '.state-row'), patiently)
      .toEqual([`Steam${words}`, 'CS2Live']);
  }
});

// Stays last, so that it covers the commands of all the tests above.
test('the host was asked for nothing that it does not know', () => {
  expect(remote.host.complaints).toEqual([]);
});
