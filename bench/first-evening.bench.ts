import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import items from '#catalogue/maker/items/items.tsv?raw';
import { parseItemTable } from '#catalogue/maker/table.ts';
import { partsOf } from '#renderer/lib/parts.ts';
import { pressKey } from '#renderer/testing/stage.ts';
import { act } from '#sandbox/desk/door.ts';
import { invoke, openDesk, shows } from '#sandbox/desk/open-desk.ts';
import { signIn } from '#sandbox/desk/sign-in.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { Belongings } from '#sandbox/steam/belongings.ts';
import { newWorldState } from '#sandbox/world.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import type { DesktopCommand } from '#shared/commands/types.ts';
import { percentile, print } from './figures.ts';
import { putLargeRecord, withDesk } from './large-desk.ts';
import { waitOf } from './wait-of.ts';

// A trader's first evening: he lists one item, closes the desk, opens it again and lists 2,000 in one
// press. His record was next to empty when it was last closed, and has to answer while it grows as one
// of 200,000 items does.

const LIMIT_MS = 1000;
const USD = 1;
const READS = 25;
const TRADERS = ['anna', 'ben', 'carl'];
const STORED = 1000;

/** Gives each of them a thousand items in storage, and 667 skins or so that can be sold at once. */
function putTraders(folder: string): void {
  const belongings = new Belongings(parseItemTable(items), Date.now());
  const traders = TRADERS.map((name, index) =>
    steamAccount(name, index + 1, {
      guard: [],
      items: belongings.of({
        inventory: { weapon: 800 },
        units: { Cases: { case: STORED } },
      }),
    }),
  );
  writeFileSync(join(folder, 'sandbox-world.json'), JSON.stringify(newWorldState(traders)));
}

/** The skins in their inventories that nothing keeps from being listed. */
async function skinsToSell(
  page: Page,
  accountIds: string[],
  most: number,
): Promise<InventoryRow[]> {
  const skins: InventoryRow[] = [];
  const filter = { location: 'MAIN', tradableOnly: true, maxWear: 1 };
  for (let cursor: string | null = null; skins.length < most; ) {
    const command = { type: 'inventory.page', accountIds, filter, pageSize: 250 };
    const read: RowsPage<InventoryRow> = await invoke(page, {
      ...command,
      ...(cursor && { cursor }),
    });
    skins.push(...read.rows.filter(({ steamListed }) => !steamListed));
    cursor = read.nextCursor;
    if (!cursor) break;
  }
  return skins.slice(0, most);
}

/** Sends what the window does at a press on "List", a thousand items in each command. */
async function list(page: Page, accountIds: string[], count: number): Promise<void> {
  const skins = await skinsToSell(page, accountIds, count);
  const members = skins.map(({ accountId, localId }) => ({
    accountId,
    localId,
    priceReceiveCents: 500,
    currency: USD,
  }));
  for (const part of partsOf(members, 1000)) {
    const command = { type: 'command.submit', commandId: randomUUID(), kind: 'LIST' };
    await invoke(page, { ...command, members: part, oneByOne: true });
  }
}

async function listOneItem(folder: string): Promise<void> {
  putTraders(folder);
  const { page, close } = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  try {
    await signInAndList(page, folder);
  } finally {
    await close();
  }
}

async function signInAndList(page: Page, folder: string): Promise<void> {
  for (const name of TRADERS) {
    await signIn(page, name);
    // Steam lets only so many wait for a phone, and nobody holds one here.
    await act(folder, 'setConfirms', name, { listings: false });
  }
  const hasRows = (command: DesktopCommand, least: number) =>
    page.waitForFunction(
      async (sent, wanted) => {
        const answer = (await window.trading?.invoke?.(sent)) as RowsPage<unknown>;
        return answer.total?.rows >= wanted;
      },
      { polling: 250 },
      command,
      least,
    );
  const accountIds = TRADERS;
  const stored = { location: 'CASKET' } as const;
  await hasRows({ type: 'inventory.page', accountIds, filter: stored }, TRADERS.length * STORED);
  await list(page, accountIds, 1);
  await hasRows({ type: 'listings.page', accountIds }, 1);
}

async function timesOf(page: Page, command: DesktopCommand): Promise<number[]> {
  return page.evaluate(
    async (sent, reads) => {
      const times: number[] = [];
      for (let read = 0; read < reads; read += 1) {
        const began = performance.now();
        await window.trading?.invoke?.(sent);
        times.push(performance.now() - began);
      }
      return times;
    },
    command,
    READS,
  );
}

function printWaits(what: string, waits: readonly number[]): void {
  const [median, worst] = [percentile(waits, 0.5), percentile(waits, 1)];
  print(
    `  ${what.padEnd(28)} ${median.toFixed(0)} ms; at worst ${worst.toFixed(0)} ms`,
    worst >= LIMIT_MS && `take less than ${LIMIT_MS} ms`,
  );
}

async function measureBulk(page: Page, accountIds: string[]): Promise<void> {
  await list(page, accountIds, 2000);
  await pressKey(page, '.work');
  await shows(page, '.command:has(header .button) ~ .command header .button');
  printWaits('read of open work', await timesOf(page, { type: 'work.open', accountIds }));
  printWaits('first page of listings', await timesOf(page, { type: 'listings.page', accountIds }));
  const stops: number[] = [];
  for (const id of ['one', 'other']) {
    // They may change their places.
    await page.$eval(
      '.command header .button',
      (button, id) => button.closest('.command')?.setAttribute('id', id),
      id,
    );
    // The button goes as its command is said to be stopped, and so may the command, of which nothing was sent.
    const stopped = `body:not(:has(#${id} header .button))`;
    stops.push(await waitOf(page, stopped, () => pressKey(page, `#${id} header .button`)));
  }
  printWaits('"Remove all queued"', stops);
}

console.log('first evening');
await withDesk('sandbox-desk', ({ page }) => measureBulk(page, TRADERS), listOneItem);
console.log('200,000 items');
// A third of their skins is for sale or has work already.
const longAtIt = ['trader0', 'trader1', 'trader2', 'trader3', 'trader4'];
await withDesk('quiet-desk', ({ page }) => measureBulk(page, longAtIt), putLargeRecord);
