import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, focusOn, pressKey, selectOption } from '#renderer/testing/stage.ts';
import type { InventoryRow, StorageUnitRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import type { OpenWorkRow } from '#shared/answers/work.ts';
import { patiently } from '#shared/testing.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-acting-'));
const accountIds = ['finn', 'quinn'];
let desk: OpenDesk;
let page: Page;
/** Finn's skins that nothing keeps from being stored, sold or traded. */
let skins: InventoryRow[] = [];
let unit: StorageUnitRow | undefined;

async function read<Row>(type: string, fields: object): Promise<Row[]> {
  return (await invoke<RowsPage<Row>>(page, { type, pageSize: 250, ...fields })).rows ?? [];
}

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  for (const accountId of accountIds) await signIn(page, accountId);
  const finn = { accountIds: ['finn'] };
  await vi.waitUntil(async () => {
    const rows = await read<InventoryRow>('inventory.page', {
      ...finn,
      filter: { location: 'MAIN' },
    });
    // What has no finish is not told apart by its pattern, be it a knife with a float.
    skins = rows.filter(
      (row) =>
        row.unitKind === 'individual' &&
        row.paintWear &&
        !row.tradableAfter &&
        !row.tradeProtectedUntil &&
        !row.cannotTrade,
    );
    unit = (await read<StorageUnitRow>('storage.page', finn)).find(
      ({ label }) => label === 'Crafts',
    );
    return skins.length > 0 && unit?.complete;
  }, patiently);
  await click(page, '.account-tab ::-p-text(All accounts)');
  await openSection(page, 'Inventory');
  await click(page, '::-p-aria(Tiles)');
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Has both sides read their offers, which the engine would do only twice a minute. The history
 * that follows is rationed, and is not waited for. Answers whether every offer is accepted.
 */
async function syncedOffers(): Promise<boolean> {
  for (const accountId of accountIds) {
    invoke(page, { type: 'trades.sync', accountId }).catch(() => {});
  }
  const { rows } = await invoke<{ rows: OpenWorkRow[] }>(page, { type: 'work.open', accountIds });
  return !rows.some(({ memberState }) => ['AWAITING_CONFIRMATION', 'ACTIVE'].includes(memberState));
}

const HANDS = {
  mouse: {
    press: (selector: string) => click(page, selector),
    choose: (selector: string, value: string) => selectOption(page, selector, value),
  },
  keyboard: {
    press: (selector: string) => pressKey(page, selector, 'Space'),
    async choose(selector: string, value: string) {
      await focusOn(page, selector);
      await page.keyboard.press('Home');
      while ((await page.$eval(selector, (it) => (it as HTMLSelectElement).value)) !== value) {
        await page.keyboard.press('ArrowDown');
      }
    },
  },
};

describe.each(['mouse', 'keyboard'] as const)('by %s', (hand) => {
  const { press, choose } = HANDS[hand];

  /** Takes a skin and narrows the page to its pattern. Its float tells it from all others. */
  async function nextSkin() {
    const skin = skins.pop();
    if (!skin) throw new Error('Finn has no skin left.');
    await focusOn(page, '[aria-label="Filter inventory"]');
    await page.keyboard.press('Backspace');
    await page.keyboard.type(`seed ${skin.paintSeed}`);
    await shows(page, `[role=option][aria-selected=true] ::-p-text(${skin.paintSeed})`);
    await page.keyboard.press('Enter');
    const tile = `::-p-xpath(//*[@class="tile"][contains(., "${skin.paintWear?.toFixed(5)}")])`;
    const filter = { paintSeed: skin.paintSeed };
    const onRecord = async () =>
      (await read<InventoryRow>('inventory.page', { accountIds, filter })).filter(
        ({ paintWear }) => paintWear === skin.paintWear,
      );
    return {
      assetId: skin.assetId ?? '',
      async open(tab: string) {
        await press(tile);
        await press(`.action-tabs [role=tab]::-p-text(${tab})`);
      },
      /** Waits for the record, and then for the titles of the tile's badges after "Refresh". */
      async endsAs(row: Partial<InventoryRow>, badges: string[]) {
        await expect.poll(onRecord).toMatchObject([row]);
        await press('.list-foot .button:not([aria-disabled])');
        const titles = () =>
          page
            .$eval(tile, (it) =>
              [...it.querySelectorAll('.tile-badge:not([data-corner=lock]), .tile-busy')].map(
                (badge) => badge.getAttribute('title'),
              ),
            )
            .catch(() => null);
        await expect.poll(titles).toEqual(badges);
      },
    };
  }

  async function send(words: string, notice: string): Promise<void> {
    await press(`.action-detail .button:not([aria-disabled])::-p-text(${words})`);
    await shows(page, `.notice ::-p-text(${notice})`);
  }

  const chooseUnit = () => choose('[aria-label="Destination finn"]', unit?.casketId ?? '');

  test('an item is stored, retrieved and transferred', async () => {
    const skin = await nextSkin();
    await skin.open('Store');
    await chooseUnit();
    await send('Store 1 item', 'Storing 1 item');
    await skin.endsAs({ casketId: unit?.casketId }, ['In Crafts', 'finn']);

    await skin.open('Retrieve');
    await send('Retrieve 1 item', 'Retrieving 1 item');
    await skin.endsAs({ location: 'MAIN' }, ['finn']);

    await skin.open('Transfer');
    await choose('[aria-label="Destination account"]', 'quinn');
    await send('Transfer 1 item', 'Transferring 1 item');
    await shows(page, '.waiting-pill');
    for (const { id } of await act(folder, 'offers', 'finn')) {
      // Those of an earlier transfer wait for nothing.
      await act(folder, 'confirmOffer', id).catch(() => {});
    }
    await expect.poll(syncedOffers).toBe(true);
    await skin.endsAs({ accountId: 'quinn', location: 'MAIN' }, ['quinn']);
    await page.waitForSelector('.waiting-pill', { hidden: true });
  });

  test('a listing is taken straight into storage', async () => {
    const skin = await nextSkin();
    await act(folder, 'listElsewhere', 'finn', { assetId: skin.assetId, priceCents: 1234 });
    await invoke(page, { type: 'market.sync', accountId: 'finn' });
    await skin.endsAs({ steamListed: 1 }, ['Listed on Steam', 'finn']);
    await skin.open('Delist to storage');
    await chooseUnit();
    await send('Delist 1 item to storage', 'Delisting 1 item');
    await skin.endsAs({ casketId: unit?.casketId, steamListed: 0 }, ['In Crafts', 'finn']);
  });
});
