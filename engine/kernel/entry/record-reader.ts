import type { Worker } from 'node:worker_threads';
import type { RuntimeCommandType } from '#shared/commands/types.ts';
import { errorText } from '#shared/errors.ts';
import { JsonAnswer, type RecordRead } from '../router/from-record.ts';

/** What goes to the thread, under a number for its answer. */
export interface AskedRead extends RecordRead {
  id: number;
}

/** What comes back. */
export type AnsweredRead =
  | ({ id: number; ok: true } & JsonAnswer)
  | { id: number; ok: false; error: string; isDamaged: boolean };

interface Waiting {
  asked: AskedRead;
  /** How many threads have ended over it. */
  endings: number;
  resolve(answer: JsonAnswer): void;
  reject(error: Error): void;
}

const MOST_ENDINGS = 2;

/**
 * Has the record read on a thread of its own, on which a long read holds up only the next ones. A
 * thread that ends by itself is replaced, and what still waits is asked again.
 */
class RecordReader {
  private readonly waiting = new Map<number, Waiting>();
  private thread: Worker | undefined;
  private lastId = 0;
  private closed = false;

  constructor(
    private readonly start: () => Worker,
    private readonly onDamaged: () => void,
  ) {
    this.begin();
  }

  /** Ends with an answer that knows everything written before it was asked for. */
  ask(read: RecordRead): Promise<JsonAnswer> {
    if (this.closed) return Promise.reject(new Error('The engine is closing.'));
    this.lastId += 1;
    const asked = { ...read, id: this.lastId };
    return new Promise((resolve, reject) => {
      this.waiting.set(asked.id, { asked, endings: 0, resolve, reject });
      if (this.thread) this.thread.postMessage(asked);
      else this.begin();
    });
  }

  /** Ends when the thread has let go of the record. What is still waited for is never answered. */
  async close(): Promise<void> {
    this.closed = true;
    await this.thread?.terminate();
  }

  private begin(): void {
    const thread = this.start();
    this.thread = thread;
    thread.on('message', (answer: AnsweredRead) => this.receive(answer));
    thread.on('error', (error) => {
      console.error('The thread that reads the record failed:', errorText(error));
    });
    thread.on('exit', () => this.replace());
    for (const { asked } of this.waiting.values()) thread.postMessage(asked);
  }

  private receive(answer: AnsweredRead): void {
    const waiting = this.waiting.get(answer.id);
    this.waiting.delete(answer.id);
    if (answer.ok) waiting?.resolve(new JsonAnswer(answer.text, answer.digest));
    else {
      if (answer.isDamaged) this.onDamaged();
      waiting?.reject(new Error(answer.error));
    }
  }

  private replace(): void {
    this.thread = undefined;
    if (this.closed) return;
    // Reads are answered in their order, so it ended over the first.
    const [first] = this.waiting.values();
    if (!first) return;
    first.endings += 1;
    if (first.endings === MOST_ENDINGS) {
      this.waiting.delete(first.asked.id);
      first.reject(
        new Error('This could not be read from the trading record. Ask for less, or try again.'),
      );
    }
    if (this.waiting.size > 0) this.begin();
  }
}

/** These go through every unit of an account. */
const OF_UNITS: readonly string[] = [
  'inventory.page',
  'inventory.groups',
  'inventory.positions',
  'storage.contentsPage',
] satisfies RuntimeCommandType[];

/** Two readers, so that whoever opens the work panel need not wait for 200,000 units to be summed. */
export class RecordReaders {
  private readonly ofUnits: RecordReader;
  private readonly others: RecordReader;

  constructor(start: () => Worker, onDamaged = () => {}) {
    this.ofUnits = new RecordReader(start, onDamaged);
    this.others = new RecordReader(start, onDamaged);
  }

  ask(read: RecordRead): Promise<JsonAnswer> {
    return (OF_UNITS.includes(read.command.type) ? this.ofUnits : this.others).ask(read);
  }

  async close(): Promise<void> {
    await Promise.all([this.ofUnits.close(), this.others.close()]);
  }
}
