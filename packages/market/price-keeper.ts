import { Worker } from 'node:worker_threads';
import { isDamagedDatabase } from '#shared/errors.ts';
import { type PriceDocument, readPriceDocument } from './source/price-snapshot.ts';
import type { MarketStore } from './store/store.ts';

/** What the maker has sent. */
interface PriceDelivery {
  document: PriceDocument;
  fetchedAt: string;
  etag: string | null;
}

/** What the thread is started with. */
export interface PriceThreadData extends PriceDelivery {
  /** The store's file. */
  file: string;
}

/** Stores the snapshot in the place of the last one, or says why it could not be read. */
export function keepPrices(
  store: MarketStore,
  { document, fetchedAt, etag }: PriceDelivery,
  rest?: () => void,
): string | null {
  const parsed = readPriceDocument(document);
  if (parsed.kind !== 'ok') return parsed.kind === 'unknown' ? parsed.detail : parsed.kind;
  store.putPriceSnapshot(parsed.value, fetchedAt, etag, rest);
  return null;
}

/**
 * Has price snapshots stored by a thread that lives as long as that takes: here they would hold the
 * window for the better part of a second.
 */
export class PriceKeeper {
  readonly #store: MarketStore;
  readonly #program: string | undefined;
  #thread: Worker | undefined;
  #isStopped = false;

  /** Without the thread's program, snapshots are stored here. */
  constructor(store: MarketStore, program?: string) {
    this.#store = store;
    this.#program = program;
  }

  async keep(delivery: PriceDelivery): Promise<string | null> {
    const { file } = this.#store;
    if (this.#isStopped) throw new Error('The market data has closed.');
    if (!this.#program || !file) return keepPrices(this.#store, delivery);
    try {
      return await this.#keepInThread(this.#program, { ...delivery, file });
    } catch (error) {
      if (isDamagedDatabase(error)) this.#store.beginAnew(error);
      throw error;
    }
  }

  /** Ends once the thread has let go of the store's file, which keeps its last snapshot. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.#thread?.terminate();
  }

  #keepInThread(program: string, workerData: PriceThreadData): Promise<string | null> {
    return new Promise((resolve, reject) => {
      const { document } = workerData;
      // To copy so much would hold the shell, so it is handed over.
      const transferList = Array.isArray(document) ? document.map(({ buffer }) => buffer) : [];
      const thread = new Worker(program, { workerData, transferList });
      this.#thread = thread;
      // Only its end tells that it has let go of the file.
      let end = () => reject(new Error('The thread that stores prices ended too early.'));
      thread.once('message', (fault: string | null) => {
        end = () => resolve(fault);
      });
      thread.once('error', (error) => {
        end = () => reject(error);
      });
      thread.once('exit', () => {
        this.#thread = undefined;
        end();
      });
    });
  }
}
