import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { RemoteHostStatus } from '#shared/answers/engine-host.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import { THEME_IDS } from '#shared/themes/theme.ts';
import { busyDesk } from '../testing/desks.ts';
import { accountEntry, deskOf, steamConnection, tradersDesk } from '../testing/fixtures.ts';
import { engineHolding, manyHoldings } from '../testing/holdings.ts';
import { openSection } from '../testing/open-section.ts';
import { pressByKeys } from '../testing/press-by-keys.ts';
import { click, focusOn, pressKey, seriousFaults, setStage } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';
import { engineWorking, workRow } from '../testing/work.ts';

const stage = setStage();

const remoteHost: RemoteHostStatus = {
  kind: 'remote',
  desktopVersion: '0.2.4',
  url: 'http://attic:8080',
  label: 'Attic',
  state: 'connected',
  since: new Date(0).toISOString(),
  build: 'other',
  accounts: [],
  detail: null,
};

const withTheme = (theme: typeof DEFAULT_SETTINGS.appearance.theme) => () => ({
  ...DEFAULT_SETTINGS,
  prompts: { kestrovaSignIn: 'hidden' as const },
  appearance: { theme },
});

/** Waits until the page has taken a theme on, and answers its ground colour. */
async function groundOf(page: Page, theme: string): Promise<string> {
  await page.waitForSelector(`html[data-theme="${theme}"]`);
  return page.evaluate(() =>
    getComputedStyle(document.documentElement).getPropertyValue('--kv-bg'),
  );
}

test('a desk without accounts reads "Ready" and offers to add the first', async () => {
  const page = await stage.openWindow(new StandIn(deskOf([])));
  await page.waitForSelector('::-p-text(Add your first account)');
  await page.waitForSelector('.status-line ::-p-text(Ready)');
  expect(await seriousFaults(page)).toEqual([]);
});

test('two records that were saved are told of one by one', async () => {
  const title = 'A part of your trading record was damaged';
  const news = ['The first copy.', 'The second copy.'].map((text) => ({ title, text }));
  const shell = new StandIn(deskOf([]));
  shell.answer({ 'engine.status': () => ({ kind: 'local', desktopVersion: '', news }) });
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.notice ::-p-text(The second copy.)');
  await click(page, '.notice:first-of-type .icon-button');
  await page.waitForSelector('.notice ::-p-text(The first copy.)', { hidden: true });
  await page.waitForSelector('.notice ::-p-text(The second copy.)');
});

/** The window's long waits, for the account list and between its polls, pass at once. */
function hurry(): void {
  const { setTimeout: after, setInterval: every } = window;
  Object.assign(window, {
    setTimeout: (due: () => void, ms: number) => after(due, ms === 250 ? 0 : ms),
    setInterval: (due: () => void, ms: number) => every(due, ms === 10_000 ? 100 : ms),
  });
}

// biome-ignore lint/performance/useDomNodeTextContent: only the words that a person sees count.
const wordsOn = (page: Page) => page.$eval('.main', (main) => (main as HTMLElement).innerText);

test('over a record that cannot be opened the window tells why, and welcomes nobody', async () => {
  const shell = new StandIn(tradersDesk());
  shell.fail('accounts.list', 'The trading record cannot be opened: file is not a database');
  const page = await stage.openWindow(shell, { before: hurry });
  await page.waitForSelector('[role=alert] ::-p-text(file is not a database)');
  expect(await wordsOn(page)).not.toContain('Welcome');
});

test('when the engine has ended, the window says to restart, and tells no work as under way', async () => {
  const shell = new StandIn({
    ...tradersDesk(),
    ...engineHolding(manyHoldings(60), []),
    ...engineWorking([workRow('AWP | Asiimov')]),
  });
  const page = await stage.openWindow(shell, { before: hurry });
  await openSection(page, 'Inventory');
  await click(page, '.account-tab ::-p-text(north_desk)');
  await page.waitForSelector('.work[data-mode=moving]');
  shell.fail('session.status', 'Engine Runtime exited with code 7');
  await page.waitForSelector('[role=alert] ::-p-text(Restart Kestrova)');
  shell.fail('inventory.groups', 'Engine Runtime exited with code 7');
  await click(page, '.list-foot ::-p-text(Refresh)');
  await page.waitForSelector('.list[aria-busy=false]');
  expect((await wordsOn(page)).match(/exited with code 7/g)).toHaveLength(1);
  expect(await wordsOn(page)).not.toContain('Connect');
  await page.waitForSelector('.work[data-mode=idle]:not([title^=Nothing])');
  await click(page, '.work');
  await page.waitForSelector('.drawer [role=alert] ::-p-text(Engine Runtime exited with code 7)');
  shell.mend('inventory.groups');
  shell.mend('session.status');
  await page.waitForSelector('[role=alert]', { hidden: true });
  await page.waitForSelector('.work[data-mode=moving]');
});

