/*
 * Tries the window with an extension loaded, served from a local server while the desk itself is
 * the built one. The setup signs in cora and finn and lists four of finn's skins, which the
 * strategy test then reprices. The keyboard test works on cora's items instead, so the two do not
 * disturb each other's open work. Settings for the extension go in through a global of the page,
 * and what it calls comes back through an exposed function. The last test reloads the page into a
 * window that does not start, so nothing that needs the window can follow it.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { MARKET_DB_FILE } from '#market/host.ts';
import { MarketStore } from '#market/store/store.ts';
import { bookOf } from '#market/testing.ts';
import type { HoldingRow } from '#renderer/inventory/holding.ts';
import { serveWindow } from '#renderer/testing/served-window.ts';
import { click, pressKey, selectOption, textsOf, typeOver } from '#renderer/testing/stage.ts';
import type { AnswerTo } from '#shared/answers/table.ts';
import { patiently } from '#shared/testing.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const accountId = 'finn';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-workspace-'));
let server: Awaited<ReturnType<typeof serveWindow>>;
let desk: OpenDesk;
let page: Page;
/** Skins of different names that are listed, each to pay its seller 1.00. */
let listed: { localId: string; name: string }[] = [];

/**
 * Asks the engine for at most 250 items of one account, finn unless told otherwise.
 */
async function tradableItems(of = accountId): Promise<HoldingRow[]> {
  const filter = { location: 'MAIN', tradableOnly: true };
  const command = { type: 'inventory.page', accountIds: [of], pageSize: 250, filter };
  return (await invoke<{ rows: HoldingRow[] }>(page, command)).rows;
}

/** A cent less than this is a price, too. */
const LEAST_ASK_CENTS = 10;

/** Steam lets a computer read only some dozens of books in a minute, so these were read before. */
async function putBooks(names: Iterable<string>): Promise<void> {
  // Opens the market database in the desk's own folder while the desk is running, so the store is
  // closed again as soon as the books are in.
  const store = MarketStore.open(join(folder, MARKET_DB_FILE));
  for (const name of names) {
    // Takes the price of the first ask. A missing book, a book without asks and an empty list of
    // asks all end in null through the defaults.
    const { asks: [[askCents] = [null]] = [], bids } = (await act(folder, 'book', name)) ?? {};
    // An ask of 8 becomes 10 and one of 250 stays as it is, while null passes through as a book
    // without an ask.
    const cents = askCents && Math.max(askCents, LEAST_ASK_CENTS);
    // Stamped with the present time, so that the book counts as just read.
    store.putBook(name, bookOf(cents, bids), new Date().toISOString());
  }
  store.close();
}

/**
 * Counts only work that is still open. A command that has finished no longer appears here.
 */
async function workOf(kind: string, of = accountId) {
  const command = { type: 'work.open', accountIds: [of] };
  const { rows } = await invoke<AnswerTo<'work.open'>>(page, command);
  return rows.filter(({ commandKind }) => commandKind === kind);
}

