/*
 * Takes the generated inventories of the three traders through the engine's own record and checks
 * that each row can be named and pictured. Items are turned into the engine's units, stored, read
 * back page by page and enriched from the catalogue, so a gap in any of these steps shows up as an
 * unnamed row.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { parseItemTable } from '#catalogue/maker/table.ts';
import { nameAccessory } from '#catalogue/naming/accessories.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import { allItems } from '#catalogue/testing.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import { openTestRecord, putAccount, putObservation } from '#engine/db/testing.ts';
import { holdingAccessories } from '#engine/read/queries/inventory/accessories.ts';
import { pageInventory } from '#engine/read/queries/inventory/pages.ts';
import { toGcItem } from '#engine/steam/gc/items.ts';
import { asShown } from '../steam/testing.ts';
import { threeTraders } from '../steam/traders.ts';

const table = new URL('../../packages/catalogue/maker/items/items.tsv', import.meta.url);

test('every item that the three traders own has its name and picture, its stickers too', () => {
  const record = openTestRecord();
  const items = allItems();
  const unnamed: unknown[] = [];
  let named = 0;
  for (const trader of threeTraders(parseItemTable(readFileSync(table, 'utf8')), new Date())) {
    const accountId = putAccount(record, trader.accountName);
    const observation = putObservation(record, accountId, 'gc-inventory');
    const units = asShown(trader.items).map(toGcItem);
    replaceUnits(record, accountId, 'MAIN', null, units, observation, true);
    let cursor: string | null = null;
    do {
      const page = pageInventory(
        record,
        { accountIds: [accountId], pageSize: 250, cursor },
        record.now(),
      );
      if (page.kind !== 'page') throw new Error('The record changed while it was read.');
      const localIds = page.rows.map(({ localId }) => localId);
      // Accessories are read apart from the rows, for the holdings of this page only, and are held
      // to the same check.
      const applied = holdingAccessories(record, { accountId, localIds });
      const rows = [
        ...page.rows.map((row) => enrich(items, row)),
        ...applied.flatMap(({ accessories }) =>
          accessories.map((accessory) => nameAccessory(items.catalogue, accessory)),
        ),
      ];
      // Gaps are collected instead of failing at the first, so that a failure lists all of them.
      unnamed.push(...rows.filter(({ name, imageUrl }) => !name || !imageUrl));
      named += rows.length;
      cursor = page.nextCursor;
    } while (cursor);
  }
  expect(unnamed).toEqual([]);
  // Without this count the test would also pass if the pages came back empty, as then nothing
  // could be unnamed.
  expect(named).toBeGreaterThan(3000);
});
