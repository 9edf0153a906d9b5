import type { Clock } from '#engine/kernel/clock.ts';

/** An answer that an event will bring. Nobody has to wait for it, not even for its failure. */
export class Pending<Value> {
  readonly answer: Promise<Value>;
  resolve: (value: Value) => void = () => {};
  reject: (error: Error) => void = () => {};

  constructor() {
    this.answer = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    this.answer.catch(() => {});
  }
}

/** Steam said nothing within the time that it was given. */
export class TookTooLong extends Error {
  override readonly name = 'TookTooLong';
}

/** Waits for the answer, but no longer than `ms`. Whatever brings the answer goes on. */
export async function within<Value>(
  clock: Clock,
  answer: Promise<Value>,
  ms: number,
  tooLate: string,
): Promise<Value> {
  const answered = new AbortController();
  const timeUp = clock.sleep(ms, answered.signal).then(() => {
    throw new TookTooLong(tooLate);
  });
  // Once the answer is there, the end of the wait is no failure any more.
  timeUp.catch(() => {});
  try {
    return await Promise.race([answer, timeUp]);
  } finally {
    answered.abort();
  }
}
