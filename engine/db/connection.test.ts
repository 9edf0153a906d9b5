import { copyFileSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { RecordConnection } from './connection.ts';
import { openRecord, openRecordToRead } from './schema/install.ts';
import { sql } from './sql.ts';
import { noon, openTestRecord, putAccount, rowsOf } from './testing.ts';

const names = sql`SELECT id FROM account`;

test('a transaction inside another is part of it, and what it wrote goes with it', () => {
  const record = openTestRecord();
  const work = () => {
    putAccount(record, 'anna');
    record.transaction(() => putAccount(record, 'ben'));
    throw new Error('no');
  };
  expect(() => record.transaction(work)).toThrow('no');
  expect(rowsOf(record, names)).toEqual([]);
  record.transaction(() => {
    expect(record.transaction(() => putAccount(record, 'anna'))).toBe('anna');
    expect(() =>
      record.transaction(() => {
        putAccount(record, 'ben');
        throw new Error('caught');
      }),
    ).toThrow('caught');
  });
  expect(rowsOf(record, names)).toEqual([{ id: 'anna' }, { id: 'ben' }]);
});

test('references are judged when the transaction ends', () => {
  const record = openTestRecord();
  const touch = sql`INSERT INTO surface_state (account_id, surface, revision) VALUES ('anna', 'item', 1)`;
  record.transaction(() => {
    record.statement(touch).run();
    putAccount(record, 'anna');
  });
  record.raw.exec('DELETE FROM account');
  expect(() => record.transaction(() => record.statement(touch).run())).toThrow(/FOREIGN KEY/);
  expect(record.raw.inTransaction).toBe(false);
});

test('nothing is written on its own after SQLite gave the transaction up', () => {
  const record = openTestRecord();
  const add = sql`INSERT INTO account VALUES ('b', '2', 'b', '', NULL, NULL, NULL, NULL, NULL)`;
  expect(() =>
    record.transaction(() => {
      putAccount(record, 'anna');
      record.raw.exec('ROLLBACK');
      record.statement(add).run();
    }),
  ).toThrow('The record has taken this transaction back');
  expect(rowsOf(record, names)).toEqual([]);
  record.transaction(() => record.statement(add).run());
  expect(rowsOf(record, names)).toHaveLength(1);
});

test('a change of the schema discards prepared statements', () => {
  const record = openTestRecord();
  const before = record.statement(names);
  expect(record.statement(names)).toBe(before);
  record.raw.exec('CREATE TABLE other (id)');
  expect(record.statement(names)).not.toBe(before);
});

test('a read leaves no transaction open, and ends none that it was part of', () => {
  const record = openTestRecord();
  const fails = () =>
    record.reading(() => {
      throw new Error('not found');
    });
  expect(fails).toThrow('not found');
  expect(record.raw.inTransaction).toBe(false);
  record.transaction(() => {
    expect(record.reading(() => 1)).toBe(1);
    expect(record.raw.inTransaction).toBe(true);
  });
});

test('a log that is left to others stays bounded also when nobody empties it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-log-'));
  const path = join(folder, 'trading.sqlite');
  const record = new RecordConnection(
    openRecord(path, () => noon),
    () => noon,
  );
  onTestFinished(() => {
    record.close();
    rmSync(folder, { recursive: true });
  });
  record.raw.exec('CREATE TABLE stuff (bytes)');
  record.leaveLogToOthers();
  const fill = sql`INSERT INTO stuff VALUES (zeroblob(30000000))`;
  for (let write = 0; write < 4; write += 1) record.statement(fill).run();
  expect(statSync(`${path}-wal`).size).toBeLessThan(100_000_000);
});

test('what a long read keeps in the log is copied out of it after that read, though nothing new came', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-log-'));
  const path = join(folder, 'trading.sqlite');
  const record = new RecordConnection(
    openRecord(path, () => noon),
    () => noon,
  );
  const [copier, reader] = [0, 1].map(
    () => new RecordConnection(openRecordToRead(path), () => noon),
  ) as [RecordConnection, RecordConnection];
  onTestFinished(() => {
    for (const connection of [copier, reader, record]) connection.close();
    rmSync(folder, { recursive: true });
  });
  const copied = () => {
    copier.emptyLog();
    const alone = join(folder, 'alone.sqlite');
    copyFileSync(path, alone);
    const raw = openRecordToRead(alone);
    const ids = raw.prepare(names).pluck().all();
    raw.close();
    return ids;
  };
  expect(copied()).toEqual([]);
  reader.reading(() => {
    expect(rowsOf(reader, names)).toEqual([]);
    putAccount(record);
    expect(copied()).toEqual([]);
  });
  expect(copied()).toEqual(['anna']);
});
