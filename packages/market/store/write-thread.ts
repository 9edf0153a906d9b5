import { Worker } from 'node:worker_threads';

/** Also a thread that is just failing gets no longer. */
const LONGEST_CLOSE_MS = 5000;

/** What a running desk changes in its store, by the store's own names. */
export type Change =
  | 'putBook'
  | 'putBookPace'
  | 'markAbsent'
  | 'markUnknown'
  | 'putHistory'
  | 'putCurve'
  | 'touchCurve'
  | 'putFx'
  | 'touchPriceSnapshot'
  | 'putValuationSnapshot'
  | 'forgetValuations';

export interface AskedWrite {
  write: Change | 'keepPrices';
  given: readonly unknown[];
}

export type AnsweredWrite = { value: unknown } | { failure: { message: string; code: unknown } };

interface Caller {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** Writes to the store's file in the desk's stead, since SQLite waits for the disk now and then. */
export class WriteThread {
  readonly #worker: Worker;
  /** They are answered in their order. */
  readonly #callers: Caller[] = [];
  isAlive = true;

  constructor(program: string, file: string) {
    this.#worker = new Worker(program, { workerData: file });
    this.#worker.on('message', (answer: AnsweredWrite) => {
      const caller = this.#callers.shift();
      if ('value' in answer) caller?.resolve(answer.value);
      else caller?.reject(Object.assign(new Error(answer.failure.message), answer.failure));
    });
    this.#worker.on('error', (error) =>
      console.warn('The thread that stores prices failed', error),
    );
    this.#worker.on('exit', () => {
      this.isAlive = false;
      const error = new Error('The thread that stores prices ended too early.');
      for (const { reject } of this.#callers) reject(error);
    });
  }

  /** Ends once it is in the file. A buffer that is handed over need not be copied. */
  write(asked: AskedWrite, handedOver: ArrayBuffer[] = []): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#worker.postMessage(asked, handedOver);
      this.#callers.push({ resolve, reject });
    });
  }

  /** Returns once it has done all it was asked for and let go of the file. */
  close(): void {
    if (!this.isAlive) return;
    const isClosed = new Int32Array(new SharedArrayBuffer(4));
    this.#worker.postMessage(isClosed);
    Atomics.wait(isClosed, 0, 0, LONGEST_CLOSE_MS);
  }

  /** Ends once it has let go of the file, whatever it was about to do. */
  async terminate(): Promise<void> {
    await this.#worker.terminate();
  }
}
