/** A long computation, which may be left alone for a while at each `yield`. */
export type Steps<T> = Generator<void, T, void>;

/** Does a long computation little by little, or at once for whoever cannot wait. */
export class Gradual<T> {
  readonly #steps: Steps<T>;
  #end: { value: T } | null = null;

  constructor(steps: Steps<T>) {
    this.#steps = steps;
  }

  /** Goes on until that time on the process's clock, and says whether it has come to the end. */
  goOn(untilMs: number): boolean {
    while (!this.#end) {
      const step = this.#steps.next();
      if (step.done) this.#end = { value: step.value };
      else if (performance.now() >= untilMs) return false;
    }
    return true;
  }

  whole(): T {
    while (!this.#end) this.goOn(Number.POSITIVE_INFINITY);
    return this.#end.value;
  }
}
