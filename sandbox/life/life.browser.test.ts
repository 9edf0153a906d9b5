/*
 * Drives the built sandbox desk through one whole sale in a real page: it signs in, picks an item
 * that can be sold, lists it below the first ask of its order book, and waits until the sandbox
 * market calls it sold and the account tab shows the new balance. Commands go through the page,
 * while `act` asks the sandbox itself for the book and the market, so the desk's display is
 * checked against a second source.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { formatAmount } from '#renderer/lib/money/format.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page } from '#shared/answers/page.ts';
import { act } from '../desk/door.ts';
import { invoke, openDesk } from '../desk/open-desk.ts';
import { signIn } from '../desk/sign-in.ts';

const accountId = 'quinn';

test('what is listed at a good price is confirmed and sold by itself, and the wallet shows it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-life-'));
  const program = resolve('dist/sandbox/sandbox-desk.js');
  const desk = await openDesk(folder, program, { alive: true });
  onTestFinished(async () => {
    // The process has to end before its folder is removed, or it could still be writing there.
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const { page } = desk;
  await signIn(page, accountId);

  const skin = async () => {
    const filter = { location: 'MAIN' };
    const command = { type: 'inventory.page', accountIds: [accountId], pageSize: 250, filter };
    const { rows = [] } = await invoke<Page<Named<InventoryRow>>>(page, command);
    return rows.find(
      (row) =>
        row.paintWear &&
        row.marketHashName &&
        !row.tradableAfter &&
        !row.cannotTrade &&
        !row.steamListed,
    );
  };
  await expect.poll(skin).toBeDefined();
  const { localId, assetId, marketHashName = '' } = (await skin()) ?? {};
  const [[askCents] = [0]] = (await act(folder, 'book', marketHashName ?? ''))?.asks ?? [];
  // Asks for 80 percent of the first ask, rounded to whole cents: 1000 becomes 800.
  const members = [{ accountId, localId, priceReceiveCents: Math.round(askCents * 0.8) }];
  await invoke(page, { type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });

  const market = () => act(folder, 'market', accountId);
  await expect
    .poll(async () => (await market()).listings.find((one) => one.assetId === assetId)?.state)
    .toBe('sold');
  const walletIsShown = async () => {
    // The balance is read anew at each poll, so a later change to the wallet cannot leave the test
    // waiting for an outdated amount.
    const { balanceCents } = (await market()).wallet;
    const shown = await page.$eval('.account-tab[aria-selected=true]', (tab) => tab.textContent);
    return shown?.includes(formatAmount(balanceCents, 'USD'));
  };
  await expect.poll(walletIsShown).toBe(true);
});
