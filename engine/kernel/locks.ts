/**
 * Runs work one at a time for each key, in the order it was asked for. Work that already holds
 * a key must not ask for it again: it would wait for itself.
 */
export class KeyedLocks {
  private readonly queues = new Map<string, Promise<void>>();

  async run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result> {
    const earlier = this.queues.get(key);
    let release = () => {};
    const tail = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.queues.set(key, tail);
    try {
      await earlier;
      return await work();
    } finally {
      release();
      if (this.queues.get(key) === tail) this.queues.delete(key);
    }
  }
}
