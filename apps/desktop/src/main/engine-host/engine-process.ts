import { type ChildProcess, type ForkOptions, fork, type SpawnOptions } from 'node:child_process';
import { createInterface } from 'node:readline';
import {
  type MessageToEngine,
  type MessageToShell,
  readMessageToShell,
} from '#shared/engine-process.ts';
import { maskSecrets } from '#shared/secrets.ts';

/** One run of the engine's process, from its start to its end. */
export class EngineProcess {
  /** Ends with the exit code, or with the word for what ended the process instead. */
  readonly exited: Promise<number | string>;
  readonly #child: ChildProcess;

  constructor(entry: string, args: string[], onMessage: (message: MessageToShell) => void) {
    // Long answers pass through the engine's thread as text. This copies them, where JSON would look
    // at each character and hold the thread for several milliseconds.
    const options: ForkOptions & Pick<SpawnOptions, 'windowsHide'> = {
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      // A desk that was started without a terminal would get one for its engine, which ends with it.
      windowsHide: true,
    };
    this.#child = fork(entry, args, options);
    this.exited = new Promise((resolve) => {
      this.#child.once('exit', (code, signal) => resolve(code ?? signal ?? 'unknown'));
      this.#child.on('error', (error: NodeJS.ErrnoException) => {
        if (this.#child.pid === undefined) resolve(error.code ?? error.message);
      });
    });
    this.#child.on('message', (raw) => {
      const message = readMessageToShell(raw);
      if (message) onMessage(message);
    });
    if (this.#child.stderr) {
      createInterface({ input: this.#child.stderr }).on('line', (line) => {
        // A library that breaks down may print all it knows, cookies included.
        console.error('Engine Runtime:', maskSecrets(line));
      });
    }
  }

  /** Fails for a message that cannot be copied; one that finds no engine is dropped. */
  post(message: MessageToEngine): void {
    this.#child.send(message, () => {});
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }
}
