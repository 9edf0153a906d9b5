import { parentPort, workerData } from 'node:worker_threads';
import { SqliteError } from 'better-sqlite3';
import { keepPrices, type PriceThreadData } from './price-keeper.ts';
import { MarketStore } from './store/store.ts';

/** As long as a few rows take to be written, so that the shell never waits long for its own turn. */
const REST_MS = 2;
const sleeper = new Int32Array(new SharedArrayBuffer(4));

const { file, ...delivery }: PriceThreadData = workerData;
try {
  const store = MarketStore.open(file);
  try {
    const fault = keepPrices(store, delivery, () => Atomics.wait(sleeper, 0, 0, REST_MS));
    parentPort?.postMessage(fault);
  } finally {
    store.close();
  }
} catch (error) {
  // SQLite's own kind of error would arrive in the shell without its words.
  if (!(error instanceof SqliteError)) throw error;
  throw Object.assign(new Error(error.message), { code: error.code });
}
