import type { Clock } from './clock.ts';

/** Takes a step, rests for as long as that asks, and so on. It is started once and stopped once. */
export class Loop {
  readonly #clock: Clock;
  readonly #step: () => number | Promise<number>;
  #running: Promise<void> | undefined;
  #isStopped = false;
  #woken = new AbortController();

  constructor(clock: Clock, step: () => number | Promise<number>) {
    this.#clock = clock;
    this.#step = step;
  }

  /** Ends when the loop has. */
  start(): Promise<void> {
    this.#running ??= this.#run();
    return this.#running;
  }

  /** Cuts the rest short; during a step, the one that follows it. */
  wake(): void {
    this.#woken.abort();
  }

  stop(): void {
    this.#isStopped = true;
    this.wake();
  }

  async #run(): Promise<void> {
    while (!this.#isStopped) {
      this.#woken = new AbortController();
      await this.#clock.sleep(await this.#step(), this.#woken.signal);
    }
  }
}
