import type { KeyInput, Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { accountEntry, deskOf, holdings } from '../testing/fixtures.ts';
import { engineHolding, groupsOf, manyHoldings, pageOf, storageUnit } from '../testing/holdings.ts';
import { openSection } from '../testing/open-section.ts';
import {
  click,
  focusOn,
  selectOption,
  seriousFaults,
  setStage,
  typeOver,
} from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';
import { valuationOf } from '../testing/valuation.ts';

const stage = setStage();
const accounts = [accountEntry('north_desk'), accountEntry('pier_nine')];
const { unit, item } = storageUnit('north_desk', 'Redline reserve');

const shellWith = (count: number) =>
  new StandIn({ ...deskOf(accounts), ...engineHolding(manyHoldings(count), [unit]) });

async function openInventory(shell: StandIn): Promise<Page> {
  const page = await stage.openWindow(shell);
  await openSection(page, 'Inventory');
  return page;
}

test('groups open to their copies, and a copy is picked and described', async () => {
  const page = await openInventory(shellWith(300));
  await click(page, '[aria-label="Expand AK-47 | Redline"]');
  await click(page, '.group-stack [aria-label="Inspect AK-47 | Redline"]');
  await page.waitForSelector('.inspector .inspector-title');
  await click(page, '::-p-text(Show more details)');
  await page.waitForSelector('::-p-text(Identity key)');
  expect(await seriousFaults(page)).toEqual([]);
});

test('"Refresh" reads the copies of the open group along', async () => {
  const rows = manyHoldings(8, ['north_desk']);
  const shell = new StandIn({ ...deskOf(accounts), ...engineHolding(rows) });
  const page = await openInventory(shell);
  await click(page, '[aria-label="Expand AK-47 | Redline"]');
  const copies = () => page.$$eval('.group-stack .row-press', ({ length }) => length);
  await expect.poll(copies).toBe(2);
  shell.answer(engineHolding(rows.slice(1)));
  await click(page, '.list-foot ::-p-text(Refresh)');
  await expect.poll(copies).toBe(1);
});

test('"Select all" of a group takes that account and that kind alone', async () => {
  const shell = shellWith(300);
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  await page.hover('.group-row');
  await click(page, '.group-row [aria-label="Select all AK-47 | Redline"]');
  await page.waitForSelector('::-p-text(items selected)');
  const [asked] = shell.sent('inventory.page').slice(-1);
  expect(asked).toMatchObject({
    accountIds: ['north_desk'],
    filter: { matchKeys: ['7:282:4:0'], excludeDisplayOnly: true },
  });
});

test('the way back from an item leads to the list as it was narrowed, any other to all of it', async () => {
  const page = await openInventory(shellWith(3));
  await typeOver(page, '[role=combobox]', 'redline');
  await page.keyboard.press('Enter');
  const chip = '[aria-label^="Remove filter"]';
  await page.waitForSelector(chip);
  await click(page, '[aria-label="Expand AK-47 | Redline"]');
  await click(page, '.group-stack [aria-label="Inspect AK-47 | Redline"]');
  await click(page, '.inspector ::-p-text(Item page)');
  await click(page, '::-p-text(Back to Inventory)');
  await page.waitForSelector(chip);
  await openSection(page, 'Portfolio');
  await openSection(page, 'Inventory');
  await page.waitForSelector('.group-row');
  expect(await page.$(chip)).toBeNull();
});

test('the list says when it is old, and stands still until it is read again', async () => {
  const shell = shellWith(300);
  const list = pageOf(groupsOf(manyHoldings(300)), 100);
  const held = (itemsRevision: string) => ({
    'portfolio.read': () => [holdings('north_desk', { itemsRevision })],
    'inventory.groups': () => ({ ...list, itemsRevisions: [itemsRevision] }),
  });
  shell.answer(held('as it was read'));
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  const reads = shell.sent('inventory.groups').length;
  const asked = shell.sent('portfolio.read').length;
  shell.notify('north_desk', 'steam-market');
  await expect.poll(() => shell.sent('portfolio.read').length).toBeGreaterThan(asked + 1);
  expect(await page.$('.list-head ::-p-text(Out of date)')).toBeNull();

  shell.answer(held('one was sold'));
  shell.notify('north_desk', 'steam-market');
  await page.waitForSelector('.list-head ::-p-text(Out of date)');
  expect(shell.sent('inventory.groups')).toHaveLength(reads);
  await click(page, '.list-head ::-p-text(Out of date)');
  await page.waitForFunction(
    () => !document.querySelector('.list-head')?.textContent?.includes('Out of date'),
  );
  expect(shell.sent('inventory.groups')).toHaveLength(reads + 1);

  // A notice may overtake a list that does not know of that change yet.
  let answer = () => {};
  const late = held('one was sold')['inventory.groups']();
  shell.answer({
    'inventory.groups': () =>
      new Promise((resolve) => {
        answer = () => resolve(late);
      }),
  });
  await click(page, '.list-foot ::-p-text(Refresh)');
  await expect.poll(() => shell.sent('inventory.groups').length).toBe(reads + 2);
  shell.answer(held('another was sold'));
  shell.notify('north_desk', 'steam-market');
  answer();
  await page.waitForSelector('.list-head ::-p-text(Out of date)');
  expect(shell.sent('inventory.groups')).toHaveLength(reads + 2);
});

test('a read that fails leaves the list as old as it was', async () => {
  const shell = shellWith(300);
  const list = { ...pageOf(groupsOf(manyHoldings(300)), 100), itemsRevisions: ['as it was read'] };
  shell.answer({
    'portfolio.read': () => [holdings('north_desk', { itemsRevision: 'one was sold' })],
    'inventory.groups': () => list,
  });
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  shell.notify('north_desk', 'steam-market');
  const isOld = '.list-head ::-p-text(Out of date)';
  await page.waitForSelector(isOld);
  shell.fail('inventory.groups', 'The disk is busy.');
  await click(page, isOld);
  await page.waitForSelector('::-p-text(The disk is busy.)');
  expect(await page.$(isOld)).not.toBeNull();
  shell.mend('inventory.groups');
  await click(page, isOld);
  await page.waitForSelector(isOld, { hidden: true });
});

test('a list of other accounts is not called old for what those before it held', async () => {
  const shell = shellWith(300);
  const list = pageOf(groupsOf(manyHoldings(300)), 100);
  let answer = () => {};
  let isFree = Promise.resolve();
  shell.answer({
    'inventory.groups': ({ accountIds }) => ({ ...list, itemsRevisions: accountIds }),
    'portfolio.read': async ({ accountIds }) => {
      await isFree;
      return accountIds.map((accountId) => holdings(accountId, { itemsRevision: accountId }));
    },
  });
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  isFree = new Promise((resolve) => {
    answer = resolve;
  });
  const asked = shell.sent('portfolio.read').length;
  shell.notify('north_desk', 'gc-inventory');
  await expect.poll(() => shell.sent('portfolio.read').length).toBe(asked + 2);
  shell.notify('north_desk', 'gc-inventory');
  await typeOver(page, '[role=combobox]', 'pier_nine');
  await page.keyboard.press('Enter');
  await expect.poll(() => shell.sent('inventory.groups').at(-1)?.accountIds).toEqual(['pier_nine']);
  answer();
  await expect.poll(() => shell.sent('portfolio.read').length).toBe(asked + 4);
  await page.waitForSelector('.list[aria-busy=false]');
  expect(await page.$('.list-head ::-p-text(Out of date)')).toBeNull();
});

test('the first groups are shown at once, and all others follow without a scroll', async () => {
  const kinds = manyHoldings(120).map((row, index) => ({ ...row, matchKey: `kind ${index}` }));
  const { 'inventory.groups': read, ...others } = engineHolding(kinds);
  let answer = () => {};
  const isFree = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const shell = new StandIn({
    ...deskOf(accounts),
    ...others,
    'inventory.groups': async (command) => {
      if (command.cursor) await isFree;
      return read?.(command) as never;
    },
  });
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  const rowsFit = (count: number) =>
    page.waitForFunction(
      (height) => document.querySelector('.row-space')?.clientHeight === height,
      {},
      64 * count,
    );
  await rowsFit(50);
  answer();
  await rowsFit(kinds.length);
});

test('above a thousand rows the selection is frozen after one page', async () => {
  const shell = shellWith(1001);
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  await click(page, '.list-head ::-p-text(Select all)');
  await page.waitForSelector('::-p-text(Frozen selection)');
  expect(shell.sent('inventory.page')).toHaveLength(1);
  expect(shell.sent('selection.matching')).toHaveLength(1);
  // Its items are looked at one by one, and it stays as it is.
  await click(page, '::-p-text(Tiles)');
  await page.waitForSelector('.tile');
  await focusOn(page, '.tile');
  await pressed(page, 'Enter');
  await page.waitForSelector('.inspector .badge ::-p-text(Frozen)');
  await page.waitForSelector('::-p-text(1,001 selected)');
  // It stood for the set already, so all of it is described.
  await pressed(page, 'Escape');
  await page.waitForSelector('.drawer', { hidden: true });
  await click(page, '.account-tab ::-p-text(pier_nine)');
  await page.waitForSelector('::-p-text(selection from north_desk and pier_nine is still held)');
});

test('"Select all" reaches the accounts it was pressed for, and what is picked says whose it is', async () => {
  const shell = shellWith(300);
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  const { 'inventory.page': read } = engineHolding(manyHoldings(300), [unit]);
  let answer = () => {};
  const isFree = new Promise<void>((resolve) => {
    answer = resolve;
  });
  shell.answer({
    'inventory.page': async (command) => {
      await isFree;
      return read?.(command) as never;
    },
  });
  const turnTo = (name: string) => click(page, `.account-tab ::-p-text(${name})`);
  await click(page, '.list-head ::-p-text(Select all)');
  await turnTo('north_desk');
  await page.waitForSelector('.list[aria-busy=false] .group-row');
  answer();
  // Answers reach the page in their order.
  await page.evaluate(() => window.trading?.invoke?.({ type: 'settings.read' }));
  expect(await page.$('.page-header ::-p-text(selected)')).toBeNull();

  await click(page, '.list-head ::-p-text(Select all)');
  await page.waitForSelector('.page-header ::-p-text(150 selected)');
  expect(await page.$('.pick-row ::-p-text(north_desk)')).toBeNull();
  await turnTo('pier_nine');
  await page.waitForSelector('.pick-row ::-p-text(north_desk)');
});

test('the search completes what is typed, by keyboard alone', async () => {
  const shell = shellWith(300);
  const page = await openInventory(shell);
  await page.waitForSelector('.group-row');
  await page.keyboard.press('/');
  await page.keyboard.type('f');
  await page.waitForSelector('[role=option]');
  await page.keyboard.press('Enter');
  await page.keyboard.type('0.1');
  await page.waitForSelector('::-p-text(Float below 0.1)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chip');
  expect(shell.sent('inventory.groups').at(-1)).toMatchObject({ filter: { maxWear: 0.1 } });
  await page.keyboard.press('Backspace');
  await page.waitForSelector('.chip', { hidden: true });
});

test('a range of tiles is picked with Shift', async () => {
  const shell = shellWith(300);
  const page = await openInventory(shell);
  await click(page, '::-p-text(Tiles)');
  await page.waitForSelector('.tile');
  await click(page, '.tile');
  await page.keyboard.down('Shift');
  await click(page, '::-p-xpath((//*[@class="tile"])[4])');
  await page.keyboard.up('Shift');
  await page.waitForSelector('::-p-text(4 items selected)');
  expect(await seriousFaults(page)).toEqual([]);
});

test('a tile whose lock has ended loses it with the next press on any', async () => {
  const shell = shellWith(0);
  const [locked, free] = manyHoldings(2);
  const tradableAfter = new Date(Date.now() + 3_600_000).toISOString();
  shell.answer(engineHolding([{ ...locked!, tradableAfter }, free!], []));
  const page = await openInventory(shell);
  await click(page, '::-p-text(Tiles)');
  await page.waitForSelector('.tile-badge[data-lock=market]');
  await page.evaluate(() => {
    const later = Date.now() + 7_200_000;
    Date.now = () => later;
  });
  await click(page, '.tile-place:last-child .tile');
  await page.waitForSelector('.tile[aria-selected=true]');
  expect(await page.$('.tile-badge[data-lock]')).toBeNull();
});

const pressed = async (page: Page, ...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test('arrow keys walk among tiles, and Enter describes one, then all of it, without picking it', async () => {
  const page = await openInventory(shellWith(300));
  await click(page, '::-p-text(Tiles)');
  await page.waitForSelector('.tile');
  await focusOn(page, '.tile[tabindex="0"]');
  await pressed(page, 'ArrowRight', 'ArrowDown', 'End', 'Home', 'ArrowRight', 'Enter');
  await page.waitForSelector('.inspector ::-p-text(AWP | Asiimov)');
  expect(await page.$$('.tile[aria-selected="true"]')).toHaveLength(0);
  await pressed(page, 'Enter');
  await page.waitForSelector('.drawer:focus-within');
  await pressed(page, 'Escape');
  await page.waitForSelector('.tile:focus');
  await pressed(page, 'Space', 'ArrowRight');
  await page.keyboard.down('Shift');
  await pressed(page, 'ArrowRight', 'Space');
  await page.keyboard.up('Shift');
  await page.waitForSelector('::-p-text(3 items selected)');
  // Rows that are taken away one after another hand the focus on.
  await focusOn(page, '.pick-row .icon-button');
  await pressed(page, 'Enter');
  await page.waitForSelector('::-p-text(2 items selected)');
  await page.waitForSelector('.pick-row :focus');
});

test('copies are picked by keyboard, and one Tab stop leads past the other groups', async () => {
  const page = await openInventory(shellWith(300));
  await page.waitForSelector('.group-row');
  await focusOn(page, '.group-row .row-press');
  await pressed(page, 'ArrowDown', 'ArrowUp', 'Enter');
  await page.waitForSelector('.copy-row');
  // Past the group's own "Select all".
  await pressed(page, 'Tab', 'Tab', 'Space', 'ArrowDown', 'Space');
  await page.waitForSelector('::-p-text(2 items selected)');
  await pressed(page, 'Tab', 'Tab', 'Tab');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Refresh');
});

test('a list by price says how much has no price yet, and that it is old once all have one', async () => {
  const shell = shellWith(300);
  const valuation = valuationOf([]);
  const status = { ...valuation.status, fillQueued: 200, fillTotal: 200 };
  const list = { ...pageOf(manyHoldings(300), 100), unpricedKinds: 312 };
  shell.answer({
    'inventory.page': ({ sort }) => (sort === 'price' ? list : { ...list, unpricedKinds: 0 }),
    'portfolio.valuation': () => ({ ...valuation, valued: false, status }),
  });
  const page = await openInventory(shell);
  await click(page, '::-p-aria(Tiles)');
  await selectOption(page, '[aria-label="Sort items by"]', 'price');
  await page.waitForSelector('.list-head ::-p-text(200 kinds not priced yet)');
  expect(await seriousFaults(page)).toEqual([]);
  shell.answer({ 'portfolio.valuation': () => valuation });
  shell.notify('market', 'market');
  await page.waitForSelector('.list-head ::-p-text(Out of date)');
  // What could not be read has no price for hours.
  shell.answer({ 'inventory.page': () => ({ ...list, unpricedKinds: 2 }) });
  await click(page, '.list-head ::-p-text(Out of date)');
  await page.waitForSelector('.list-head ::-p-text(2 kinds not priced yet)');
  expect(await page.$('.list-head ::-p-text(Out of date)')).toBeNull();
});

test('a list that began empty fills by itself, and rests once it is used', async () => {
  const shell = shellWith(0);
  const page = await openInventory(shell);
  await click(page, '::-p-aria(Tiles)');
  await page.waitForSelector('.tile-viewport ::-p-text(No items observed yet)');
  await click(page, '::-p-aria(Grouped)');
  await page.waitForSelector('::-p-text(No items observed yet)');
  shell.answer(engineHolding(manyHoldings(20), [unit]));
  shell.notify('north_desk', 'gc-inventory');
  await page.waitForSelector('.group-row');
  await click(page, '.group-row');
  const asked = shell.sent('inventory.groups').length;
  shell.notify('north_desk', 'gc-casket');
  await new Promise((later) => setTimeout(later, 600));
  expect(shell.sent('inventory.groups')).toHaveLength(asked);
});

test('a name that is being changed leaves the keys to the search when the trader goes there', async () => {
  const shell = shellWith(300);
  shell.answer(engineHolding([item, ...manyHoldings(300)], [unit]));
  const page = await openInventory(shell);
  await click(page, '::-p-text(Tiles)');
  await click(page, '.tile ::-p-text(Redline reserve)');
  await click(page, '::-p-aria(Rename Redline reserve)');
  await page.waitForSelector('[aria-label="New name"]:focus');
  await click(page, '[aria-label="Filter inventory"]');
  await page.keyboard.type('fn');
  await pressed(page, 'Enter');
  await page.waitForSelector('.chip');
  await page.keyboard.type('st');
  const typedIn = (label: string) =>
    page.$eval(`input[aria-label="${label}"]`, ({ value }) => value);
  expect(await typedIn('New name')).toBe('Redline reserve');
  expect(await typedIn('Filter inventory')).toBe('st');
});

test('a storage unit takes a new name, and shows what it holds', async () => {
  const shell = shellWith(300);
  shell.answer(engineHolding([item, ...manyHoldings(300)], [unit]));
  const page = await openInventory(shell);
  await click(page, '::-p-text(Tiles)');
  await click(page, '.tile ::-p-text(Redline reserve)');
  await click(page, '::-p-aria(Rename Redline reserve)');
  await page.waitForSelector('[aria-label="New name"]:focus');
  await pressed(page, 'End');
  await page.keyboard.type(' 2 ');
  shell.fail('storage.rename', 'A storage unit name cannot contain control characters', 1);
  await pressed(page, 'Enter');
  await page.waitForSelector('::-p-text(cannot contain control characters)');
  // What was typed is still there to be mended.
  await pressed(page, 'Enter');
  await page.waitForSelector('::-p-text(Steam shows “Redline reserve 2”)');
  await page.waitForSelector('.tile ::-p-text(Redline reserve 2)');
  await page.waitForSelector('[aria-label="Rename Redline reserve 2"]:focus');
  expect(await seriousFaults(page)).toEqual([]);
  await click(page, '::-p-text(Show items in storage unit)');
  await page.waitForSelector('.chip ::-p-text(Storage unit: Redline reserve 2)');
  expect(shell.sent('inventory.page').at(-1)?.filter).toMatchObject({ casketId: 'unit-1' });
});
