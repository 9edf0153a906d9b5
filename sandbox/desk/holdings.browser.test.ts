/*
 * Checks that the contents of storage units are known after signing in, and that a unit renamed in
 * the window keeps its name when the desk is closed and started again on the same folder. The
 * sign-in and the counts go through invoke, the renaming through presses in the window. A fresh
 * folder is made before the test and removed once the desk has ended.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, typeOver } from '#renderer/testing/stage.ts';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { Page as Rows } from '#shared/answers/page.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';

const PROGRAM = resolve('dist/sandbox/sandbox-desk.js');

let folder: string;
let desk: OpenDesk | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-holdings-'));
});

afterEach(async () => {
  desk?.process.kill('SIGTERM');
  await desk?.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** Cora's storage units, once the desk knows what lies in every one of them. */
async function unitsLookedInto(page: Page): Promise<StorageUnitRow[]> {
  for (;;) {
    const command = { type: 'storage.page', accountIds: ['cora'] };
    const { rows } = await invoke<Rows<StorageUnitRow>>(page, command);
    // An empty list would pass every() at once, so at least one row is asked for as well. The loop
    // has no time limit of its own.
    if (rows.length > 0 && rows.every(({ complete }) => complete)) return rows;
    await new Promise((later) => setTimeout(later, 100));
  }
}

async function openUnits(page: Page): Promise<void> {
  await openSection(page, 'Inventory');
  const filter = await page.waitForSelector('input[placeholder^="Filter"]');
  await filter?.click();
  // The line break is sent as the Enter key.
  await page.keyboard.type('tool\n');
  await click(page, '::-p-text(Storage Units)');
}

test('what lies in storage is there after the sign-in, and a new name outlives the desk', async () => {
  desk = await openDesk(folder, PROGRAM);
  let { page } = desk;
  const login = { type: 'auth.credentials', username: 'cora', password: 'cora-password' };
  const { sessionHandle } = await invoke<{ sessionHandle: string }>(page, login);
  await invoke(page, { type: 'auth.guard', sessionHandle, code: 'K3STR' });
  await invoke(page, { type: 'session.connect', accountId: 'cora' });

  const units = await unitsLookedInto(page);
  // Sorted by number, largest first, so the order in which the units arrive does not matter.
  expect(units.map((unit) => unit.knownQuantity).sort((one, other) => other - one)).toEqual([
    1000, 400, 250, 180, 120, 0,
  ]);

  await page.reload();
  await openUnits(page);
  await click(page, '::-p-text(Trade-ups)');
  await click(page, '::-p-aria(Rename Trade-ups)');
  await typeOver(page, '::-p-aria(New name)', 'Été 2026');
  await click(page, '::-p-aria(Save name)');
  // The button named after the new label shows that the renaming has arrived before the desk is
  // closed.
  await page.waitForSelector('::-p-aria(Rename Été 2026)');
  expect(await desk.close()).toBe(0);

  desk = await openDesk(folder, PROGRAM);
  page = desk.page;
  await openUnits(page);
  await shows(page, '::-p-text(Été 2026)');
  // Not only the record says so: the game does, too.
  await page.waitForFunction(
    async () => {
      // The function runs inside the page and cannot see the test's variables, so the command is
      // built here. A failed sync counts as an empty list and is tried again until seven entries
      // come back.
      const command = { type: 'storage.sync', accountId: 'cora' };
      const looks = await window.trading?.invoke?.(command).catch(() => []);
      return (looks as number[]).length === 7;
    },
    { polling: 250 },
  );
  expect((await unitsLookedInto(page)).map(({ label }) => label)).toContain('Été 2026');
});
