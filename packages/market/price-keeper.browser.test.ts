/*
 * Runs PriceKeeper with the built thread program against a real SQLite file, so that both sides
 * hold the file at once. Each test has a temporary folder to itself, and its store reads and
 * writes in the test's thread while the keeper's thread stores the snapshot. Between them the
 * tests show that readers see a whole snapshot before, during and after a write, whether it
 * succeeds, is cut off or meets a damaged file. The program must have been built into `dist`
 * first.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { patiently } from '#shared/testing.ts';
import { PriceKeeper } from './price-keeper.ts';
import { openStore } from './store/store.ts';
import { bookOf, priceRowOf, snapshotOf } from './testing.ts';

const program = resolve('dist/price-thread.js');
const at = '2026-03-02T12:00:00.000Z';
/**
 * So many rows keep the thread busy over many turns of the event loop: one test counts more than
 * ten, another has to catch the write half done.
 */
const names = Array.from({ length: 20_000 }, (_, n) => `skin ${n}`);
/**
 * The document is a snapshot object, not an array of byte pieces, so `keep` hands no buffers over
 * and the tests can send it again.
 */
const delivery = {
  document: snapshotOf(names.map((name) => priceRowOf(name, 500, [[400, 1]]))),
  fetchedAt: at,
  etag: '"1"',
};

const day = {
  accountId: 'ada',
  day: '2026-03-02',
  basis: 'mid' as const,
  namesUnpriced: 0,
  unitsUnpriced: 0,
  namesUnread: 0,
  fxAsOf: null,
};

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-prices-'));
  file = join(folder, 'market.sqlite');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a thread stores the prices while the desk goes on writing, and says what it could not read', async () => {
  const store = openStore(file, new Date(at), vi.fn());
  const keeper = new PriceKeeper(store, program);
  const kept = keeper.keep(delivery);
  let isKept = false;
  void kept.then(() => {
    isKept = true;
  });
  let books = 0;
  for (; !isKept; books += 1) {
    store.putBook(`${books}`, bookOf(5), at);
    store.putValuationSnapshot({ ...day, namesPriced: books }, [{ currency: 'USD', cents: books }]);
    // The last snapshot holds until the whole of the next is there.
    const found = store.prices('steam', names).size;
    // Either 0 or all 20,000: a number in between would mean that readers see a half-written
    // snapshot.
    expect([0, names.length]).toContain(found);
    // The thread's reply needs a turn of the event loop to arrive; without this line `isKept`
    // would stay false and the loop would not end.
    await new Promise(setImmediate);
  }
  expect([await kept, store.priceSnapshot('steam')?.etag]).toEqual([null, '"1"']);
  expect(books).toBeGreaterThan(10);

  // Neither piece is JSON alone, so the thread has to join them. The fault comes back as a value,
  // and the stored snapshot stays.
  const document = ['{"venue":', '"moon"}'].map((piece) => new TextEncoder().encode(piece));
  expect(await keeper.keep({ ...delivery, document })).toBe('venue is not steam');
  expect(store.prices('steam', names).size).toBe(names.length);
  await keeper.stop();
  store.close();
});

test('a thread that is stopped leaves the last snapshot whole, and the next one is stored', async () => {
  const store = openStore(file, new Date(at), vi.fn());
  store.putPriceSnapshot(snapshotOf([priceRowOf('last', 5)]), at, null);
  const beside = new Sqlite(file);
  const stopped = new PriceKeeper(store, program);
  const kept = stopped.keep(delivery);
  // A row seen through a second connection proves that the thread is midway, so the stop below
  // does interrupt a write.
  await vi.waitFor(() => {
    expect(beside.prepare('SELECT 1 FROM price_snapshot_next LIMIT 1').all()).toHaveLength(1);
  }, patiently);
  // The rejection is expected before `stop` is called, so that it has a handler when the thread
  // ends.
  await Promise.all([expect(kept).rejects.toThrow('ended too early'), stopped.stop()]);
  beside.close();
  expect(store.prices('steam', ['last', ...names]).size).toBe(1);

  // A stopped keeper refuses further deliveries, hence a new one.
  expect(await new PriceKeeper(store, program).keep(delivery)).toBeNull();
  expect(store.prices('steam', ['last', ...names]).size).toBe(names.length);
  store.close();
});

test('a file that the thread finds spoilt is put aside, and takes the next prices', async () => {
  const whole = openStore(file, new Date(at), vi.fn());
  for (const name of names.slice(0, 500)) whole.putBook(name, bookOf(5), at);
  // The second has the first lie aside, where the thread begins.
  for (const _ of ['first', 'second']) whole.putPriceSnapshot(delivery.document, at, null);
  whole.close();
  // Behind the pages that hold the tables' names.
  writeFileSync(file, readFileSync(file).fill(7, 1_000_000));

  const log = vi.fn();
  const store = openStore(file, new Date(at), log);
  const keeper = new PriceKeeper(store, program);
  // Opening does not notice the damage. The first `keep` fails on it and has the store begin anew
  // before it rethrows, so the second finds a usable file.
  expect(log).not.toHaveBeenCalled();
  await expect(keeper.keep(delivery)).rejects.toThrow('malformed');
  expect(await keeper.keep(delivery)).toBeNull();
  expect(store.prices('steam', names).size).toBe(names.length);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('was not readable; moved to'));
  store.close();
});
