import type { EngineHost } from './engine-host/host.ts';

/** Has the engine read the account on screen more often than the others, while a person looks. */
export class ScreenScope {
  readonly #engineHost: Pick<EngineHost, 'invoke' | 'status'>;
  #accountId: string | null = null;

  constructor(engineHost: Pick<EngineHost, 'invoke' | 'status'>) {
    this.#engineHost = engineHost;
  }

  /** Told by the window whenever it shows another account. */
  onScope(accountId: string | null): void {
    this.#accountId = accountId;
  }

  look(isLooking: boolean): void {
    const accountIds = isLooking && this.#accountId !== null ? [this.#accountId] : [];
    this.#tell({ type: 'refresh.scope', accountIds });
  }

  /** After the computer has slept, everything that was last read is old. */
  wake(): void {
    this.look(true);
    this.#tell({ type: 'refresh.resume' });
  }

  /** A remote engine sets its own pace. */
  #tell(command: Parameters<EngineHost['invoke']>[0]): void {
    if (this.#engineHost.status().kind !== 'local') return;
    // Without an engine there is nothing to pace.
    this.#engineHost.invoke(command).catch(() => {});
  }
}
