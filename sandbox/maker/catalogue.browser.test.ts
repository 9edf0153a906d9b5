/*
 * Runs the built sandbox desk in a real window and checks the names and pictures of all items of
 * three accounts, once with the maker's catalogue and once with the copy of the build. Each case
 * signs the accounts in, waits until the inventories are read, notes what is shown and closes the
 * desk. It then opens a desk on the same folder without the sandbox and expects the same names and
 * pictures, so they must come from what was kept.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AccessoryFields } from '#shared/answers/accessories.ts';
import type { CatalogueStatus, Named } from '#shared/answers/catalogue.ts';
import type { InventoryRow, StorageUnitRow } from '#shared/answers/inventory.ts';
import type { Page as Rows } from '#shared/answers/page.ts';
import { invoke, type OpenDesk, openDesk } from '../desk/open-desk.ts';
import { signIn } from '../desk/sign-in.ts';

const SANDBOX = resolve('dist/sandbox/sandbox-desk.js');
const accountIds = ['cora', 'finn', 'quinn'];

let folder: string;
let desk: OpenDesk | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-names-'));
});

afterEach(async () => {
  // The folder may be removed only after the process has ended, since a running desk still writes
  // to it. Without a desk both steps are skipped.
  desk?.process.kill('SIGTERM');
  await desk?.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function untilAllIsSeen(page: Page, maker: boolean): Promise<void> {
  // Has no limit of its own: if the twelve units are never complete, or the revision stays on the
  // wrong side of 0, the test's timeout ends it.
  for (;;) {
    const status = await invoke<CatalogueStatus>(page, { type: 'catalogue.status' });
    const units = await invoke<Rows<StorageUnitRow>>(page, { type: 'storage.page', accountIds });
    const isSeen = units.rows.length === 12 && units.rows.every(({ complete }) => complete);
    // The copy that comes with the desk is revision 0.
    if ((status.revision !== '0') === maker && isSeen) return;
    await sleep(100);
  }
}

type Item = Named<InventoryRow> & AccessoryFields;

async function itemsShown(page: Page): Promise<Item[]> {
  const items: Item[] = [];
  let cursor: string | null = null;
  do {
    const asked = { type: 'inventory.page', accountIds, pageSize: 250, sort: 'name' };
    const answer: Rows<Item> = await invoke(page, { ...asked, ...(cursor && { cursor }) });
    items.push(...answer.rows);
    cursor = answer.nextCursor;
  } while (cursor);
  return items;
}

/** The pictures that the window cannot draw. */
function brokenPictures(page: Page, urls: string[]): Promise<string[]> {
  // This function runs inside the window and sees no variables of the test, so the addresses are
  // passed as an argument. A failed decode is swallowed, because a width of 0 already marks the
  // picture as broken.
  return page.evaluate(async (all) => {
    const widths = await Promise.all(
      all.map(async (url) => {
        const picture = new Image();
        picture.src = url;
        await picture.decode().catch(() => {});
        return picture.naturalWidth;
      }),
    );
    return all.filter((_, position) => widths[position] === 0);
  }, urls);
}

const nameOf = ({ localId, name, accessories }: Item) => [
  localId,
  name,
  ...accessories.map((accessory) => accessory.name),
];

test.each([
  ['that the maker publishes', true],
  ['of the build, where the maker has no address yet', false],
])('every item has the name and picture %s, also without a network', async (_which, maker) => {
  desk = await openDesk(folder, SANDBOX, { maker });
  const { page } = desk;
  await signIn(page, 'cora', 'K3STR');
  for (const accountId of ['finn', 'quinn']) await signIn(page, accountId);
  await untilAllIsSeen(page, maker);
  const items = await itemsShown(page);
  expect(items.length).toBeGreaterThan(1000);
  expect(items.filter(({ unresolved }) => unresolved)).toEqual([]);
  // A missing address becomes 'none', which cannot be drawn, so it fails the picture check below
  // instead of slipping through.
  const pictures = items.flatMap(({ imageUrl, accessories }) => [
    imageUrl ?? 'none',
    ...accessories.map((accessory) => accessory.imageUrl ?? 'none'),
  ]);
  // Many items share a picture, and each is decoded once.
  const urls = [...new Set(pictures)];
  expect(await brokenPictures(page, urls)).toEqual([]);
  expect(await desk.close()).toBe(0);

  desk = await openDesk(folder);
  expect((await itemsShown(desk.page)).map(nameOf)).toEqual(items.map(nameOf));
  expect(await brokenPictures(desk.page, urls)).toEqual([]);
  // The copy of the build has the same names, so they alone do not show that the sync was kept.
  const { revision } = await invoke<CatalogueStatus>(desk.page, { type: 'catalogue.status' });
  expect(revision !== '0').toBe(maker);
});
