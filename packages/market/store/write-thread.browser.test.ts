/*
 * Runs stores whose writes go to a worker thread, each test on a file in a folder of its own. A
 * write must be readable through the store's own connection once it ends, and the store must make
 * it by itself when the thread ends or the file turns out spoilt.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bookOf } from '../testing.ts';
import { MarketStore, openStore } from './store.ts';

const program = resolve('dist/price-thread.js');
const at = '2026-03-02T12:00:00.000Z';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-writes-'));
  file = join(folder, 'market.sqlite');
});
afterEach(() => rmSync(folder, { recursive: true }));

function openBeside(writer = program) {
  const log = vi.fn();
  const store = openStore(file, new Date(at), log);
  store.writeBeside(writer);
  return { store, log };
}

test('what a thread writes is read at once, and a store that closes loses none of it', async () => {
  const { store } = openBeside();
  await store.write('putBook', 'A', bookOf(5), at);
  expect(store.book('A')).toMatchObject({ lowestAskCents: 5, observedAt: at });
  // Not awaited before the close, which blocks until the thread has worked them off. Their answers
  // are handled only once this test yields, hence the `Promise.all` at the end.
  const late = [1, 2, 3].map((cents) => store.write('putBook', `late ${cents}`, bookOf(cents), at));
  store.close();
  const next = MarketStore.open(file);
  expect([...next.books(['late 1', 'late 2', 'late 3']).keys()]).toHaveLength(3);
  next.close();
  await Promise.all(late);
});

test('a thread that ends by itself costs no write', async () => {
  const ending = join(folder, 'ending.mjs');
  writeFileSync(
    ending,
    `import { parentPort } from 'node:worker_threads'; parentPort.on('message', () => process.exit(3));`,
  );
  const { store } = openBeside(ending);
  // The thread exits at its first message, so the pending writes are rejected and the store makes
  // them itself. C then finds the thread dead and starts another.
  await Promise.all(['A', 'B'].map((name) => store.write('putBook', name, bookOf(5), at)));
  await store.write('putBook', 'C', bookOf(5), at);
  expect([...store.books(['A', 'B', 'C']).keys()]).toEqual(['A', 'B', 'C']);
  store.close();
});

test('writes that find the file spoilt put it aside once, and are in the next one', async () => {
  const whole = MarketStore.open(file);
  for (let name = 0; name < 500; name += 1) whole.putBook(`${name}`, bookOf(5), at);
  whole.close();
  // Behind the pages that hold the tables' names.
  writeFileSync(file, readFileSync(file).fill(7, 100_000));
  const { store, log } = openBeside();
  const names = ['1', '250', '499'];
  // The first to meet the damage here renews the file, and the others are repeated on the new one,
  // so it is logged once.
  await Promise.all(names.map((name) => store.write('putBook', name, bookOf(9), at)));
  await store.write('putBook', 'later', bookOf(9), at);
  expect(log).toHaveBeenCalledTimes(1);
  expect([...store.books([...names, 'later']).values()]).toMatchObject(
    Array(4).fill({ lowestAskCents: 9 }),
  );
  store.close();
});
