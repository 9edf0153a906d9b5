import type { KeyInput, Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { accountEntry, deskOf } from '../testing/fixtures.ts';
import { engineHolding, manyHoldings } from '../testing/holdings.ts';
import { accessories } from '../testing/item-fixtures.ts';
import { openSection } from '../testing/open-section.ts';
import { click, setStage, textsOf, typeOver } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';
import type { HoldingRow } from './holding.ts';

const stage = setStage();

const holdings = (count: number) => manyHoldings(count, ['north_desk']);

/** The inventory of one account, beside an open sidebar that is pinned or not. */
async function openInventory(rows: HoldingRow[], layout: 'Grouped' | 'Tiles', pinned = true) {
  const shell = new StandIn({ ...deskOf([accountEntry('north_desk')]), ...engineHolding(rows) });
  const page = await stage.openWindow(shell);
  await openSection(page, 'Inventory');
  await page.waitForSelector('.list');
  // By keys, which fold no sidebar.
  const pressed = ['.account-tab:last-child', `::-p-text(${layout})`];
  // Pinning comes first, then the last account tab, then the layout. Two frames after each press
  // let the page draw its result before the next control is looked up.
  for (const control of pinned ? ['[aria-label="Pin navigation"]', ...pressed] : pressed) {
    await page.$eval(control, (button) => (button as HTMLElement).click());
    await frames(page, 2);
  }
  await page.waitForSelector('.metrics');
  return { page, shell };
}

/**
 * Waits for drawn frames instead of a fixed time. Each promise is resolved by the browser's next
 * animation frame, because requestAnimationFrame receives the resolve function as its callback.
 */
const frames = (page: Page, count: number) =>
  page.evaluate(async (left) => {
    for (let frame = 0; frame < left; frame += 1) await new Promise(requestAnimationFrame);
  }, count);

/** Whether all of it is in the window, cut off by nothing around it. */
const isWhole = async (page: Page, selector: string) =>
  (await page.waitForSelector(selector))?.isIntersectingViewport({ threshold: 0.98 });

/**
 * A DOMRect keeps its values in getters that would be lost on the way out of the page, so each one
 * is turned into a plain object first.
 */
const boxes = (page: Page, selector: string) =>
  page.$$eval(selector, (all) => all.map((one) => one.getBoundingClientRect().toJSON() as DOMRect));

const selectAll = '.list-head ::-p-text(Select all)';

test.each([
  ['Grouped', '.row-place:nth-child(2)'],
  ['Tiles', '.tile'],
] as const)('the smallest window keeps %s and a selection in sight', async (layout, row) => {
  const { page } = await openInventory(holdings(300), layout);
  await page.setViewport({ width: 980, height: 680 });
  await click(page, selectAll);
  await page.waitForSelector('.pick-detail');
  // Scrolls the list of picks so that the checks below also hold once it has moved: the title and
  // the notice must stay in place.
  await page.$eval('.inspector > .flush', (picks) => picks.scrollBy({ top: 500 }));
  for (const part of [row, '.inspector-title', '.pane > .notice', '.inspector > .flush']) {
    await expect.poll(() => isWhole(page, part), { message: part }).toBe(true);
  }
  // Zero means that the inspector itself has nothing to scroll; its inner list takes up the
  // surplus.
  expect(await page.$eval('.inspector', (all) => all.scrollHeight - all.clientHeight)).toBe(0);
});

test('the smallest window keeps in sight what was just picked, and lets no double click act on it', async () => {
  const { page } = await openInventory(holdings(300), 'Tiles');
  await page.setViewport({ width: 980, height: 680 });
  // A tile in the second line can be pushed out of sight when the pick changes the layout, which
  // the last check of this test rules out.
  await click(page, '.tile-line:nth-child(2) .tile');
  const tab = await page.waitForSelector('.action-tabs [role=tab]');
  // Sends one press that is marked as the second of a double click. This is what a tab receives
  // when it appears under the pointer between the two clicks, and it must not become selected by
  // it.
  await tab?.click({ count: 1, clickCount: 2 } as never);
  expect(await page.$('.action-tabs [aria-selected=true]')).toBeNull();
  await expect.poll(() => isWhole(page, '.tile[aria-selected=true]')).toBe(true);
});

test('a failure stays in the smallest window beside a frozen selection', async () => {
  // With 1001 rows, selecting all ends in a frozen selection, whose words take up room beside the
  // failure.
  const { page, shell } = await openInventory(holdings(1001), 'Grouped');
  await page.setViewport({ width: 980, height: 680 });
  await click(page, selectAll);
  await page.waitForSelector('::-p-text(Frozen selection)');
  // It is shortened with dots, not cut off.
  expect(await page.$eval('.page-badge', (all) => all.scrollWidth - all.clientWidth)).toBe(0);
  // Taken before the failure so that the whole boxes can be compared afterwards; a tab that moved
  // or changed its size by a fraction would show.
  const before = await boxes(page, '.page-header [role=tab]');
  shell.fail('refresh.now', 'Steam did not answer in time.');
  await click(page, '::-p-text(Refresh now)');
  expect(await isWhole(page, '.status-line[data-tone=error]')).toBe(true);
  // Words that come by themselves move nothing under the pointer.
  expect(await boxes(page, '.page-header [role=tab]')).toEqual(before);
  expect(await page.$eval('.status-line .cut', (cut) => cut.scrollWidth - cut.clientWidth)).toBe(0);
});

test('a double click opens the tile that it began on, and then the sidebar folds', async () => {
  const { page } = await openInventory(holdings(300), 'Tiles', false);
  const tile = await page.waitForSelector('.tile');
  // How long half a second is must not hang on how busy the machine is.
  await page.evaluate(() => {
    // Timers of 500 ms are caught and kept, all others run as usual. The returned id is negative,
    // -1 for the first, so it cannot be mistaken for a real timer. Clearing such an id does
    // nothing, which is why a cancelled timer stays in the list.
    const after = window.setTimeout;
    const waiting: (() => void)[] = [];
    const setTimeout = (due: () => void, ms: number) =>
      ms === 500 ? -waiting.push(due) : after(due, ms);
    Object.assign(window, { setTimeout, waiting });
  });
  await tile?.hover();
  await page.mouse.down();
  await page.mouse.up();
  // A pause of 20 frames between the two clicks gives the page time to shift. The pointer stays
  // where it is, so the second click reaches the same tile only if nothing moved beneath it.
  await frames(page, 20);
  await page.mouse.down({ clickCount: 2 } as never);
  await page.mouse.up({ clickCount: 2 } as never);
  await page.waitForSelector('.drawer ::-p-text(AK-47 | Redline)');
  // Runs the timer that was kept last, as if its half second had passed. The sidebar may fold now
  // that the drawer is open.
  await page.evaluate(() => Reflect.get(window, 'waiting').at(-1)());
  await page.waitForSelector('.app[data-collapsed]');
});

test('a list that began empty rests once it is used, also with a chip set', async () => {
  const { page, shell } = await openInventory([], 'Tiles');
  await page.waitForSelector('::-p-text(No items observed yet)');
  await typeOver(page, '[aria-label="Filter inventory"]', 'fn');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chip');
  // New answers alone change nothing on the page; the notice after them makes it ask again, and
  // the first tiles appear. Clicking one is the use after which the list has to rest.
  shell.answer(engineHolding(holdings(300)));
  shell.notify('north_desk', 'gc-inventory');
  await click(page, '.tile');
  // Both counts are taken after the click, so that requests made until then are not held against
  // the next notice.
  const asked = shell.sent('inventory.page').length;
  const units = shell.sent('storage.page').length;
  shell.notify('north_desk', 'gc-casket');
  // Seeing the storage request proves that the notice arrived. Without it, an unchanged inventory
  // count could just mean that nothing had happened yet.
  await expect.poll(() => shell.sent('storage.page').length).toBe(units + 1);
  // A timer of the page that is longer than the one with which it gathers notices.
  await page.evaluate(() => new Promise((later) => setTimeout(later, 600)));
  expect(shell.sent('inventory.page')).toHaveLength(asked);
});

test('Enter takes what the search shows as chosen: at first all that was typed', async () => {
  const { page } = await openInventory(holdings(30), 'Tiles');
  const chips = () =>
    page.$$eval('.chip', (shown) => shown.map(({ textContent }) => textContent?.trim()));
  const search = async (text: string, ...keys: KeyInput[]) => {
    await typeOver(page, '[aria-label="Filter inventory"]', text);
    for (const key of keys) await page.keyboard.press(key);
  };
  // Words that are known as filters become chips of their own and come first; what remains, 'awp',
  // becomes a name.
  await search('awp fn st', 'Enter');
  await expect.poll(chips).toEqual(['Factory New 0–0.07', 'StatTrak™', 'awp']);
  // Moving down the list takes a single entry instead of the whole text: 'mw' is left out and just
  // Souvenir is added. It takes the place of StatTrak, while the wear and the name stay.
  await search('mw souvenir', 'ArrowDown', 'ArrowDown', 'Enter');
  await expect.poll(chips).toEqual(['Factory New 0–0.07', 'awp', 'Souvenir']);
  // With its list closed, a text is a name.
  await search('gamma 2 case', 'Escape', 'Enter');
  await expect.poll(chips).toEqual(['Factory New 0–0.07', 'awp', 'Souvenir', 'gamma 2 case']);
  await click(page, '[aria-label="Remove filter awp"]');
  await expect.poll(chips).toHaveLength(3);
  // The removed chip takes its button with it, so the focus has to land in the search field and
  // not get lost.
  await page.waitForSelector('[aria-label="Filter inventory"]:focus');
});

test('Enter right after the last letter waits for what is found for the whole text', async () => {
  const { page, shell } = await openInventory(holdings(30), 'Tiles');
  await typeOver(page, '[aria-label="Filter inventory"]', 'redline');
  // Waits until an old suggestion is on show, as this is the one that a hasty Enter could wrongly
  // take.
  await page.waitForSelector('[role=option] ::-p-text(AK-47 | Redline)');
  let answer = () => {};
  // Keeps the usual way of answering, so that the delayed reply has the same content as a prompt
  // one.
  const asAsked = engineHolding([])['catalogue.suggest'];
  shell.answer({
    'catalogue.suggest': (asked) =>
      new Promise((resolve) => {
        // Each request replaces this function, so calling it releases just the latest one. That is
        // why the test first waits until the last request sent is for 'asiimov'.
        answer = () => resolve(asAsked?.(asked) as never);
      }),
  });
  await typeOver(page, '[aria-label="Filter inventory"]', 'asiimov');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // Enter was pressed while the answer is still held back, so nothing may be chosen yet.
  expect(await page.$('.chip')).toBeNull();
  await expect.poll(() => shell.sent('catalogue.suggest').at(-1)?.text).toBe('asiimov');
  answer();
  await page.waitForSelector('.chip');
  expect(await textsOf(page, '.chip')).not.toContain('AK-47 | Redline');
});

test('a button keeps the focus through its work, and what it said goes with the selection', async () => {
  const { page, shell } = await openInventory(holdings(300), 'Tiles');
  for (const [words, command] of [
    ['Select all', 'inventory.page'],
    ['Refresh', 'inventory.page'],
    ['Refresh now', 'refresh.now'],
  ] as const) {
    // The delayed answer keeps the button at work long enough to be observed.
    shell.delay(command, 200, 1);
    const button = await page.waitForSelector(`::-p-aria([name="${words}"][role="button"])`);
    await button?.focus();
    await page.keyboard.press('Enter');
    // Gives the button time to become disabled. Without these frames the wait below could succeed
    // before the work had begun.
    await frames(page, 3);
    await page.waitForFunction((it) => !it?.matches('[aria-disabled], :disabled'), {}, button);
    // Compares the very element that was focused, so a button that was replaced during its work
    // fails as well.
    expect(await button?.evaluate((it) => it === document.activeElement), words).toBe(true);
  }
  await page.waitForSelector('.notice ::-p-text(300 items selected)');
  // A plain click replaces the selection of 300, and the notice about it must leave with it.
  await click(page, '.tile');
  await page.waitForSelector('.pane > .notice', { hidden: true });
});

test('floats, scrapes, long names and long chips keep their places', async () => {
  const name = 'Sticker | Natus Vincere (Holo) | Copenhagen 2024';
  const wears = [null, 0.01, 0.1, 0.2, 0.4];
  // The first item has the long name, no wear and no accessories; the other four have a float and
  // accessories. The second is then put in storage with six accessories, the widest row of them
  // here.
  const rows = holdings(5).map((row, index) => ({
    ...row,
    paintWear: wears[index] ?? null,
    ...(index === 0 ? { name } : { accessories }),
  }));
  const [sticker] = accessories;
  const six = Array.from({ length: 6 }, (_, slot) => ({ ...sticker, slot }) as typeof sticker);
  Object.assign(rows[1] ?? {}, { location: 'CASKET', accessories: six });
  const { page } = await openInventory(rows, 'Tiles');
  await page.waitForSelector('.tile');

  const [badge] = await boxes(page, '.tile-badge');
  const [applied] = await boxes(page, '.accessories');
  // A missing box becomes NaN, which fails the comparison, so the check cannot pass on an empty
  // page.
  expect(applied?.top).toBeGreaterThanOrEqual(Number(badge?.bottom));

  // Measures how far each float starts from the left edge of its own tile, in whole pixels, so
  // that tiles in different columns can be compared.
  const indents = await page.$$eval('.tile .sub > :last-child', (floats) =>
    floats.map((float) => {
      const left = (of: Element | null) => Number(of?.getBoundingClientRect().left);
      return Math.round(left(float) - left(float.closest('.tile')));
    }),
  );
  // Filling four places with the first value checks the number as well: the item without wear must
  // add no fifth entry.
  expect(indents).toEqual(new Array(4).fill(indents[0]));

  const [unworn, worn] = await boxes(page, '.tile .name');
  // The long name has to be at least twice as high as the short one, which means that it wraps
  // onto a second line.
  expect(Number(unworn?.height) / Number(worn?.height)).toBeGreaterThanOrEqual(2);

  const middle = ([box]: DOMRect[]) => Number(box?.left) + Number(box?.width) / 2;
  const scraped = middle(await boxes(page, '.accessories > :has(.scrape)'));
  // With 0 digits the two centres may differ by less than half a pixel.
  expect(middle(await boxes(page, '.scrape'))).toBeCloseTo(scraped, 0);

  // Seventy letters without a space offer no place to break, so the chip has to be held back by
  // its own limits for its remove button to stay inside the bar.
  await typeOver(page, '[aria-label="Filter inventory"]', 'W'.repeat(70));
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chip');
  const [remove] = await boxes(page, '.chip button');
  const [bar] = await boxes(page, '.filter-bar');
  expect(remove?.right).toBeLessThan(Number(bar?.right));
});
