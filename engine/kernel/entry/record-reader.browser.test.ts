import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { openRecord, openRecordToRead } from '#engine/db/schema/install.ts';
import { noon, putAccount, putItem } from '#engine/db/testing.ts';
import { sentCommandOf } from '#shared/engine-process.ts';
import { patiently } from '#shared/testing.ts';
import type { RecordRead } from '../router/from-record.ts';
import { RecordReaders } from './record-reader.ts';

const program = resolve('dist/read-thread.js');
const now = () => noon;

let folder: string;
let path: string;
let record: RecordConnection;
let started: Worker[];
let readers: RecordReaders;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-reads-'));
  path = join(folder, 'trading.sqlite');
  record = new RecordConnection(openRecord(path, now), now);
  putAccount(record, 'anna');
  started = [];
  readers = new RecordReaders(start);
});

afterEach(async () => {
  await readers.close();
  record.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

function start(): Worker {
  const thread = new Worker(program, { workerData: path });
  started.push(thread);
  return thread;
}

function buy(localId: string): void {
  putItem(record, 'anna', localId);
  touch(record, 'anna', 'item');
}

const jsonIn = (text: Uint8Array | undefined) => new TextDecoder().decode(text);

const ask = (type: string, request: object, held: RecordRead['held'] = new Map()) =>
  readers
    .ask({ command: sentCommandOf({ type, ...request }), now: noon, held })
    .then(({ text }) => text && JSON.parse(jsonIn(text)));

const heldItems = () => ask('inventory.page', { accountIds: ['anna'] }).then((page) => page.total);

test('a read knows all that was written before it was asked for', async () => {
  const answers = Array.from({ length: 50 }, (_, index) => {
    buy(`item ${index}`);
    return heldItems();
  });
  const counts = (await Promise.all(answers)).map(({ rows }) => rows);
  expect(counts.every((rows, index) => rows > index)).toBe(true);
  buy('the last');
  expect(await heldItems()).toMatchObject({ rows: 51 });
});

test('a read that fails says why, and the next one is answered', async () => {
  await expect(ask('inventory.page', { accountIds: ['carl'] })).rejects.toThrow('Unknown account');
  expect(await ask('inventory.read', { accountId: 'anna' })).toEqual([]);
});

test('an answer that is known is told by its digest alone, until it changes', async () => {
  const read = {
    command: sentCommandOf({ type: 'inventory.read', accountId: 'anna' }),
    now: noon,
    held: new Map(),
  };
  const first = await readers.ask({ ...read, known: '' });
  expect([jsonIn(first.text), first.digest]).toEqual(['[]', expect.any(String)]);
  const { digest } = first;
  expect(await readers.ask({ ...read, known: digest })).toEqual({ text: undefined, digest });
  buy('knife');
  const next = await readers.ask({ ...read, known: digest });
  expect([jsonIn(next.text), next.digest === digest]).toEqual([
    expect.stringContaining('knife'),
    false,
  ]);
});

test('a thread that ends is replaced, and what waits is asked again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  buy('knife');
  await heldItems();
  const waiting = [heldItems(), heldItems()];
  await started[0]?.terminate();
  expect(await Promise.all(waiting)).toMatchObject([{ rows: 1 }, { rows: 1 }]);
  await started[2]?.terminate();
  expect(await heldItems()).toMatchObject({ rows: 1 });
});

test('a read over which two threads end is given up, and holds up no other', async () => {
  await readers.close();
  readers = new RecordReaders(() => {
    const thread = start();
    // Between the two stands the one for other reads.
    if (started.length === 3 || started.length === 5) void thread.terminate();
    return thread;
  });
  const answers = await Promise.allSettled([heldItems(), heldItems()]);
  expect(answers).toMatchObject([
    { status: 'rejected', reason: { message: expect.stringContaining('could not be read') } },
    { status: 'fulfilled', value: { rows: 0 } },
  ]);
});

test('a long read of what is held keeps no other waiting', async () => {
  await readers.close();
  const busy = [new Worker('for (;;);', { eval: true })];
  readers = new RecordReaders(() => busy.pop() ?? start());
  void heldItems();
  expect(await ask('waiting.open', { accountIds: ['anna'] })).toMatchObject({ rows: [] });
});

test('what the engine writes is copied out of the log for it', async () => {
  record.leaveLogToOthers();
  await heldItems();
  for (let index = 0; index < 50; index += 1) buy(`item ${index}`);
  const waiting = () => {
    const [{ log, checkpointed }] = record.raw.pragma('wal_checkpoint(NOOP)') as [
      { log: number; checkpointed: number },
    ];
    return log - checkpointed;
  };
  await expect.poll(waiting, patiently).toBe(0);
});

test('the thread cannot write, and lets go of the record before that is closed', async () => {
  const raw = openRecordToRead(path);
  expect(() => raw.exec('DELETE FROM account')).toThrow('readonly');
  raw.close();
  await heldItems();
  await readers.close();
  record.close();
  expect(existsSync(`${path}-wal`)).toBe(false);
  await expect(heldItems()).rejects.toThrow('closing');
});
