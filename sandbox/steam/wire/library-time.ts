import Module from 'node:module';
import { type Clock, SystemClock } from '#engine/kernel/clock.ts';

// The libraries keep time by themselves. Here they are given the clock that everything else runs on,
// so that a week passes for them in a second too.

const LIBRARIES = /node_modules\/(steam-user|steam-session|globaloffensive|@doctormckay)\//;

let clock: Clock = new SystemClock();

export function giveLibrariesTime(given: Clock): void {
  clock = given;
}

class Timer {
  private readonly cleared = new AbortController();

  constructor(run: () => void, ms: number, again = false) {
    void this.wait(run, ms, again);
  }

  clear(): void {
    this.cleared.abort();
  }

  unref(): this {
    return this;
  }

  private async wait(run: () => void, ms: number, again: boolean): Promise<void> {
    const { signal } = this.cleared;
    // A later world has a clock of its own.
    const ownClock = clock;
    do {
      await ownClock.sleep(ms, signal);
      // As with the real ones, a failure in there is nobody's to catch.
      if (!signal.aborted) process.nextTick(run);
    } while (again && !signal.aborted);
  }
}

const clear = (timer: unknown) => {
  if (timer instanceof Timer) timer.clear();
};

const time = {
  setTimeout: (run: () => void, ms = 1) => new Timer(run, ms),
  clearTimeout: clear,
  setInterval: (run: () => void, ms = 1) => new Timer(run, ms, true),
  clearInterval: clear,
  setImmediate: (run: () => void) => new Timer(run, 0),
  Date: class extends Date {
    constructor(...given: [] | [number]) {
      super(...((given.length === 0 ? [clock.now()] : given) as [number]));
    }

    static override now(): number {
      return clock.now().getTime();
    }
  },
  timersModule: {
    clearTimeout: clear,
    // Caches tidy themselves in it and never end it, which would keep every client and its world in
    // memory. They look at an entry's age without it too.
    setInterval: () => ({ unref() {} }),
  },
};

const NAME = 'kestrova sandbox time';
Object.assign(globalThis, { [Symbol.for(NAME)]: time });

const loader = Module.prototype as unknown as { _compile(content: string, file: string): unknown };
const compile = loader._compile;
loader._compile = function (content, file) {
  if (!LIBRARIES.test(file.replaceAll('\\', '/'))) return compile.call(this, content, file);
  const given = `const { ${Object.keys(time).join(', ')} } = globalThis[Symbol.for('${NAME}')]; `;
  return compile.call(this, given + content.replaceAll('require("timers")', 'timersModule'), file);
};
