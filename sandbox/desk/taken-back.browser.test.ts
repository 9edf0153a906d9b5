import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { click, pressKey } from '#renderer/testing/stage.ts';
import { OFFER } from '#sandbox/steam/trades/state.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-taken-back-'));
let desk: OpenDesk;
let page: Page;
const free: { accountId: string; localId: string }[] = [];

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  await click(page, '.account-tab ::-p-text(All accounts)');
  const filter = { location: 'MAIN' };
  const command = { type: 'inventory.page', accountIds: ['cora'], pageSize: 250, filter };
  while (free.length === 0) {
    const { rows } = await invoke<RowsPage<InventoryRow>>(page, command);
    const isFree = (row: InventoryRow) =>
      !row.tradableAfter && !row.tradeProtectedUntil && !row.cannotTrade && row.paintWear !== null;
    free.push(...rows.filter(isFree).map(({ localId }) => ({ accountId: 'cora', localId })));
  }
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('a transfer whose offer stands is removed in the panel', async () => {
  const between = { destinationAccountId: 'finn', accountIds: ['cora'] };
  await invoke(page, { type: 'transfer.refresh', ...between });
  const transfer = { destinationAccountId: 'finn', members: free.splice(0, 2) };
  await invoke(page, { type: 'transfer.submit', commandId: randomUUID(), ...transfer });
  await pressKey(page, '.work');
  await shows(page, '.work-line ::-p-text(On Steam, waiting for your phone confirmation)');
  await pressKey(page, '.command[aria-label^=Transferring] button::-p-text(Remove)');
  await expect
    .poll(async () => (await act(folder, 'offers', 'cora')).map(({ state }) => state))
    .toEqual([OFFER.cancelled]);
  await invoke(page, { type: 'transfer.refresh', ...between });
  await shows(page, '.command[aria-label="Transferred 0 of 2 items"]');
  await page.keyboard.press('Escape');
});

// Late in the file: Steam wants to be left alone for a minute then.
test('a listing that Steam has put off is removed in the panel', async () => {
  await act(folder, 'arrange', 'market-sell', 'limited');
  const members = free.splice(0, 1).map((item) => ({ ...item, priceReceiveCents: 1590 }));
  await invoke(page, { type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  await pressKey(page, '.work');
  await shows(page, '.work-line ::-p-text(Steam asked to slow down)');
  const listing = '.command[aria-label^=Listing]';
  await pressKey(page, `${listing} button::-p-text(Remove all queued)`);
  await page.waitForSelector(listing, { hidden: true });
});
