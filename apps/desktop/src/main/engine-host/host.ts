import type { EngineHostStatus } from '#shared/answers/engine-host.ts';
import type { EngineAnswerTo } from '#shared/answers/table.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type { PurgeRequest, PurgeResult } from '#shared/engine-process.ts';
import type { LocalEngine } from './local-engine.ts';

interface EngineHostOptions {
  desktopVersion: string;
  /** Builds an engine that has not been started. */
  local(): LocalEngine;
}

/** The one way from the shell to whichever engine the desk uses. */
export class EngineHost {
  readonly #options: EngineHostOptions;
  #engine: LocalEngine | undefined;

  constructor(options: EngineHostOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    this.#engine = this.#options.local();
    // A failed start shows in every later call, with its reason.
    await this.#engine.start().catch(() => {});
  }

  /** Here the types cross from one process to the other: the engine is checked by the same table. */
  async invoke<Command extends RuntimeCommand>(
    command: Command,
  ): Promise<EngineAnswerTo<Command['type']>> {
    return (await this.#running().invoke(command)) as EngineAnswerTo<Command['type']>;
  }

  status(): EngineHostStatus {
    return { kind: 'local', desktopVersion: this.#options.desktopVersion };
  }

  async restartWithPurge(purge: PurgeRequest): Promise<PurgeResult> {
    return this.#running().restartWithPurge(purge);
  }

  async close(): Promise<void> {
    const engine = this.#engine;
    await engine?.stop();
    if (this.#engine === engine) this.#engine = undefined;
  }

  #running(): LocalEngine {
    if (!this.#engine) throw new Error('The engine is not running');
    return this.#engine;
  }
}
