import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { RemoteHostStatus } from '#shared/answers/engine-host.ts';
import { tradersDesk } from '../../testing/fixtures.ts';
import { engineHolding, manyHoldings } from '../../testing/holdings.ts';
import { engineListing, listingsOfAllKinds } from '../../testing/listings.ts';
import { click, seriousFaults, setStage, textsOf, typeOver } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();

const ATTIC: RemoteHostStatus = {
  kind: 'remote',
  desktopVersion: '0.2.4',
  url: 'http://attic',
  label: 'Attic',
  state: 'connected',
  since: '2026-01-02T03:04:05Z',
  build: null,
  accounts: [],
  detail: null,
};

async function press(page: Page, selector: string): Promise<void> {
  const control = await page.waitForSelector(selector);
  await control?.evaluate((it) => (it as HTMLElement).click());
}

async function openPanel(page: Page): Promise<void> {
  await press(page, '.sidebar-foot [title^=Settings]');
  await press(page, '.settings-rail ::-p-text(Engine host)');
}

const reads = (page: Page, text: string) =>
  expect.poll(async () => (await textsOf(page, '.content')).join()).toContain(text);

test('the engine is changed only when the outbox has sent all that was meant for the old one', async () => {
  const items = manyHoldings(7);
  let refuse: ((error: Error) => void) | undefined;
  const shell = new StandIn({
    ...tradersDesk(),
    ...engineHolding(items),
    ...engineListing(listingsOfAllKinds(items)),
    'command.submit': () =>
      new Promise((_answer, reject) => {
        refuse = reject;
      }),
  });
  shell.fail('engine.connect', 'The disk is full.');
  const page = await stage.openWindow(shell);
  await press(page, '.sidebar [title^=Listings]');
  await press(page, '[aria-label="Reprice AK-47 | Redline"]');
  await typeOver(page, '[aria-label="You receive for AK-47 | Redline"]', '2');
  await press(page, '.dock > footer .button:enabled:not([aria-disabled])');
  await expect.poll(() => refuse).toBeDefined();

  await openPanel(page);
  await typeOver(page, '[name=url]', 'http://attic');
  await typeOver(page, '[name=token]', ' secret');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[name=url]:disabled');
  await page.evaluate(() => window.trading?.invoke?.({ type: 'settings.read' }));
  expect(shell.sent('engine.connect')).toEqual([]);
  refuse?.(new Error('No.'));
  // Its listing is staged again, and would be gone with the old engine.
  await page.waitForSelector('[role=dialog] ::-p-text(1 staged listing would be cleared)');
  expect(shell.sent('engine.connect')).toEqual([]);
  await press(page, '[role=dialog] ::-p-text(Go on without them)');
  await reads(page, 'The disk is full.');
  expect(shell.sent('engine.connect')).toMatchObject([{ url: 'http://attic', token: ' secret' }]);
  await page.waitForSelector('[name=token]:enabled');
});

test('a host that stays silent is left once a person no longer waits for it', async () => {
  const items = manyHoldings(7);
  const shell = new StandIn({
    ...tradersDesk(),
    ...engineHolding(items),
    ...engineListing(listingsOfAllKinds(items)),
    'command.submit': () => new Promise(() => {}),
    'engine.status': () => ATTIC,
  });
  const page = await stage.openWindow(shell, {
    // As a method it would not run in the page.
    before: () => {
      const { setTimeout: after, setInterval: every } = window;
      Object.assign(window, {
        setTimeout: (due: () => void, ms: number) => after(due, ms === 15_000 ? 100 : ms),
        setInterval: (due: () => void, ms: number) => every(due, ms === 10_000 ? 1000 : ms),
      });
    },
  });
  await press(page, '.sidebar [title^=Listings]');
  await press(page, '[aria-label="Reprice AK-47 | Redline"]');
  await typeOver(page, '[aria-label="You receive for AK-47 | Redline"]', '2');
  await press(page, '.dock > footer .button:enabled:not([aria-disabled])');
  await expect.poll(() => shell.sent('command.submit').length).toBe(1);

  await openPanel(page);
  await page.waitForSelector('.panel-header ::-p-text(Connected)');
  shell.answer({ 'session.status': () => new Promise(() => {}) });
  await page.waitForSelector('.panel-header ::-p-text(Not answering)');
  await press(page, '.engine-host .button ::-p-text(Use this computer)');
  await page.waitForSelector('[role=dialog] ::-p-text(not confirmed: AK-47 | Redline)');
  expect(shell.sent('engine.disconnect')).toEqual([]);
  await press(page, '[role=dialog] ::-p-text(Go on without them)');
  await expect.poll(() => shell.sent('engine.disconnect').length).toBe(1);
});

test('the panel follows the host, and the last of many pages says why it is not shown', async () => {
  let status = ATTIC;
  const pages = Array.from({ length: 32 }, (_, at) => ({
    id: `${at}`,
    title: `P${at}`,
    path: '/',
  }));
  const shell = new StandIn({
    ...tradersDesk(),
    'engine.status': () => status,
    'engine.pages': () => pages,
  });
  shell.fail('engine.showPage', 'The engine host no longer serves that page.');
  const page = await stage.openWindow(shell);
  await openPanel(page);
  await reads(page, 'This host does not say which engine build it runs');
  await reads(page, 'AccountsNone');
  expect(await seriousFaults(page)).toEqual([]);

  status = { ...ATTIC, state: 'refused', detail: 'The engine host refused the token.' };
  shell.notify('engine-host', 'engine-host');
  await reads(page, 'Token refusedThe engine host refused the token.');
  await reads(page, 'Accounts…');

  await click(page, '[title="P31. A page served by Attic"]');
  await reads(page, 'could not be shownThe engine host no longer serves that page.');
  await expect.poll(() => shell.sent('engine.hidePage')).not.toEqual([]);
});
