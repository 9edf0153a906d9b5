/** Lets all who ask for the same thing at the same time wait for one read of it. */
export class SharedReads<Result> {
  readonly #inFlight = new Map<string, Promise<Result>>();

  once(key: string, read: () => Promise<Result>): Promise<Result> {
    let pending = this.#inFlight.get(key);
    if (!pending) {
      pending = read().finally(() => this.#inFlight.delete(key));
      this.#inFlight.set(key, pending);
    }
    return pending;
  }
}
