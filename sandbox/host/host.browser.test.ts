/*
 * Drives the desk's window against an engine on a host with a world of its own, from the first
 * connection to going back. The rows that the local engine finds are noted before the window
 * connects, and the host's rows are measured against them. The tests are one story and must run in
 * order: they share the window, the connection that the first test makes, and the frame of the
 * host's page, which the notes test finds and the reload test finds anew. The last test leaves the
 * host, so nothing that needs it can follow.
 */
import type { Frame, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { typeOver } from '#renderer/testing/stage.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { invoke, type OpenDesk, shows } from '../desk/open-desk.ts';
import { signIn } from '../desk/sign-in.ts';
import { type DeskAndHost, openDeskAndHost } from './open-both.ts';
import type { OpenHost } from './open-host.ts';

const NORM = { chips: [{ kind: 'norm', text: 'norm<0.2', op: '<', value: 0.2 }] };
let both: DeskAndHost;
let desk: OpenDesk;
let page: Page;
let remote: OpenHost;
let hosted: Frame;
let foundLocally: string[];

beforeAll(async () => {
  both = await openDeskAndHost();
  ({ desk, remote } = both);
  page = desk.page;
  await signIn(page, 'finn');
  await press('.sidebar [title^=Inventory]');
  // Without this wait, foundLocally could be taken while the inventory is still being read.
  await shows(page, '.metrics ::-p-text(220)');
  foundLocally = await assetsOf(NORM);
});

afterAll(() => both.close());

/**
 * Asks through the window, so the engine that the window is connected to answers: the local one in
 * the setup, the host's once the first test has run. It takes one page of at most 250 rows.
 */
async function rowsOf(filter: object): Promise<Named<InventoryRow>[]> {
  const command = { type: 'inventory.page', accountIds: ['finn'], pageSize: 250, filter };
  return (await invoke<RowsPage<Named<InventoryRow>>>(page, command)).rows;
}

/**
 * Name and wear tell rows apart without any id, and sorting removes the order, so the lists of two
 * engines can be compared.
 */
const assetsOf = async (filter: object) =>
  (await rowsOf(filter)).map(({ name, paintWear }) => `${name} ${paintWear}`).sort();

const accountTabs = () =>
  page.$$eval('.account-tab', (tabs) => tabs.map(({ textContent }) => textContent).join());

/**
 * Clicks the button around the match, so a selector may name a text or an icon within it. Where no
 * button surrounds the match, nothing is clicked and nothing is thrown; the wait that follows has
 * to notice.
 */
async function press(selector: string): Promise<void> {
  await shows(page, selector);
  await page.$eval(selector, (element) => element.closest('button')?.click());
}

async function openPanel(): Promise<void> {
  await press('.sidebar-foot [title^=Settings]');
  await press('.settings-rail ::-p-text(Engine host)');
}

async function pressAndReload(button: string): Promise<void> {
  // The wait for the navigation begins before the press, since a quick reload could otherwise be
  // over before anyone listens for it.
  await Promise.all([page.waitForNavigation(), press(`.engine-host ::-p-text(${button})`)]);
}

test('an address and a token bring the accounts of the host', async () => {
  await openPanel();
  // The spaces and the last slash are typed on purpose: the connection has to succeed in spite of
  // them.
  await typeOver(page, '[name=url]', ` ${remote.host.url}/ `);
  await press('::-p-text(Connect to host)');
  await shows(page, '::-p-text(Enter the token the engine host was started with.)');
  await typeOver(page, '[name=label]', 'Attic');
  await typeOver(page, '[name=token]', remote.host.token);
  await pressAndReload('Connect to host');
  await expect.poll(accountTabs).toMatch(/finn.*quinn/i);
  expect(await page.$('.account-add')).toBeNull();
});

test('a norm chip names more bands than a host takes, and finds what the local engine found', async () => {
  // Two empty lists would be equal too, and would prove nothing.
  expect(foundLocally.length).toBeGreaterThan(0);
  await expect.poll(() => assetsOf(NORM)).toEqual(foundLocally);
  expect(remote.host.complaints).toEqual([]);
});

test('prices and the pictures of accounts come as before', async () => {
  const book = async () => {
    const watched = { type: 'item.watch', name: 'AWP | Asiimov (Field-Tested)' };
    return (await invoke<{ book: object | null }>(page, watched)).book;
  };
  await expect.poll(book).not.toBeNull();
  const pictures = '.account-tab > .avatar img';
  // A width above 0 means that the picture has really loaded. The count is checked as well,
  // because every() holds for an empty list.
  const areShown = () =>
    page.$$eval(pictures, (all) => all.length === 2 && all.every((it) => it.naturalWidth > 0));
  await expect.poll(areShown).toBe(true);
});

test("the host's page uses both channels, and keeps its text under a drawer", async () => {
  await press('[title="Notes. A page served by Attic"]');
  hosted = await page.waitForFrame((frame) => frame.url().endsWith('/desk/ui/notes'));
  // The names come through the desk's channel to the engine, and the kept note below through the
  // page's channel to its host.
  await hosted.waitForSelector('::-p-text(This host holds finn and quinn.)');
  await hosted.locator('#note').click();
  await page.keyboard.type('Sell on Friday');
  await hosted.locator('#keep').click();
  await hosted.waitForSelector('::-p-text(Kept: Sell on Friday)');

  await press('.work');
  await page.waitForSelector('.foreign-page', { hidden: true });
  await page.keyboard.press('Escape');
  await shows(page, '.foreign-page');
  await press('.sidebar [title^=Inventory]');
  await page.waitForSelector('.foreign-page', { hidden: true });
  await press('.sidebar [title^=Notes]');
  await shows(page, '.foreign-page');
  // The page's script never fills the textarea from the kept note, so text that is still there
  // shows that the frame was hidden and not loaded again.
  expect(await hosted.$eval('textarea', ({ value }) => value)).toBe('Sell on Friday');
  const place = (selector: string) =>
    page.$eval(selector, (element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return [x, y, width, height].map(Math.round).join();
    });
  await expect
    .poll(async () => (await place('.foreign-page')) === (await place('.host-page')))
    .toBe(true);
});

test('the token goes only below the address, and the page stays at home', async () => {
  const { host } = remote;
  host.fail('/moved', { status: 302, headers: { location: '/desktop/b' } });
  // The host answers 404 to all three, but by different ways: /desk/a is below its path and has no
  // route, /desktop/a is outside it, and /desk/moved leads on to /desktop/b. As /desktop begins
  // with /desk, a comparison that forgot the slash would send the token there too.
  const statuses = await hosted.evaluate(() =>
    Promise.all(
      ['/desk/a', '/desktop/a', '/desk/moved'].map(async (path) => (await fetch(path)).status),
    ),
  );
  expect(statuses).toEqual([404, 404, 404]);
  // Keyed by path, so the latest request to a path decides.
  const carried = Object.fromEntries(host.requests.map((sent) => [sent.path, sent.authorised]));
  expect(carried).toMatchObject({ '/desk/a': true, '/desktop/a': false, '/desktop/b': false });

  const picture = (await rowsOf(NORM))[0]?.imageUrl ?? '';
  const seen = await hosted.evaluate(async (picture) => {
    const { trading } = window as unknown as {
      trading: Record<string, (sent: object) => Promise<unknown>>;
    };
    const opened = window.open('https://example.com/');
    location.assign('https://example.com/');
    location.assign('/desktop/page');
    const image = Object.assign(new Image(), { src: picture });
    // decode() rejects when the picture cannot be loaded, which would fail the whole evaluation.
    await image.decode();
    const refusal = await trading.invoke?.({ type: 'engine.disconnect' }).catch(String);
    return { opened, refusal, stored: Object.keys(localStorage) };
  }, picture);
  expect(seen).toEqual({
    opened: null,
    refusal: expect.stringContaining('A host page may not send engine.disconnect.'),
    stored: [],
  });
  // Had either location.assign moved the frame, the typed text would be gone.
  expect(await hosted.$eval('textarea', ({ value }) => value)).toBe('Sell on Friday');

  // The window's own page gets nothing of the host, by a request or by a frame of its own.
  await page.evaluate(async (url) => {
    document.body.append(
      Object.assign(document.createElement('iframe'), { src: url, hidden: true }),
    );
    await fetch(url).catch(() => {});
  }, new URL('/desk/by-window', hosted.url()).href);
  // One more request from the frame is awaited before the host's list is read, as the iframe above
  // is only appended and nothing waits for it.
  await hosted.evaluate(async () => void (await fetch('/desk/a')));
  expect(host.requests.map(({ path }) => path)).not.toContain('/desk/by-window');
});

test('the page comes back after a reload of the window', async () => {
  await page.reload();
  await press('.sidebar [title^=Notes]');
  // The reload did away with the old frame, so it is looked up again. The note is still there
  // because the host keeps it, not the window.
  hosted = await page.waitForFrame((frame) => frame.url().endsWith('/desk/ui/notes'));
  await hosted.waitForSelector('::-p-text(Kept: Sell on Friday)');
});

test('a dropped line mends itself', async () => {
  await openPanel();
  await shows(page, '.panel-header ::-p-text(Connected)');
  await remote.host.stop();
  await shows(page, '.panel-header ::-p-text(Unreachable)');
  // The host listens on the same port again, so the address that the window holds is still right.
  await remote.host.start();
  await shows(page, '.panel-header ::-p-text(Connected)');
});

test("going back closes the host's page and brings the trader's own accounts", async () => {
  await pressAndReload('Use this computer');
  await shows(page, '.account-add');
  await expect.poll(accountTabs).toMatch(/finn/i);
  expect(await accountTabs()).not.toMatch(/quinn/i);
  expect(await page.$('.foreign-page, .sidebar [title^=Notes]')).toBeNull();
  await press('.account-tab ::-p-text(inn)');
  await press('.sidebar [title^=Inventory]');
  await shows(page, '.metrics ::-p-text(220)');
  // Checked last, when the log covers the whole time with the host.
  expect(desk.log()).not.toContain(remote.host.token);
});
