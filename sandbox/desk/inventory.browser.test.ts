/*
 * Tests searching, sorting, renaming and selecting in the inventory on one desk that all three
 * tests share. They run in order and lean on one another: the first signs cora in and leaves
 * filters set, the second clears them and renames one of her units, the third adds finn beside
 * her. The helpers type into the search as a person would, and texts reads what the window shows
 * at that moment, so the tests wait for the list before they call it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, selectOption } from '#renderer/testing/stage.ts';
import { float, steamItem } from '../steam/items.ts';
import { act } from './door.ts';
import { type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-inventory-'));
let desk: OpenDesk;
let page: Page;

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'), { maker: false });
  page = desk.page;
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function pressWithControl(key: KeyInput): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}

async function search(text: string): Promise<void> {
  await pressWithControl('f');
  await page.keyboard.type(text);
}

/** Takes the first suggestion once it says what is meant. */
async function takeFirst(suggestion: string): Promise<void> {
  // Enter takes the selected option, so it is pressed once that option carries the expected text;
  // earlier it could take a suggestion for half a word.
  await shows(page, `[role=option][aria-selected=true] ::-p-text(${suggestion})`);
  await page.keyboard.press('Enter');
}

const texts = (selector: string) =>
  page.$$eval(selector, (elements) => elements.map(({ textContent }) => textContent));

test('a new trader finds the five most worn AK-47s kept in storage units', async () => {
  await signIn(page, 'cora', 'K3STR');
  await openSection(page, 'Inventory');
  // The list fills by itself while the desk looks into the new account.
  await page.waitForSelector('.group-row');
  // What lies in storage is there once the account's summary counts it.
  await shows(page, '.metrics ::-p-text(1,950)');
  await search('ak-47');
  await takeFirst('AK-47');
  await search('storage');
  await takeFirst('In storage');
  await click(page, '::-p-aria(Tiles)');
  await selectOption(page, '[aria-label="Sort items by"]', 'float');
  // The button names the order now in force, so pressing it turns ascending into descending.
  await click(page, '[aria-label^="Ascending"]');
  await page.waitForSelector('.list[aria-busy=false] .tile');
  await page.waitForFunction(() => {
    const [first, second] = [...document.querySelectorAll('.tile .sub')].map(
      (sub) => sub.lastChild,
    );
    // The tiles may still stand in the old order for a moment. With fewer than two tiles the
    // comparison meets NaN, which is never greater, and the wait goes on.
    return Number(first?.textContent) > Number(second?.textContent);
  });

  const floats = (await texts('.tile .sub :last-child')).slice(0, 5).map(Number);
  expect(floats).toHaveLength(5);
  // sort changes its array in place, so a copy is sorted; otherwise the list would be compared
  // with itself.
  expect(floats).toEqual([...floats].sort((one, other) => other - one));
  expect((await texts('.tile .name')).every((name) => name?.includes('AK-47'))).toBe(true);
  expect(await page.$$('.tile:not(:has([title^="In "]))')).toHaveLength(0);
});

test('a storage unit gets a new name, and Steam shows it', async () => {
  await click(page, '::-p-text(Reset filters)');
  await search('storage unit');
  await click(page, '[role=option] ::-p-text(Storage Unit)');
  await click(page, '.tile ::-p-text(Capsules)');
  await click(page, '::-p-aria(Rename Capsules)');
  await page.waitForSelector('[aria-label="New name"]:focus');
  // Selects the old name so that typing replaces it, which needs the field to have focus first.
  await pressWithControl('a');
  await page.keyboard.type('Capsules 2026');
  await page.keyboard.press('Enter');
  await shows(page, '::-p-text(Steam shows “Capsules 2026”)');
  await shows(page, '.tile ::-p-text(Capsules 2026)');

  await click(page, '::-p-text(Show items in storage unit)');
  await shows(page, '.chip ::-p-text(Storage unit: Capsules 2026)');
  await shows(page, '.list-head ::-p-text(250 records)');
});

test('"Select all" of a group takes its own copies, whatever else the search finds', async () => {
  const [caged, contractor] = [1343, 46];
  // Finn gets three Caged copies and one Contractor, cora one Caged. Selecting all of his group
  // must therefore give three, not the four Caged or the five SCAR-20s given in all.
  const given = Object.entries({ cora: [caged], finn: [caged, contractor, caged, caged] });
  const scars = given.flatMap(([owner, paints]) => paints.map((paint) => ({ owner, paint })));
  // The index runs from 0 to 4, so attribute 8 takes about 0.1, 0.3, 0.5, 0.7 and 0.9, and the
  // item ids differ in their last digit.
  for (const [index, { owner, paint }] of scars.entries()) {
    // Copies that share a wear would have it in the name of their group.
    const attributes = { 6: float(paint), 7: float(index), 8: float(0.1 + index / 5) };
    await act(folder, 'give', owner, steamItem(`4900000000${index}`, 38, { attributes }));
  }
  await signIn(page, 'finn');
  await shows(page, '.metrics ::-p-text(220)');
  await click(page, '.account-tab ::-p-text(All accounts)');
  await click(page, '::-p-aria(Grouped)');
  await search('scar-20');
  await takeFirst('SCAR-20');
  await page.locator('.list[aria-busy=false] [aria-label="Expand SCAR-20 | Caged"]').hover();
  await click(page, '[aria-label="Select all SCAR-20 | Caged"]');
  await shows(page, '::-p-text(3 items selected)');
  // A single entry means that no other group shows anything as picked.
  expect(await texts('.group-row .picked')).toEqual(['3 selected']);
});
