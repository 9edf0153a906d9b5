import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { tradersDesk } from '../testing/fixtures.ts';
import { engineHolding } from '../testing/holdings.ts';
import { click, pressKey, seriousFaults, setStage, textsOf, typeOver } from '../testing/stage.ts';
import { StandIn, type StandInAnswers } from '../testing/stand-in.ts';
import {
  engineRecording,
  engineTrading,
  ledgerEvent,
  order,
  someTrades,
  trade,
} from '../testing/trades.ts';

const stage = setStage();

async function open(section: string, answers: StandInAnswers) {
  const shell = new StandIn({ ...tradersDesk(), ...engineHolding([], []), ...answers });
  const page = await stage.openWindow(shell, {
    before: () => localStorage.setItem('kestrova.sidebar.pinned', '1'),
  });
  await page.waitForSelector('.account-tab ::-p-text(north_desk)');
  await click(page, `.nav-item ::-p-text(${section})`);
  return { shell, page };
}

const pick = (page: Page, title: string) => click(page, `[aria-label^="${title}"]`);

const scrollToEnd = (page: Page, selector: string) =>
  page.$eval(selector, (list) => list.scrollTo({ top: list.scrollHeight }));

test('the newest trade opens by itself, grouped above 15 items, and the keyboard reaches an item', async () => {
  const trades = someTrades();
  const { page, shell } = await open('Trades', engineTrading(trades));
  await page.waitForSelector('.trade .group-row');
  expect(await textsOf(page, '.trade-side h3')).toEqual([
    'You gave · 16 items',
    'You received · nothing',
  ]);
  await pressKey(page, '.trade .row-press');
  await page.waitForSelector('.traded-copy');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.inspector ::-p-text("In pier_nine\'s inventory")');
  expect(await page.$eval('.rail', ({ clientWidth }) => clientWidth)).toBeGreaterThan(270);
  await page.setViewport({ width: 980, height: 680 });
  await page.waitForFunction(() => document.querySelector('.rail')?.clientWidth === 58);
  expect(await seriousFaults(page)).toEqual([]);

  Object.assign(trades[0] ?? {}, { stage: 'finalized', tradeId: '8', peerAccountId: 'reserve_01' });
  shell.notify('north_desk', 'steam-trade-history');
  await page.waitForSelector('.trade-header .badge ::-p-text(Finalized)');
  await page.waitForSelector('.inspector ::-p-text("In reserve_01\'s inventory")');
  await pressKey(page, '[aria-label="Close the item"]');
  await page.waitForSelector('.traded-copy :focus');

  // The choice of a view is that of one trade.
  await click(page, '[role=tab]::-p-text(Tiles)');
  await pick(page, 'Offer from another user');
  await click(page, 'summary');
  await page.waitForSelector('dd ::-p-text(<b>hi</b>)');
  await page.waitForSelector('.tile');
  const hidden = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;
  await expect.poll(() => page.$eval('.tile-viewport', hidden)).toBe(0);
  await pick(page, 'Transfer to reserve_01');
  await page.waitForSelector('.trade-side ::-p-text(16 items)');
  expect(await page.$('.trade .group-row')).toBeNull();
});

test('a late answer is not drawn under another trade, and a failure keeps what was read', async () => {
  const answers = engineTrading(someTrades());
  const { page, shell } = await open('Trades', answers);
  await page.waitForSelector('.trade-header');
  let answerLate = () => {};
  const late = new Promise<void>((resolve) => {
    answerLate = resolve;
  });
  shell.answer({
    'trades.entry': async (command) => {
      if (command.entryKey === 'offer:2') await late;
      return (await answers['trades.entry']?.(command)) ?? null;
    },
  });
  await pick(page, 'CSFloat purchase');
  await page.waitForSelector('::-p-text(Reading the trade…)');
  await pick(page, 'Offer to another user');
  await page.waitForSelector('.trade-state ::-p-text(declined it)');
  answerLate();
  shell.fail('trades.entry', 'The engine did not answer.');
  shell.notify('catalogue', 'catalogue');
  await page.waitForSelector('.trade [role=alert] ::-p-text(The engine did not answer.)');
  expect(await textsOf(page, '.trade-state')).toEqual(['The other party declined it']);
});

test('a side pages on, and a notice leaves the rail where it was scrolled to', async () => {
  const trades = Array.from({ length: 150 }, (_, at) => trade(at + 1, { giveQuantity: 130 }));
  const { page, shell } = await open('Trades', engineTrading(trades));
  await click(page, '[role=tab]::-p-text(Tiles)');
  await page.waitForSelector('.tile');
  await scrollToEnd(page, '.tile-viewport');
  await expect.poll(() => shell.sent('trades.items').at(-1)?.cursor).toBe('100');

  const railTop = () => page.$eval('.rail .scroll', ({ scrollTop }) => scrollTop);
  await page.$eval('.rail .scroll', (list) => list.scrollTo({ top: 1000 }));
  shell.notify('north_desk', 'steam-trade-offers');
  await expect.poll(() => shell.sent('trades.list')).toHaveLength(2);
  await page.waitForSelector('.rail .list:not([aria-busy=true])');
  expect(await railTop()).toBe(1000);

  await scrollToEnd(page, '.rail .scroll');
  await expect.poll(() => shell.sent('trades.list').at(-1)?.cursor).toBe('100');
  trades.pop();
  shell.notify('north_desk', 'steam-trade-offers');
  await page.waitForSelector('[role=tab] ::-p-text(149)');
  expect(shell.sent('trades.list')).toHaveLength(3);
  expect(await railTop()).toBeGreaterThan(1000);

  await click(page, '[role=tab]::-p-text(Received)');
  await page.waitForSelector('::-p-text(No trades match these filters)');
  expect(await page.$('.trade-header')).not.toBeNull();
});

test('an unexplained order is found by its number and closed by hand, or the refusal is told', async () => {
  const lost = order('4711', { state: 'UNEXPLAINED' });
  const { page, shell } = await open('Records', {
    ...engineRecording([order('1'), lost], [ledgerEvent('sale')]),
    'orders.close': () => {
      lost.state = 'ENDED_FILLED';
      return undefined as never;
    },
  });
  await typeOver(page, '[aria-label="Find record"]', 'AK-47');
  await page.waitForSelector('.records .empty ::-p-text(not a name)');
  await typeOver(page, '[aria-label="Find record"]', '4711');
  await page.waitForSelector('.list:not([aria-busy=true]) ::-p-text(1 record)');
  expect(await seriousFaults(page)).toEqual([]);
  await pressKey(page, '[aria-label="Open Sell listing"]');

  shell.fail('orders.close', 'It is <i>still</i> on the market.', 1);
  await click(page, '::-p-text(Close as sold)');
  await page.waitForSelector('.drawer [role=alert] ::-p-text(It is <i>still</i> on the market.)');
  await click(page, '::-p-text(Close as sold)');
  await page.waitForSelector('.record-row .badge ::-p-text(Sold)');
  await page.waitForSelector('.record-row :focus');
  expect(shell.sent('orders.close').at(-1)).toMatchObject({ orderId: '4711', as: 'sold' });

  await click(page, '[role=tab]::-p-text(Ledger)');
  await page.waitForSelector('.record-row ::-p-text(Market sale)');
  expect(shell.sent('ledger.page').at(-1)?.filter).toEqual({});
});
