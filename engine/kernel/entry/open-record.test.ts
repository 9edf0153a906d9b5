/*
 * Opens real record files in a temporary folder and checks what is left on disk and what the
 * person is told. Before each test a sound record with one account is written and closed; the test
 * then changes the files around it and calls `openTradingRecord`, whose last argument says that
 * damage was met earlier. The clock passed in doubles as the place where a full disk is played,
 * since the code under test calls it as it goes.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TradingDatabase } from '#engine/db/database.ts';
import { noon } from '#engine/db/testing.ts';
import { openTradingRecord } from './open-record.ts';

let folder: string;
let path: string;
let news: string[];
let database: TradingDatabase;

const tell = { opening() {}, news: (_title: string, text: string) => news.push(text) };

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-open-'));
  path = join(folder, 'trading.sqlite');
  news = [];
  database = new TradingDatabase(path, () => noon);
  database.addAccount('anna', '76561198000000001', 'Anna', noon);
  database.close();
});

afterEach(() => {
  database.close();
  rmSync(folder, { recursive: true });
});

test('a record that was found damaged at work opens as it is while it cannot be copied', async () => {
  // The disk is full for as long as there is a copy.
  const now = () => {
    if (!existsSync(`${path}.saved.partial`)) return noon;
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  };
  // The file is sound, so only `true` sends it to the rescue. When that fails, this opening has
  // met no damage itself, and so the record is opened as it is. Once the partial copy is gone, the
  // clock works again.
  database = await openTradingRecord(path, now, tell, true);
  expect(database.listAccounts()).toHaveLength(1);
  expect(news).toEqual([expect.stringContaining('could not be copied: The disk is full')]);
  expect(readdirSync(folder).filter((name) => /saved|damaged/.test(name))).toEqual([]);
});

test('on a full disk old backups make room for the files that an open record needs', async () => {
  const backups = join(folder, 'backups');
  mkdirSync(backups);
  const names = ['trading-v30-2026-01-01.sqlite', 'trading-v31-2026-02-01.sqlite'];
  for (const name of names) writeFileSync(join(backups, name), '');
  // Asked first before anything is opened.
  let asked = 0;
  const now = () => {
    asked += 1;
    // The first call comes before `makingRoom` is entered, where a failure would refuse the
    // record. Later calls fail only while both backups are there, so deleting the older one is
    // enough.
    if (asked === 1 || readdirSync(backups).length < 2) return noon;
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  };
  database = await openTradingRecord(path, now, tell, false);
  expect(readdirSync(backups)).toEqual(names.slice(1));
});

test('a record that has gone is told, where an older copy of it is left', async () => {
  rmSync(path);
  database = await openTradingRecord(path, () => noon, tell, false);
  database.close();
  expect(news).toEqual([]);
  mkdirSync(join(folder, 'backups'));
  writeFileSync(join(folder, 'backups', 'trading-v37-2026-01-01.sqlite'), '');
  // A file of zero bytes counts as no record, just as a missing one does. The first opening told
  // nothing because there was no backup to name.
  writeFileSync(path, '');
  database = await openTradingRecord(path, () => noon, tell, false);
  expect(news).toEqual([expect.stringContaining('kept as trading-v37-2026-01-01.sqlite')]);
});

test('a copy that was put back opens also after its first start was cut off', async () => {
  // A copy has no log. What it held before a change stands in a journal until the change is whole.
  const changing = new SqliteDatabase(path);
  // With so small a cache, SQLite writes changed pages to the file before the commit, so the file
  // alone is half changed and the journal holds what is needed to go back.
  for (const setting of ['journal_mode = DELETE', 'cache_size = 1']) changing.pragma(setting);
  changing.exec('BEGIN; DELETE FROM account; CREATE TABLE half AS SELECT * FROM sqlite_schema');
  const killed = join(folder, 'killed.sqlite');
  // Copied while the transaction is still open, the pair is what a killed process would leave.
  for (const part of ['', '-journal']) copyFileSync(path + part, killed + part);
  changing.close();
  database = await openTradingRecord(killed, () => noon, tell, false);
  expect(database.listAccounts()).toHaveLength(1);
});

test('of the damaged files the newest two stay', async () => {
  for (const hour of ['12', '13', '14']) {
    const now = () => `2026-03-02T${hour}:00:00.000Z`;
    database = await openTradingRecord(path, now, tell, true);
    database.close();
  }
  // The third rescue drops the file of 12:00. In the names, the colons and the dot of the time
  // become dashes.
  expect(readdirSync(folder).filter((name) => /damaged.*Z$/.test(name))).toEqual([
    'trading.sqlite.damaged-2026-03-02T13-00-00-000Z',
    'trading.sqlite.damaged-2026-03-02T14-00-00-000Z',
  ]);
});

test('a rescue that was cut off gives its room back, and one that was finished later is told', async () => {
  writeFileSync(`${path}.saved.partial`, 'half of it');
  database = await openTradingRecord(path, () => noon, tell, false);
  expect(readdirSync(folder).filter((name) => /partial/.test(name))).toEqual([]);
  database.close();
  expect(news).toEqual([]);
  // A whole database under this name stands for a rescue that finished its copy but did not put it
  // in place; the next opening takes it over.
  database = new TradingDatabase(`${path}.saved`, () => noon);
  database.close();
  database = await openTradingRecord(path, () => noon, tell, false);
  expect(news).toEqual([expect.stringMatching(/^What could be read was saved/)]);
});
