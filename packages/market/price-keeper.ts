import { isDamagedDatabase } from '#shared/errors.ts';
import { type PriceDocument, readPriceDocument } from './source/price-snapshot.ts';
import type { MarketStore } from './store/store.ts';
import { WriteThread } from './store/write-thread.ts';

/** What the maker has sent. */
interface PriceDelivery {
  document: PriceDocument;
  fetchedAt: string;
  etag: string | null;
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
  #thread: WriteThread | undefined;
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
      return await this.#keepInThread(new WriteThread(this.#program, file), delivery);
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

  async #keepInThread(thread: WriteThread, delivery: PriceDelivery): Promise<string | null> {
    const { document } = delivery;
    // To copy so much would hold the shell, so it is handed over.
    const handedOver = Array.isArray(document) ? document.map(({ buffer }) => buffer) : [];
    this.#thread = thread;
    try {
      const fault = await thread.write({ write: 'keepPrices', given: [delivery] }, handedOver);
      return typeof fault === 'string' ? fault : null;
    } finally {
      // Only its end lets go of the file, and of the memory that so long a document takes.
      await thread.terminate();
    }
  }
}
