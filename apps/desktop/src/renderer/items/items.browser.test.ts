import type { KeyInput, Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { tradersDesk } from '../testing/fixtures.ts';
import { engineHolding } from '../testing/holdings.ts';
import { itemMarket, itemPageOf, orderBook, quoteOf } from '../testing/items.ts';
import { click, focusOn, seriousFaults, setStage, textsOf } from '../testing/stage.ts';
import { StandIn, type StandInAnswers } from '../testing/stand-in.ts';

const stage = setStage();
const skin = (number: number) => `[data-skin="AK-47 | Finish ${number}"]`;

async function openItems(answers: StandInAnswers = {}) {
  const shell = new StandIn({
    ...tradersDesk(),
    ...engineHolding([], []),
    ...itemMarket(),
    ...answers,
  });
  const page = await stage.openWindow(shell, {
    before: () => localStorage.setItem('kestrova.sidebar.pinned', '1'),
  });
  await page.waitForSelector('.account-tab ::-p-text(north_desk)');
  await click(page, '.nav-item[title^=Items]');
  return { shell, page };
}

const browse = (page: Page) => click(page, '[aria-label="The Phoenix Collection"]');
const scrollTop = (page: Page) => page.$eval('.items-page', (scroller) => scroller.scrollTop);
const scrollToEnd = (page: Page) =>
  page.$eval('.items-page', (scroller) => scroller.scrollTo({ top: scroller.scrollHeight }));

test('a grid is read as it is scrolled, and Escape returns to the tile that was opened', async () => {
  const { page, shell } = await openItems({ 'item.history': () => new Promise(() => {}) });
  await browse(page);
  await page.waitForSelector(skin(50));
  shell.fail('catalogue.skins', 'The catalogue is busy.', 1);
  await scrollToEnd(page);
  await click(page, '::-p-text(Try again)');
  await page.waitForSelector(`.items-page :focus ${skin(100)}`);
  expect(shell.sent('catalogue.skins').map(({ offset }) => offset)).toEqual([0, 50, 50]);

  await page.$eval(skin(70), (tile) => tile.scrollIntoView({ block: 'center' }));
  const top = await scrollTop(page);
  await click(page, skin(70));
  // The history never comes, and the book does not wait for it.
  await page.waitForSelector('.live-mark ::-p-text(Live)');
  expect(await textsOf(page, '.item-head h2, .held, .items-bar > .button')).toEqual([
    'Back to The Phoenix Collection',
    'AK-47 | Finish 70 (Factory New)',
    'Not held',
  ]);
  expect(await scrollTop(page)).toBe(0);
  // The keyboard goes on from the page, whatever a press has hidden or taken away.
  await page.waitForSelector('.items-page:focus');

  await focusOn(page, '[aria-label="Find an item"]');
  await page.keyboard.press('Escape');
  await click(page, '.account-add');
  await page.waitForSelector('[aria-modal] input:focus');
  await focusOn(page, '[aria-modal] button');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[aria-modal]', { hidden: true });
  await click(page, '[aria-label=Wear] ::-p-text(MW)');
  await page.waitForSelector('.items-page:focus .item-head ::-p-text(Minimal Wear)');
  await page.waitForSelector('[aria-label=Wear]');

  await page.keyboard.press('Escape');
  await page.waitForSelector(`${skin(70)}:focus`);
  expect(await scrollTop(page)).toBe(top);
  await click(page, '[aria-label^="Remove filter"]');
  await page.waitForSelector('::-p-text(Recent)');
  expect(await textsOf(page, '.skin-tile')).toEqual(['AK-47Finish 70']);
});

test('what was not found is told only until another page shows', async () => {
  const { page } = await openItems();
  await click(page, '[aria-label="Find an item"]');
  await page.keyboard.type('no such thing');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.item-search ::-p-text(No item called)');
  await browse(page);
  await page.waitForSelector(skin(1));
  expect(await textsOf(page, '.item-search .hint')).toEqual(['']);
});

test('keys alone lead from a catalogue that could not be read to a point of a curve', async () => {
  const { page, shell } = await openItems({
    'catalogue.collections': () => Promise.reject(new Error('The disk is full.')),
  });
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.waitForSelector('::-p-text(The catalogue could not be read)');
  shell.answer(itemMarket());
  await focusOn(page, '[aria-label="Find an item"]');
  await press('Tab', 'Enter');
  await page.waitForSelector('.items-page:focus [aria-label="The Phoenix Collection"]');
  await press('Tab', 'Tab', 'Enter');
  await page.waitForSelector(skin(50));
  // Tab reaches one of the tiles, and goes on behind the last.
  await press('Tab', 'ArrowDown', 'ArrowUp', 'ArrowRight');
  await page.waitForSelector(`${skin(2)}:focus`);
  await press('End');
  await page.waitForSelector(skin(100));
  await press('End', 'Enter');
  await page.waitForSelector('.item-head ::-p-text(AK-47 | Finish 100)');

  await page.waitForSelector('.curve-chart');
  await focusOn(page, '.curve-chart');
  await page.keyboard.down('Shift');
  await press('ArrowRight');
  await page.keyboard.up('Shift');
  expect(await textsOf(page, '.curve-chart [aria-live]')).toEqual([
    expect.stringMatching(/^FN \w+: float 0\.0\d+, \$[\d.,]+ USD$/),
  ]);
});

test('the charts are read and zoomed, and keep the Escape that they use', async () => {
  const { page, shell } = await openItems();
  await browse(page);
  await click(page, skin(1));
  await page.waitForSelector('.price-chart polyline');
  await page.waitForFunction(() => document.querySelectorAll('.trace').length === 10);
  expect(await seriousFaults(page)).toEqual([]);

  await focusOn(page, '.price-chart');
  await page.keyboard.press('End');
  const [spoken] = await textsOf(page, '.price-chart [aria-live]');
  expect(spoken).toMatch(/: Median sale \$[\d.]+ USD; \d+ sold that day$/);
  await page.keyboard.press('Escape');
  expect(await textsOf(page, '.price-chart [aria-live]')).toEqual(['']);

  const floats = async () => (await textsOf(page, '.float-label')).join(' ');
  const whole = await floats();
  const turn = (init: WheelEventInit) =>
    page.$eval(
      '.curve-chart',
      (chart, init) => {
        const { left: clientX, top: clientY } = chart.getBoundingClientRect();
        const wheel = () =>
          new WheelEvent('wheel', { ...init, clientX, clientY, bubbles: true, cancelable: true });
        return Array.from({ length: 9 }, () => chart.dispatchEvent(wheel())).every(Boolean);
      },
      init,
    );
  expect(await turn({ deltaY: -100 }), 'left to the page').toBe(true);
  expect(await turn({ deltaY: -100, ctrlKey: true }), 'left to the page').toBe(false);
  await expect.poll(floats).toMatch(/^0.000 0.025 0.050 0.075 /);
  await click(page, '[aria-label=Layers] ::-p-text(Bid)');
  expect(await floats()).toMatch(/^0.000 0.025/);

  await focusOn(page, '.curve-chart');
  await page.keyboard.press('Escape');
  expect(await floats()).toBe(whole);
  const { x = 0, y = 0 } = (await (await page.$('.curve-chart'))?.boundingBox()) ?? {};
  await page.keyboard.down('Shift');
  await page.mouse.move(x + 10, y + 100);
  await page.mouse.down();
  await page.mouse.move(x + 70, y + 200);
  await page.waitForSelector('.zoom-box');
  await page.mouse.up();
  await page.keyboard.up('Shift');
  await expect.poll(floats).toMatch(/^0.01 0.02 /);
  await page.keyboard.press('0');
  await page.click('[aria-label="Zoom in"]', { count: 2 });
  expect(await floats()).toMatch(/^0.30 /);
  for (const venue of ['CSFloat', 'Steam']) {
    await click(page, `[aria-label=Venue] ::-p-text(${venue})`);
    await page.waitForSelector('[aria-label="Reset zoom"]:disabled');
  }
  expect(shell.sent('item.curve')).toHaveLength(10);

  await focusOn(page, '.curve-chart');
  await page.keyboard.press('Escape');
  await page.waitForSelector(`${skin(1)}:focus`);
});

test('the days of the book are drawn only in the currency that they were read in', async () => {
  const book = (currency: number) => orderBook([[110, 1]], [[100, 1]], { currency });
  const daily = ['2024-01-02', '2024-01-03'].map((day) => ({
    day,
    currency: 1,
    lowestAskCents: 120,
    highestBidCents: 90,
    bidUnits: 1,
    askUnits: 1,
  }));
  const { page, shell } = await openItems({
    'item.page': () => itemPageOf(book(1), { daily }),
    'item.watch': () => quoteOf({ ...book(1), observedAt: '2024-01-03T00:00:00.000Z' }),
  });
  await browse(page);
  await click(page, skin(1));
  await click(page, '[aria-label=Source] ::-p-text(Book)');
  await page.waitForSelector('::-p-text(USD · 2 days kept)', { visible: true });
  await focusOn(page, '.price-chart');
  await page.keyboard.press('End');
  expect(await textsOf(page, '.price-chart [aria-live]')).toEqual([
    expect.stringMatching(/: Lowest ask \$1.20 USD; Highest bid \$0.90 USD$/),
  ]);
  shell.answer({ 'item.watch': () => quoteOf(book(3)) });
  await page.waitForSelector('[aria-label=Source]', { hidden: true });
  await page.waitForSelector('.price-chart[aria-label^="Median Steam sale price"]');
});

test('each panel says why it is empty', async () => {
  const { page, shell } = await openItems();
  shell.fail('item.page', 'The engine is away.');
  shell.fail('item.history', 'Steam sent no history.');
  shell.fail('item.curve', 'No curve came.');
  await browse(page);
  await click(page, skin(1));
  await expect
    .poll(() => textsOf(page, '.held, .quote, .items-page .notice'))
    .toEqual([
      'Holdings could not be read',
      'Steam sent no history.',
      'The engine is away.',
      'No curve came.',
    ]);
});
