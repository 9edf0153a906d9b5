import { parentPort, workerData } from 'node:worker_threads';
import { keepPrices } from './price-keeper.ts';
import { MarketStore } from './store/store.ts';
import type { AnsweredWrite, AskedWrite } from './store/write-thread.ts';

/** As long as a few rows take to be written, so that other writers never wait long for their turn. */
const REST_MS = 2;
const sleeper = new Int32Array(new SharedArrayBuffer(4));
const rest = () => Atomics.wait(sleeper, 0, 0, REST_MS);

let store: MarketStore | undefined;

function answerTo({ write, given }: AskedWrite): AnsweredWrite {
  try {
    store ??= MarketStore.open(workerData);
    const value =
      write === 'keepPrices'
        ? Reflect.apply(keepPrices, null, [store, ...given, rest])
        : Reflect.apply(store[write], null, given);
    return { value };
  } catch (error) {
    // SQLite's own kind of error would arrive in the shell without its words.
    const { message, code } = error as { message: string; code: unknown };
    return { failure: { message, code } };
  }
}

parentPort?.on('message', (asked: AskedWrite | Int32Array) => {
  if (!(asked instanceof Int32Array)) {
    parentPort?.postMessage(answerTo(asked));
    return;
  }
  // Whoever closes the store waits for this.
  store?.close();
  parentPort?.close();
  Atomics.store(asked, 0, 1);
  Atomics.notify(asked, 0);
});
