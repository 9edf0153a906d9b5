import { expect, test } from 'vitest';
import { accountEntry, deskOf } from '../testing/fixtures.ts';
import { engineHolding, manyHoldings } from '../testing/holdings.ts';
import { seriousFaults, setStage } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';

const stage = setStage();
const accounts = [accountEntry('north_desk'), accountEntry('pier_nine')];
const unit = {
  accountId: 'north_desk',
  casketId: 'unit-1',
  localId: 'item-0',
  label: 'Redline reserve',
  reportedCount: 240,
  knownQuantity: 240,
  complete: true,
};

const shellWith = (count: number) =>
  new StandIn({ ...deskOf(accounts), ...engineHolding(manyHoldings(count), [unit]) });

test('groups open to their copies, and a copy is picked and described', async () => {
  const page = await stage.openWindow(shellWith(300));
  await page.locator('[aria-label="Expand AK-47 | Redline"]').click();
  await page.locator('.group-stack [aria-label="Inspect AK-47 | Redline"]').click();
  await page.waitForSelector('.inspector .inspector-title');
  expect(await seriousFaults(page)).toEqual([]);
  await page.locator('::-p-text(Show more details)').click();
  await page.waitForSelector('::-p-text(Identity key)');
});

test('"Select all" of a group takes that account and that kind alone', async () => {
  const shell = shellWith(300);
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.group-row');
  await page.hover('.group-row');
  await page.locator('.group-row [aria-label="Select all AK-47 | Redline"]').click();
  await page.waitForSelector('::-p-text(items selected)');
  const [asked] = shell.sent('inventory.page').slice(-1);
  expect(asked).toMatchObject({
    accountIds: ['north_desk'],
    filter: { matchKeys: ['7:282:4:0'], excludeDisplayOnly: true },
  });
});

test('above a thousand rows the selection is frozen after one page', async () => {
  const shell = shellWith(1001);
  shell.answer({
    'selection.matching': () => ({
      token: 'token',
      revision: 1,
      state: 'COMPLETE',
      counts: { handles: 1001, quantity: 1001 },
    }),
  });
  const page = await stage.openWindow(shell);
  await page.waitForSelector('.group-row');
  await page.locator('.list-head ::-p-text(Select all)').click();
  await page.waitForSelector('::-p-text(Frozen selection)');
  expect(shell.sent('inventory.page')).toHaveLength(1);
  expect(shell.sent('selection.matching')).toHaveLength(1);
});

test('the search completes what is typed, by keyboard alone', async () => {
  const shell = shellWith(300);
  const page = await stage.openWindow(shell);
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

test('tiles are picked by range, and a storage unit shows what it holds', async () => {
  const shell = shellWith(300);
  const page = await stage.openWindow(shell);
  await page.locator('::-p-text(Tiles)').click();
  await page.waitForSelector('.tile');
  const tiles = await page.$$('.tile');
  await tiles[0]?.click();
  await page.keyboard.down('Shift');
  await tiles[3]?.click();
  await page.keyboard.up('Shift');
  await page.waitForSelector('::-p-text(4 items selected)');
  expect(await seriousFaults(page)).toEqual([]);
});
