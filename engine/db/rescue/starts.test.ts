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

test.each([
  ['an older copy is not mixed with what', 'copy', ['old'], true],
  ['the record itself keeps what', 'record', ['old', 'new'], false],
])('after a crash, %s the log has left', (_what, file, names, isCopy) => {
  const add = (record: RecordConnection, id: string) => void addAccount(record, id, id, id, now());
  const copy = join(folder, 'copy');
  start((record) => add(record, 'old'));
  copyFileSync(path, copy);
  start(countOn);
  const crashed = join(folder, 'crashed.sqlite');
  start((record) => {
    for (let hour = 0; hour < 3; hour++) countOn(record);
    add(record, 'new');
    copyFileSync(file === 'copy' ? copy : path, crashed);
    for (const part of ['-wal', '-shm', '.starts']) copyFileSync(path + part, crashed + part);
  });
  path = crashed;
  setAsideLogOfNewer(path);
  const told: unknown[] = [];
  const isTold = start(
    (record) => void told.push(...rowsOf(record, 'SELECT id FROM account ORDER BY id DESC')),
  );
  expect([told, isTold]).toEqual([names.map((id) => ({ id })), isCopy]);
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
