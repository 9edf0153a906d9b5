import { copyFileSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { addAccount } from '../accounts.ts';
import { RecordConnection } from '../connection.ts';
import { openRecord } from '../schema/install.ts';
import { rowsOf } from '../testing.ts';
import { countOn, countStart, setAsideLogOfNewer } from './starts.ts';

const now = () => '2026-01-01T12:00:00.000Z';
let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'starts-'));
  path = join(folder, 'trading.sqlite');
});

afterEach(() => rmSync(folder, { recursive: true }));

/** Whether the record is taken for an earlier copy, and what is done once it is open. */
function start(work: (record: RecordConnection) => void = () => {}): boolean {
  const record = new RecordConnection(openRecord(path, now), now);
  try {
    const isCopy = countStart(record) !== undefined;
    work(record);
    return isCopy;
  } finally {
    record.close();
  }
}

test('a copy that was made while the desk ran is told once it takes the place of the record', () => {
  const copy = join(folder, 'copy');
  start((record) => {
    record.raw.prepare('VACUUM INTO ?').run(copy);
    countOn(record);
  });
  renameSync(copy, path);
  expect([start(), start()]).toEqual([true, false]);
});

const add = (record: RecordConnection, id: string) => void addAccount(record, id, id, id, now());

const PARTS = ['', '-wal', '-shm', '.starts'];

/** Starts on what a crash leaves of the files at the path, with another file in the record's place or not. */
function startAfterCrash(record: string) {
  const crashed = join(folder, 'crashed.sqlite');
  for (const part of PARTS) copyFileSync(part === '' ? record : path + part, crashed + part);
  const before = path;
  path = crashed;
  try {
    setAsideLogOfNewer(path);
    let accounts: unknown;
    const isCopy = start((record) => {
      accounts = rowsOf(record, 'SELECT id FROM account ORDER BY rowid');
    });
    return { isCopy, accounts };
  } finally {
    path = before;
  }
}

test('what a crash has left in the log goes on in the record, and not in an older copy', () => {
  const copy = join(folder, 'copy');
  start((record) => add(record, 'old'));
  copyFileSync(path, copy);
  start(countOn);
  start((record) => {
    for (let hour = 0; hour < 3; hour++) countOn(record);
    add(record, 'new');
    const whole = { isCopy: false, accounts: [{ id: 'old' }, { id: 'new' }] };
    expect(startAfterCrash(path)).toEqual(whole);
    expect(startAfterCrash(copy)).toEqual({ isCopy: true, accounts: [{ id: 'old' }] });
  });

  // The copy has its own log from now on, whose count is far ahead of the file's.
  copyFileSync(copy, path);
  const isCopy = start((record) => {
    add(record, 'later');
    const whole = { isCopy: false, accounts: [{ id: 'old' }, { id: 'later' }] };
    expect(startAfterCrash(path)).toEqual(whole);
  });
  expect(isCopy).toBe(true);
});

test('what is counted in a transaction that is taken back makes no copy of the record', () => {
  start((record) => {
    record.raw.exec('BEGIN');
    countOn(record);
    record.raw.exec('ROLLBACK');
  });
  expect(start()).toBe(false);
});

test.each(['', '\0\0\0', 'abc', '99999999999'])('a spoilt count %j is got over', (text) => {
  start();
  writeFileSync(`${path}.starts`, text);
  start();
  expect(start()).toBe(false);
});