test('an answer that cannot be drawn stays within its view, and the way back from a host remains', async () => {
  const shell = new StandIn({ ...tradersDesk(), ...engineHolding(manyHoldings(60), []) });
  const broken = { kind: 'page', rows: [{}], hasNext: false, nextCursor: null };
  shell.answer({
    'inventory.groups': () => broken as never,
    'inventory.page': () => broken as never,
    'engine.status': () => remoteHost,
  });
  const page = await stage.openWindow(shell);
  await openSection(page, 'Inventory');
  await page.waitForSelector('[role=alert] ::-p-text(This could not be drawn)');
  await openSection(page, 'Settings');
  await click(page, '.settings-rail ::-p-text(Engine host)');
  await page.waitForSelector('::-p-text(Use this computer)');
  await openSection(page, 'Portfolio');
  await page.waitForSelector('[role=alert]', { hidden: true });
});

test('a bar that could not be drawn once is drawn again at a press', async () => {
  const shell = new StandIn(tradersDesk());
  shell.answer({ 'session.status': () => [{ accountId: 'north_desk' }] as never });
  const page = await stage.openWindow(shell, { before: hurry });
  await page.waitForSelector('button ::-p-text(Not shown)');
  shell.answer({ 'session.status': () => [] });
  const isDrawnAtAPress = async () => {
    const [bar] = await page.$$('button ::-p-text(Not shown)');
    await bar?.click();
    return (await page.$('.account-tab')) !== null;
  };
  await expect.poll(isDrawnAtAPress).toBe(true);
});

test('a window that cannot be drawn at all says so, and leads back from a host', async () => {
  const shell = new StandIn(tradersDesk());
  shell.answer({
    'work.open': () => ({}) as never,
    'engine.status': () => remoteHost,
    'engine.disconnect': () => remoteHost,
  });
  const page = await stage.openWindow(shell);
  await page.waitForSelector('::-p-text(Use this computer)');
  await page.evaluate(async () => {
    const cache = await caches.open('kestrova.unsent');
    await cache.put('/kestrova.unsent', new Response('{"listing":[],"reprice":[]}'));
  });
  await click(page, '::-p-text(Use this computer)');
  await expect.poll(() => shell.sent('engine.disconnect')).toHaveLength(1);
  // The prices that the host never had are not for the engine on this computer.
  await page.waitForFunction(async () => !(await caches.match('/kestrova.unsent')));
});

test('the chosen theme is on the page before anything is drawn', async () => {
  const shell = new StandIn(deskOf([]));
  shell.answer({ 'settings.read': withTheme('neon') });
  const page = await stage.openWindow(shell, {
    // Notes the theme in the moment in which the first element of the window appears.
    before: () => {
      new MutationObserver((_, observer) => {
        if (!document.querySelector('.app')) return;
        Object.assign(window, { firstTheme: document.documentElement.dataset.theme });
        observer.disconnect();
      }).observe(document, { childList: true, subtree: true });
    },
  });
  await page.waitForSelector('.app');
  expect(await page.evaluate(() => Reflect.get(window, 'firstTheme'))).toBe('neon');
});

test('a shell that is slow to name the theme gets two seconds, then the default stays', async () => {
  const shell = new StandIn(deskOf([]));
  shell.answer({ 'settings.read': withTheme('light') });
  // The first to ask is the theme.
  shell.delay('settings.read', 50_000, 1);
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.app');
  expect(await groundOf(page, 'dark')).toBe('#0b0f14');
});

test('"system" follows the operating system while the window is open', async () => {
  const shell = new StandIn(deskOf([]));
  shell.answer({ 'settings.read': withTheme('system') });
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.app');
  const scheme = (value: string) =>
    page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value }]);
  await scheme('dark');
  expect(await groundOf(page, 'dark')).toBe('#0b0f14');
  await scheme('light');
  expect(await groundOf(page, 'light')).toBe('#f2f3f5');
});

