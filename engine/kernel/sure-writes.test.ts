import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { TradingDatabase } from '#engine/db/database.ts';
import { putAccount, rowsOf } from '#engine/db/testing.ts';
import { errorText } from '#shared/errors.ts';
import { Errand, onErrand, URGENCY, urgencyNow } from './errand.ts';
import { SureWrites } from './sure-writes.ts';
import { ManualClock } from './testing/clock.ts';

/** A record in a file, as it is beside other programs, and how often it was told to be well again. */
function openFile() {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-writes-'));
  const path = join(folder, 'trading.sqlite');
  const clock = new ManualClock();
  const record = new TradingDatabase(path, clock.text);
  record.raw.pragma('busy_timeout = 0');
  onTestFinished(() => {
    record.close();
    rmSync(folder, { recursive: true });
  });
  let recoveries = 0;
  const writes = new SureWrites(record, clock, () => {
    recoveries += 1;
  });
  return { path, clock, record, writes, recoveries: () => recoveries };
}

type Trouble = (desk: ReturnType<typeof openFile>) => () => unknown;

const heldByAnother: Trouble = ({ path }) => {
  const other = new SqliteDatabase(path);
  other.exec('BEGIN IMMEDIATE');
  return () => other.exec('ROLLBACK').close();
};
const fullDisk: Trouble = ({ record: { raw } }) => {
  raw.pragma(`max_page_count = ${raw.pragma('page_count', { simple: true })}`);
  return () => raw.pragma('max_page_count = 1000000');
};

const LONG = 'x'.repeat(100_000);

test.each<[string, Trouble, string]>([
  ['another program holds', heldByAnother, 'Another program is using the file'],
  ['has no room on', fullDisk, 'The disk is full'],
])('what must be written waits for a record that %s', async (_how, trouble, sentence) => {
  const desk = openFile();
  const { clock, record, writes } = desk;
  const end = trouble(desk);
  const add = (id: string) => () => putAccount(record, id, { persona_name: LONG });
  expect(() => record.transaction(add('lost'))).toThrow();
  expect(() => {
    try {
      record.transaction(add('lost'));
    } catch (error) {
      throw new Error(errorText(error));
    }
  }).toThrow(sentence);

  const written = [writes.write(add('first')), writes.write(add('second'))];
  await clock.forward(10_000);
  expect([rowsOf(record, 'SELECT id FROM account'), desk.recoveries()]).toEqual([[], 0]);
  end();
  await clock.forward(1000);
  expect(await Promise.all(written)).toEqual(['first', 'second']);
  expect(rowsOf(record, 'SELECT id FROM account')).toEqual([{ id: 'first' }, { id: 'second' }]);
  expect([desk.recoveries(), record.raw.pragma('busy_timeout', { simple: true })]).toEqual([
    1, 5000,
  ]);
});

test('what goes on then waits behind nothing that only the one who met the trouble has to', async () => {
  const desk = openFile();
  const urgencies: number[] = [];
  const writes = new SureWrites(desk.record, desk.clock, () => urgencies.push(urgencyNow()));
  const end = heldByAnother(desk);
  const add = () => putAccount(desk.record, 'anna');
  const written = onErrand(new Errand(URGENCY.unasked), () => writes.write(add));
  end();
  await desk.clock.forward(1000);
  await written;
  expect(urgencies).toEqual([URGENCY.pressed]);
});

test('a write that is wrong in itself fails, also after it had to wait', async () => {
  const desk = openFile();
  const wrong = () => desk.record.transaction(() => desk.record.raw.exec('INSERT INTO nothing'));
  await expect(desk.writes.write(wrong)).rejects.toThrow();
  const end = heldByAnother(desk);
  const later = [
    desk.writes.write(wrong),
    desk.writes.write(() => putAccount(desk.record, 'anna')),
  ];
  end();
  const ends = Promise.allSettled(later);
  await desk.clock.forward(1000);
  expect((await ends).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
});
