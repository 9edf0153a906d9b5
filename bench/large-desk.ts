import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type ItemType, parseItemTable } from '#catalogue/maker/table.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { type OpenDesk, openDesk } from '#sandbox/desk/open-desk.ts';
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

/** Opens one of the built desks on a folder of its own, for as long as it is measured. */
export async function withDesk(
  program: string,
  measure: (desk: OpenDesk, folder: string) => Promise<void>,
  prepare: (folder: string) => void = () => {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
  prepare(folder);
  const desk = await openDesk(folder, resolve(`dist/sandbox/${program}.js`));
  await measure(desk, folder);
  await desk.close();
  rmSync(folder, { recursive: true, maxRetries: 10 });
}