test('the whole frame works by keyboard', async () => {
  const shell = new StandIn(tradersDesk());
  const page = await stage.openWindow(shell);
  await page.waitForSelector('::-p-text(north_desk)');
  await page.waitForSelector('.status-line ::-p-text(Ready)');
  const focused = () =>
    page.evaluate(() => {
      const { activeElement } = document;
      return activeElement?.getAttribute('aria-label') ?? activeElement?.textContent;
    });

  const reached = [];
  for (let step = 0; step < 16; step += 1) {
    await page.keyboard.press('Tab');
    reached.push(await focused());
  }
  expect(reached.join(' ')).toMatch(
    /^Pin navigation Portfolio.* Inventory.* Connect all Refresh all now .*All accounts.* Add account/,
  );

  await focusOn(page, '[role="tab"]');
  await page.keyboard.press('ArrowRight');
  // What a mouse reads by resting on it, the keyboard reads too.
  await page.waitForSelector('.tip ::-p-text(Steam ID)');
  shell.answer({
    'session.status': () => [steamConnection('north_desk', { phase: 'DISCONNECTED' })],
  });
  shell.notify('north_desk', 'steam-wallet');
  await page.waitForSelector('.tip ::-p-text(session in this window dropped)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Connect this account)');
  const onScreen = () => shell.sent('refresh.scope').at(-1)?.accountIds;
  await expect.poll(onScreen).toEqual(['north_desk']);
  expect(await seriousFaults(page)).toEqual([]);
});

test('an account whose sign-in has ended is signed in again from where its inventory says so', async () => {
  const ended = steamConnection('north_desk', { phase: 'EXPIRED', steam: { kind: 'signed-out' } });
  const shell = new StandIn({
    ...deskOf([accountEntry('north_desk')]),
    'session.connect': () => ended,
    'session.status': () => [ended],
  });
  const page = await stage.openWindow(shell);
  await click(page, '.account-tab ::-p-text(north_desk)');
  await openSection(page, 'Inventory');
  await click(page, '.metrics .button ::-p-text(Sign in)');
  await page.waitForSelector('[role=dialog] ::-p-text(Sign in as north_desk)');
});

test.each([
  ['goes on where it stood', null, true],
  ['stays away after a press beside everything', '.page-header h1', false],
])('the focus of what is taken away %s', async (_what, pressed, goesOn) => {
  const page = await stage.openWindow(new StandIn(tradersDesk()));
  await page.waitForSelector('.status-line ::-p-text(Ready)');
  await page.$eval('.content', (content) => content.append(document.createElement('button')));
  await page.focus('.content > button:last-child');
  if (pressed) await page.click(pressed);
  const isInContent = await page.$eval('.content > button:last-child', async (button) => {
    button.remove();
    // What the keeper waits for is over when a frame and as long a wait as its own are.
    await new Promise(requestAnimationFrame);
    await new Promise((end) => setTimeout(end, 50));
    return document.activeElement?.matches('.content') ?? false;
  });
  expect(isInContent).toBe(goesOn);
});

test('a press on the page folds the sidebar unless it is pinned, also the next time', async () => {
  const shell = new StandIn(deskOf([accountEntry('north')]));
  const page = await stage.openWindow(shell);
  const width = () => page.$eval('.sidebar', (sidebar) => sidebar.getBoundingClientRect().width);
  const settles = (wanted: number) =>
    page.waitForFunction(
      (pixels) => document.querySelector('.sidebar')?.getBoundingClientRect().width === pixels,
      {},
      wanted,
    );

  await page.waitForSelector('.content');
  expect(await width()).toBe(232);
  await click(page, '.content');
  await settles(56);
  await page.reload();
  await settles(56);
  await page.waitForSelector('.status-line ::-p-text(Ready)');
  expect(await seriousFaults(page)).toEqual([]);
  await pressKey(page, '.sidebar-toggle');
  await settles(232);
  await page.waitForSelector('[aria-label="Pin navigation"]:focus');
  await pressByKeys(page, 'Fold navigation');
  await settles(56);
  await page.keyboard.press('Enter');
  await settles(232);
  await page.waitForSelector('[aria-label="Pin navigation"]:focus');
  await page.keyboard.press('Space');
  await click(page, '.content');
  await page.waitForSelector('[aria-label="Unpin navigation"]');
  expect(await width()).toBe(232);
});

test('the press that folds the sidebar still reaches what it was meant for', async () => {
  const page = await stage.openWindow(new StandIn(tradersDesk()));
  // The tabs take their places once the wallets are known.
  await page.waitForSelector('.account-tab [data-age]');
  await page.locator('.account-tab ::-p-text(north_desk)').click({ delay: 300 });
  await page.waitForSelector('.app[data-collapsed]');
  expect(
    await page.$eval('.account-tab[aria-selected=true] .name', (name) => name.textContent),
  ).toBe('north_desk');
});

