import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { type ItemType, parseItemTable } from '#catalogue/maker/table.ts';
import { RecordConnection } from '#engine/db/connection.ts';
import type { ItemRow } from '#engine/db/holdings/items.ts';
import { replaceUnits } from '#engine/db/holdings/units.ts';
import { insertObservation } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { type OpenDesk, openDesk } from '#sandbox/desk/open-desk.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import { buildLargeRecord } from './large-record.ts';

/** Makes the record's kinds those of real items, so that they have names to search for. */
function nameKinds({ raw }: RecordConnection): void {
  const table = parseItemTable(readFileSync('packages/catalogue/maker/items/items.tsv', 'utf8'));
  const rename = raw.prepare(`
    UPDATE item SET def_index = ?, paint_index = ? WHERE def_index = ? AND paint_index IS ?
  `);
  const ofType = (type: ItemType) => table.filter((row) => row.type === type && !row.isDefault);
  // The table goes weapon by weapon, and a trader holds skins of all of them.
  const skins = ofType('weapon')
    .filter((_, index) => index % 4 === 0)
    .values();
  const cases = ofType('case').values();
  const kinds = raw.prepare('SELECT DISTINCT def_index, paint_index FROM item').raw().all();
  // Upwards of all indexes in use first, so that no kind takes another's place.
  raw.exec('UPDATE item SET def_index = def_index + 1000000');
  for (const [definition, paint] of kinds as [number, number | null][]) {
    const { value } = (paint === null ? cases : skins).next();
    if (value) rename.run(value.definitionIndex, value.kitIndex, definition + 1_000_000, paint);
  }
}

/** Gives the desk of a folder ten accounts with 200,000 items of real kinds. */
export function putLargeRecord(folder: string): void {
  const { record, close } = buildLargeRecord();
  nameKinds(record);
  record.raw.prepare('VACUUM INTO ?').run(join(folder, 'trading.sqlite'));
  close();
}

/** The same record, to be written to as the desk's engine does. */
export function openWalks(folder: string) {
  const now = () => new Date().toISOString();
  const record = new RecordConnection(new SqliteDatabase(join(folder, 'trading.sqlite')), now);
  record.raw.pragma('synchronous = OFF');
  const inMain = record.raw.prepare<[string], ItemRow>(
    "SELECT * FROM item WHERE account_id = ? AND location = 'MAIN'",
  );
  const accountIds = record.raw.prepare<[], string>('SELECT id FROM account').pluck().all();
  const shown = accountIds.map((accountId) => ({
    accountId,
    items: inMain.all(accountId).map(asShown),
  }));
  return {
    /** Reads the main inventory of each account, and finds what lay there before. */
    walkAll() {
      for (const { accountId, items } of shown) {
        const read = insertObservation(record, {
          accountId,
          surface: 'gc-inventory',
          startedAt: now(),
          finishedAt: now(),
          complete: true,
        });
        replaceUnits(record, accountId, 'MAIN', null, items, read, true);
      }
    },
    /** All that a read notices when a unit has changed. */
    change: (accountId: string) => touch(record, accountId, 'item'),
    close: () => record.close(),
  };
}

/** A stored unit as the game coordinator shows it. */
function asShown(row: ItemRow): GcItem {
  const { v: _, ...attributes } = JSON.parse(row.attributes_json) as Record<string, number>;
  return {
    id: String(row.asset_id),
    defIndex: row.def_index,
    quality: row.quality,
    quantity: row.quantity,
    ...(row.paint_index !== null && { paintIndex: row.paint_index }),
    ...(row.paint_wear !== null && { paintWear: row.paint_wear }),
    ...(row.paint_seed !== null && { paintSeed: row.paint_seed }),
    attributes: Object.entries(attributes).map(([defIndex, value]) => ({
      defIndex: Number(defIndex),
      value,
    })),
  };
}

/** Opens one of the built desks on a folder of its own, for as long as it is measured. */
export async function withDesk(
  program: string,
  measure: (desk: OpenDesk, folder: string) => Promise<void>,
  prepare: (folder: string) => unknown = () => {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
  await prepare(folder);
  const desk = await openDesk(folder, resolve(`dist/sandbox/${program}.js`));
  try {
    await measure(desk, folder);
  } finally {
    await desk.close();
    rmSync(folder, { recursive: true, maxRetries: 10 });
  }
}
