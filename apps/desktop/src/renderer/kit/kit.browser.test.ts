import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { THEME_IDS } from '#shared/themes/theme.ts';
import { tradersDesk } from '../testing/fixtures.ts';
import { click, pressKey, seriousFaults, setStage } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';

const stage = setStage();

const press = (page: Page, label: string) => click(page, `::-p-aria([name="${label}"])`);
const dialogs = (page: Page) => page.$$eval('[role="dialog"]', (found) => found.length);
const gone = (page: Page, selector: string) =>
  page.waitForFunction((wanted) => !document.querySelector(wanted), {}, selector);

test.each(THEME_IDS)('everybody can read and use every control in "%s"', async (theme) => {
  const page = await stage.openScene('kit', undefined, theme);
  await page.waitForSelector('.scene');
  expect(await seriousFaults(page)).toEqual([]);
  await press(page, 'Remove north_desk');
  await page.waitForSelector('[role="dialog"][aria-modal="true"]');
  expect(await seriousFaults(page)).toEqual([]);
});

test('Escape closes one thing at a time, the tip before the dialog around it', async () => {
  const page = await stage.openScene('kit');
  await press(page, 'Open a dialog');
  await page.waitForSelector('.modal:focus-within');
  // A locator waits until the dialog has come to rest.
  await page.locator('.modal .tip-button').hover();
  await page.waitForSelector('.tip');
  await page.keyboard.press('Escape');
  await gone(page, '.tip');
  expect(await dialogs(page)).toBe(1);
  const heard = await page.evaluateHandle(() => {
    const keys: KeyboardEvent[] = [];
    window.addEventListener('keydown', (key) => keys.push(key), true);
    return keys;
  });
  await page.keyboard.press('Escape');
  await gone(page, '[role="dialog"]');
  expect(await heard.evaluate((keys) => keys.map((key) => key.defaultPrevented))).toEqual([true]);
});

test('a tip goes as soon as anything scrolls', async () => {
  const page = await stage.openScene('kit');
  await page.locator('.scene .tip-button').hover();
  await page.waitForSelector('.tip');
  await page.mouse.wheel({ deltaY: -80 });
  await gone(page, '.tip');
});

test('a button that slides under a pointer at rest takes its first press', async () => {
  const page = await stage.openWindow(new StandIn(tradersDesk()));
  await page.hover('.bell');
  const press = async () => {
    // Longer than the two halves of a double press lie apart.
    const sinceMs = await page.evaluate(() => performance.now());
    await page.waitForFunction((ms) => performance.now() - ms > 800, {}, sinceMs);
    await page.mouse.down();
    await page.mouse.up();
  };
  for (let round = 0; round < 3; round += 1) {
    await press();
    await page.waitForSelector('.drawer');
    await press();
    await gone(page, '.drawer');
  }
});

test('what cannot be undone takes the exact phrase, and stays open while it runs', async () => {
  const page = await stage.openScene('kit');
  const enabled = () =>
    page.$eval(
      '.modal footer [type="submit"]',
      (button) => !(button as HTMLButtonElement).disabled,
    );

  await press(page, 'Remove north_desk');
  await page.waitForSelector('.modal input:focus');
  await page.keyboard.type('North_desk');
  expect(await enabled()).toBe(false);
  await page.$eval('.modal input', (input) => (input as HTMLInputElement).select());
  await page.keyboard.type(' north_desk ');
  expect(await enabled()).toBe(true);

  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Removing…)');
  await page.keyboard.press('Escape');
  await page.mouse.click(20, 400);
  await page.keyboard.press('F2');
  await page.waitForSelector('.modal [role="alert"]');
  expect(await page.$eval('.modal [role="alert"]', (alert) => alert.textContent)).toBe(
    'The engine is not running',
  );

  await press(page, 'Cancel');
  await gone(page, '[role="dialog"]');
  await press(page, 'Remove north_desk');
  await page.waitForSelector('.modal');
  expect(await page.$eval('.modal input', (input) => (input as HTMLInputElement).value)).toBe('');
  expect(await page.$('.modal [role="alert"]')).toBeNull();
});

test('a tile tells its presses and its keys apart', async () => {
  const page = await stage.openScene('kit');
  const pressed = () => page.$eval('output', (output) => output.textContent);
  const name = 'AK-47 | Case Hardened';
  const tile = `.tile:has(.name [title="${name}"])`;

  await click(page, `${tile} .name`);
  expect(await pressed()).toBe(`activate ${name}`);
  await click(page, `${tile} .check`);
  expect(await pressed()).toBe(`check ${name}`);
  await pressKey(page, tile);
  expect(await pressed()).toBe(`open ${name}`);
  await page.keyboard.press('Space');
  expect(await pressed()).toBe(`activate ${name}`);
});

test('a name too long for its tile keeps the phase that decides its price', async () => {
  const page = await stage.openScene('kit');
  const phase = await page.waitForSelector('.tile .phase');
  const [name, shown, edge] = await phase!.evaluate((it) => [
    it.parentElement?.textContent,
    it.getBoundingClientRect().right,
    it.closest('.body')?.getBoundingClientRect().right,
  ]);
  expect(name).toBe('★ Butterfly Knife | Gamma Doppler — Emerald');
  expect(shown).toBeLessThan(Number(edge));
});

test('what stickers add to a price is read in a narrow panel too', async () => {
  const page = await stage.openScene('kit');
  const beyond = await page.$eval('.applied', (list) => {
    const applied = list as HTMLElement;
    applied.style.width = '190px';
    return applied.scrollWidth - applied.clientWidth;
  });
  expect(beyond).toBe(0);
});

test('a picture that never loads ends as such, also where another stood in for it', async () => {
  const page = await stage.openScene('kit');
  await page.waitForSelector('[data-lost] [aria-label="Image unavailable"]');
  expect(await page.$('[data-lost] img')).toBeNull();
});

test('a picture that failed is fetched again once the network is back', async () => {
  const page = await stage.openScene('kit');
  const late = 'img[alt="A late picture"]';
  await page.waitForSelector('.scene');
  await gone(page, late);

  await page.setRequestInterception(true);
  page.on('request', (request) => {
    if (!request.url().endsWith('/late-picture')) return request.continue();
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
    return request.respond({ contentType: 'image/svg+xml', body });
  });
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  await page.waitForFunction(
    (selector) => document.querySelector<HTMLImageElement>(selector)?.naturalWidth === 9,
    {},
    late,
  );
});