test('a press does nothing to what has just come under the pointer by itself', async () => {
  const page = await stage.openWindow(new StandIn(tradersDesk()));
  await openSection(page, 'Inventory');
  const trades = await page.waitForSelector('.nav-item[title^=Trades]');
  await trades?.hover();
  // As news above does, this moves all by the height of one entry, and the next comes there.
  await trades?.evaluate((entry) => {
    const sidebar = entry.closest('nav') ?? entry;
    (sidebar as HTMLElement).style.translate = `0 -${entry.getBoundingClientRect().height}px`;
  });
  await page.mouse.down();
  await page.mouse.up();
  expect(await page.$eval('h1', ({ textContent }) => textContent)).toBe('Inventory');
  await trades?.click();
  await page.waitForSelector('h1 ::-p-text(Trades)');
});

test('the wheel of a plain mouse reaches the last of forty accounts', async () => {
  const accounts = Array.from({ length: 40 }, (_, index) => accountEntry(`account_${index}`));
  const page = await stage.openWindow(new StandIn(deskOf(accounts)));
  const last = await page.waitForSelector('.account-tab ::-p-text(account_39)');
  expect(await last?.isIntersectingViewport()).toBe(false);
  await page.hover('.account-tab');
  await page.mouse.wheel({ deltaY: 10_000 });
  await expect.poll(() => last?.isIntersectingViewport()).toBe(true);
});

test.each(THEME_IDS)('everybody can read and use every view in "%s"', async (theme) => {
  const shell = new StandIn({ ...tradersDesk(), ...engineHolding(manyHoldings(60), []) });
  shell.answer({ 'settings.read': withTheme(theme) });
  const page = await stage.openWindow(shell);
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
  // The tabs take their places once the wallets are known.
  await page.waitForSelector('.account-tab [data-age]');
  await openSection(page, 'Inventory');
  for (const [press, shown] of [
    ['.account-tab ::-p-text(pier_nine)', '.metrics'],
    ['.group-row .row-press', '.copy-row'],
    ['::-p-text(Tiles)', '.tile'],
    ['.tile', '.tile[aria-selected=true]'],
    ['.account-add', '.saved-accounts'],
  ] as const) {
    await click(page, press);
    await page.waitForSelector(shown);
    expect(await seriousFaults(page), shown).toEqual([]);
  }
});

test('in the smallest window with the navigation pinned, no bar takes a second line', async () => {
  const shell = new StandIn(busyDesk());
  shell.fail('refresh.now', 'Steam asked this computer to wait before it reads the market again.');
  const before = () => localStorage.setItem('kestrova.sidebar.pinned', '1');
  const page = await stage.openWindow(shell, { before });
  await page.setViewport({ width: 980, height: 680 });
  await click(page, '.account-tab ::-p-text(north_desk)');
  await click(page, '.nav-item ::-p-text(Refresh now)');
  await page.waitForSelector('.status-line[data-tone=error]');
  const lineOf = { '.page-header': 46, '.metrics': 36, '.toolbar': 52 };
  for (const section of ['Inventory', 'Listings', 'Buy orders', 'Records']) {
    await openSection(page, section);
    await page.waitForSelector('.toolbar');
    for (const [bar, most] of Object.entries(lineOf)) {
      const heights = await page.$$eval(bar, (all) => all.map((one) => one.clientHeight));
      expect(Math.max(0, ...heights), `${bar} of ${section}`).toBeLessThanOrEqual(most);
    }
  }
});

test('a new element does not have the whole page styled anew, which would slow every list', async () => {
  const shell = new StandIn({ ...tradersDesk(), ...engineHolding(manyHoldings(60), []) });
  const page = await stage.openWindow(shell);
  await openSection(page, 'Inventory');
  await page.waitForSelector('.group-row');
  await page.tracing.start({ categories: ['disabled-by-default-devtools.timeline'] });
  const elements = await page.evaluate(() => {
    // The frame's own work is done first, and none comes between.
    document.body.getBoundingClientRect();
    console.timeStamp('adding');
    document.querySelector('.list-foot')?.append(document.createElement('span'));
    document.body.getBoundingClientRect();
    console.timeStamp('added');
    return document.querySelectorAll('*').length;
  });
  const trace = new TextDecoder().decode(await page.tracing.stop());
  const events: TraceEvent[] = JSON.parse(trace).traceEvents;
  const at = (what: string) => Number(events.find(({ args }) => args.data?.message === what)?.ts);
  const styled = events
    .filter(({ name, ts }) => name === 'UpdateLayoutTree' && ts > at('adding') && ts < at('added'))
    .map(({ args }) => Number(args.elementCount));
  expect(styled).not.toEqual([]);
  expect(Math.max(...styled)).toBeLessThan(elements / 4);
});

interface TraceEvent {
  name: string;
  ts: number;
  args: { elementCount?: number; data?: { message?: string } };
}