beforeAll(async () => {
  server = await serveWindow({ extended: true });
  // The server must be up first, because its address goes into the variable, and the variable must
  // be set before the desk starts, because a process takes its environment at the start.
  vi.stubEnv('KESTROVA_WINDOW_URL', `${server.address}index.html`);
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'), { maker: false });
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, accountId);
  await act(folder, 'setConfirms', accountId, { listings: false });
  // A failed expectation inside waitFor means another try, so this waits until more than fifty
  // skins have been read.
  listed = await vi.waitFor(async () => {
    const skins = (await tradableItems()).filter(
      (row) => row.marketHashName && row.paintWear !== null && !row.cannotTrade,
    );
    expect(skins.length).toBeGreaterThan(50);
    // The map keeps one row for each name. The tests find rows by labels that contain the name, so
    // two skins of the same name could not be told apart.
    return [...new Map(skins.map((row) => [row.name, row])).values()].slice(0, 4);
  }, patiently);
  const members = listed.map(({ localId }) => ({ accountId, localId, priceReceiveCents: 100 }));
  await invoke(page, { type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
});

afterAll(async () => {
  vi.unstubAllEnvs();
  desk.process.kill('SIGTERM');
  // Both must be down before the folder goes, and neither has to wait for the other.
  await Promise.all([desk.ended, server.close()]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const press = (selector: string) => pressKey(page, selector);

/**
 * JSON quoting also escapes quotation marks in an item's name, which would otherwise end the
 * attribute value too early.
 */
const named = (label: string) => `[aria-label=${JSON.stringify(label)}]`;
/**
 * Compares the whole list in its order, and tries again until it fits.
 */
const reads = (selector: string, texts: unknown[]) =>
  expect.poll(() => textsOf(page, selector)).toEqual(texts);

test('work that has not changed is not sent to the window again', async () => {
  const command = { type: 'work.open', accountIds: [accountId] };
  const asksTwice = () =>
    page.evaluate(async (sent) => {
      // The first answer is handed back with the second request, and unchanged work must return
      // that very object. The comparison has to happen in the page, since an answer brought out of
      // it is a copy.
      const first = await window.trading?.invoke?.(sent);
      return (await window.trading?.invoke?.(sent, first)) === first;
    }, command);
  // The listings may still be on their way.
  await expect.poll(asksTwice).toBe(true);
});

test("an extension's section, badges, panels and action have their places", async () => {
  await click(page, '.account-tab ::-p-text(finn)');
  await click(page, '.account-tab ::-p-text(All accounts)');
  await press('.nav-item[title^=Inventory]');
  await shows(page, '.group-row ::-p-text(Watched)');
  await press('[role=tab]::-p-text(Tiles)');
  await click(page, '.tile ::-p-text(Watched)');
  await shows(page, '.inspector ::-p-text(Notes on this item)');
  await shows(page, '.inspector ::-p-text(Watch 1)');

  // The selector takes the label directly before the entry, so the section must come first under
  // "Tools".
  expect(await textsOf(page, '.nav-label:has(+ [title^=Watchlist])')).toEqual(['Tools']);
  await press('.nav-item[title="Watchlist. Items to keep an eye on"]');
  await shows(page, '::-p-text(Watching finn)');
  await press('::-p-text(Open the Redline)');
  await reads('h1', ['Items']);
  await click(page, 'main ::-p-text(Watchlist)');
  await reads('h1', ['Watchlist']);

  await press('::-p-text(All listings)');
  // A link of the extension that changes the page must not change the chosen account.
  await shows(page, '.account-tab[aria-selected=true] ::-p-text(All accounts)');
  await click(page, '.tile ::-p-text(Followed)');
  await shows(page, '.inspector ::-p-text(Notes on this listing)');
});

test('a strategy lets go before a price is sent, or the price is not sent', async () => {
  // Each skin has its part: a gets a new price, b only loses its strategy, c is given one, and d
  // has a strategy that refuses to let go.
  const [a, b, c, d] = listed;
  if (!a || !b || !c || !d) throw new Error('Four skins are listed first.');
  const heard: string[] = [];
  await page.exposeFunction('hear', async (what: string) => {
    // Notes how many new prices were open at the moment of the call, which is how the test sees
    // whether a release came before or after a price.
    heard.push(`${what}, after ${(await workOf('REPRICE')).length} prices`);
    // The error travels back into the page as a rejected promise, so the extension's release of d
    // fails.
    if (what.includes(d.localId)) throw new Error('Ladder holds on.');
  });
  await page.evaluate(
    (assigned) => {
      const { hear } = window as unknown as { hear(what: string): Promise<void> };
      // The three listings count as already assigned to a strategy. The fourth, c, is free.
      window.extensionControls = { assigned, record: hear };
    },
    [a.localId, b.localId, d.localId],
  );
  // Opens one listing in the workspace and chooses its strategy, where the empty value means none.
  // Without a price the field keeps what it has.
  async function stage({ name }: { name: string }, strategy: string, price?: string) {
    await press(named(`Reprice ${name}`));
    await shows(page, named(`Listing strategy for ${name}`));
    await selectOption(page, named(`Listing strategy for ${name}`), strategy);
    if (price) await typeOver(page, named(`You receive for ${name}`), price);
  }

  await stage(d, '', '3');
  await press('.dock > footer .button');
  await reads('.dock-row[data-state=refused] > .caption', ['Ladder holds on.']);
  await press(named('Close the listing workspace'));
  // Closing asks again because a price was typed. Dropping it clears the refused listing before
  // the next three are staged.
  await press(named('Close the workspace and drop the typed prices'));

  await stage(c, 'floor');
  await stage(b, '');
  await stage(a, '', '2');
  await reads('.dock-row .badge:last-child', ['Hands over', 'Lets go', 'Lets go']);
  // Only a has a new price. The other two, c and b, change nothing but their strategy.
  await shows(page, '.dock > footer ::-p-text(2 to strategies)');
  await press('.dock > footer .button');
  // The counts tell the order: a is released while no price is open, then its price goes out, and
  // only then are b released and c assigned. The first line is left from the refused attempt with
  // d.
  await expect
    .poll(() => heard)
    .toEqual([
      `release ${d.localId} to none, after 0 prices`,
      `release ${a.localId} to none, after 0 prices`,
      `release ${b.localId} to none, after 1 prices`,
      `assign ${c.localId} to floor at 115, after 1 prices`,
    ]);
  // Steam takes no new price in a listing's first minutes, so the engine holds it.
  expect(await workOf('REPRICE')).toMatchObject([{ localId: a.localId, priceReceiveCents: 200 }]);
});

/** Tabs on until the focus is there, and presses it. */
async function tabTo(selector: string): Promise<void> {
  await shows(page, selector);
  // The focus is checked before each Tab, so a target that already has it is pressed at once. The
  // limit of 30 turns an unreachable target into a failure that names it, where the loop would
  // otherwise never end.
  for (let stops = 0; !(await page.$eval(selector, (one) => one.matches(':focus'))); stops += 1) {
    expect(stops, `stops of the keyboard before ${selector}`).toBeLessThan(30);
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Enter');
}

test('a hundred items are selected, priced and sent by keyboard', async () => {
  // Stickers and other accessories have books of their own, so their names are gathered with those
  // of the items. Empty names fall out, and the set below removes repeats.
  const names = (await tradableItems('cora')).flatMap((row) =>
    [row, ...(row.accessories ?? [])].flatMap(({ marketHashName }) => marketHashName || []),
  );
  await putBooks(new Set(names));
  await click(page, '.account-tab ::-p-text(cora)');
  await press('.nav-item[title^=Inventory]');
  await shows(page, '.list-head');
  // The slash moves the focus into the filter. From here on the test goes forward with Tab, so the
  // steps below must follow the order of the page.
  await page.keyboard.press('/');
  for (const word of ['inv', 'tradable', 'f < 0.38']) {
    await page.keyboard.type(word);
    await page.keyboard.press('Enter');
  }
  await expect.poll(() => textsOf(page, '.chip')).toHaveLength(3);

  await tabTo('.list-head .button');
  await tabTo('.action-tabs [role=tab]::-p-text(Stage listings)');
  await tabTo('.bulk-toggle');
  // Rows that are not drawn yet are counted too, as they are present but empty.
  const count = (await textsOf(page, '.dock-row')).length;
  // A row is drawn once it comes near to sight.
  for (let next = await page.$('.dock-row:empty'); next; next = await page.$('.dock-row:empty')) {
    await next.scrollIntoView();
  }
  // The button is enabled only on rows whose lowest ask is known, so their number shows how many
  // books have arrived.
  const books = () => textsOf(page, '.dock-row [title^="Lowest ask"]:enabled');
  await expect.poll(async () => (await books()).length).toBeGreaterThanOrEqual(100);
  await tabTo('.strategies .button::-p-text(Undercut)');
  await shows(page, '.dock-bulk .caption');
  // Takes the first number from the label of the send button. A label without one gives 0, which
  // the next check refuses.
  const priced = Number(/\d+/.exec((await textsOf(page, '.dock > footer .button')).join()));
  // The desk may have read some books anew, and a cent less than theirs is no price.
  expect(priced).toBeGreaterThan(90);
  await tabTo('.dock > footer .button');
  await expect.poll(() => workOf('LIST', 'cora')).toHaveLength(priced);
  // What was sent leaves the workspace and what had no price stays: of 120 rows with 110 priced,
  // 10 remain.
  expect(await textsOf(page, '.dock-row')).toHaveLength(count - priced);
});

test("a section that takes the id of one of the window's own keeps it from starting", async () => {
  const failures: string[] = [];
  page.on('pageerror', (error) => failures.push(String(error)));
  // Runs in each new document before its own scripts, so the setting is there when the window
  // starts. Set on the present page, it would be lost in the reload.
  await page.evaluateOnNewDocument(() => {
    window.extensionControls = { sectionId: 'store' };
  });
  await page.reload();
  await expect
    .poll(() => failures.join())
    .toContain('Extension section "store" takes the id of a page the window already has');
  // The clash must stop the window before it draws anything, and not leave it half built.
  expect(await textsOf(page, '#root > *')).toEqual([]);
});
