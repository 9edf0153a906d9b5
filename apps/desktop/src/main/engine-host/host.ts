import type { EngineHostStatus } from '#shared/answers/engine-host.ts';
import type { EngineConnection } from '#shared/answers/settings.ts';
import type { EngineAnswerTo } from '#shared/answers/table.ts';
import type { CommandOf, RuntimeCommand } from '#shared/commands/types.ts';
import type { PurgeRequest, PurgeResult, ShellsUrgency } from '#shared/engine-process.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import type { Send } from '../fetches/fetches.ts';
import type { SettingsStore } from '../settings/store.ts';
import type { CredentialsVault } from '../vault/vault.ts';
import { hostLabel, hostTokenKey, normaliseHostUrl } from './address.ts';
import type { LocalEngine } from './local-engine.ts';
import { connectingSince, RemoteEngineHost } from './remote-host.ts';

type OnNotice = (notice: ChangeNotification) => void;

interface EngineHostOptions {
  desktopVersion: string;
  settings: Pick<SettingsStore, 'current' | 'writeEngine'>;
  vault: Pick<CredentialsVault, 'get' | 'set'>;
  fetch: Send;
  now(): Date;
  /** Builds an engine that has not been started. */
  local(onNotice: OnNotice): LocalEngine;
}

/** Those who live by what the engine tells, and are themselves built with it. */
interface EngineListeners {
  onNotice: OnNotice;
  /** The status has changed. */
  onHostState(): void;
  /** The engine is about to be closed, for another or for good. */
  onLeave(): void;
  /** Another engine answers from now on. */
  onSwapped(): void;
}

/** The one way from the shell to whichever engine the desk uses. */
export class EngineHost {
  readonly #options: EngineHostOptions;
  // Given at the start, before which there is no engine to hear.
  #listeners!: EngineListeners;
  #local: LocalEngine | undefined;
  #remote: RemoteEngineHost | undefined;
  /** Present while the desk's start waits for the vault to hand out a host's token. */
  #starting: Promise<void> | undefined;
  #lastSwap: Promise<unknown> = Promise.resolve();
  #stopped: Promise<void> | undefined;
  readonly #purges = new Set<Promise<unknown>>();
  #closed = false;

  constructor(options: EngineHostOptions) {
    this.#options = options;
  }

  get connection(): EngineConnection {
    return this.#options.settings.current().engine;
  }

  /** None with a local engine. */
  get remote(): RemoteEngineHost | undefined {
    return this.#remote;
  }

  async start(listeners: EngineListeners): Promise<void> {
    this.#listeners = listeners;
    const { connection } = this;
    if (connection.kind === 'local') return this.#open(connection, '');
    this.#starting = this.#inTurn(async () => {
      const token = await this.#options.vault.get(hostTokenKey(connection.url)).catch(() => null);
      this.#open(connection, token ?? '');
      this.#starting = undefined;
      this.#listeners.onHostState();
    });
    await this.#starting;
  }

  /**
   * Here the types cross from one process to the other: the engine is checked by the same table.
   * A call during a swap fails. It was meant for the old engine and must not wait for the new one.
   */
  async invoke<Command extends RuntimeCommand>(
    command: Command,
  ): Promise<EngineAnswerTo<Command['type']>> {
    if (this.#starting) await this.#starting;
    const engine = this.#remote ?? this.#running();
    return (await engine.invoke(command)) as EngineAnswerTo<Command['type']>;
  }

  /** Ends when the shell may ask Steam for something. A remote engine's Steam counts another address. */
  async steamTurn(urgency: ShellsUrgency): Promise<void> {
    await this.#local?.steamTurn(urgency);
  }

  status(): EngineHostStatus {
    const { desktopVersion, now } = this.#options;
    const { connection } = this;
    if (connection.kind === 'local') {
      return { kind: 'local', desktopVersion, ...this.#local?.status };
    }
    return { ...connection, desktopVersion, ...(this.#remote?.state() ?? connectingSince(now())) };
  }

  connect(typed: Omit<CommandOf<'engine.connect'>, 'type'>): Promise<EngineHostStatus> {
    return this.#inTurn(async () => {
      const url = normaliseHostUrl(typed.url);
      const token = await this.#tokenFor(url, typed.token.trim());
      return this.#swap({ kind: 'remote', url, label: hostLabel(typed.label, url) }, token);
    });
  }

  disconnect(): Promise<EngineHostStatus> {
    return this.#inTurn(() => this.#swap({ kind: 'local' }, ''));
  }

  async restartWithPurge(request: PurgeRequest): Promise<PurgeResult> {
    const purge = this.#running().restartWithPurge(request);
    this.#purges.add(purge);
    try {
      return await purge;
    } finally {
      this.#purges.delete(purge);
    }
  }

  async close(): Promise<void> {
    this.#closed = true;
    await this.#leave();
  }

  /** One swap at a time, or an engine would be left running that nobody owns. */
  #inTurn<Result>(swap: () => Promise<Result>): Promise<Result> {
    const result = this.#lastSwap.then(swap);
    this.#lastSwap = result.catch(() => {});
    return result;
  }

  async #tokenFor(url: string, typed: string): Promise<string> {
    const { vault } = this.#options;
    if (typed === '') {
      const stored = await vault.get(hostTokenKey(url));
      if (!stored) throw new Error('Enter the token the engine host was started with.');
      return stored;
    }
    // No header can carry it, and the failure of every request would quote it.
    if (/[^ -~\xa0-\xff]/.test(typed)) {
      throw new Error('This token holds a character that cannot be sent. Copy it again.');
    }
    await vault.set(hostTokenKey(url), typed);
    return typed;
  }

  async #swap(connection: EngineConnection, token: string): Promise<EngineHostStatus> {
    // A purge restart would start the old engine again behind the new one.
    while (this.#purges.size > 0) await Promise.allSettled(this.#purges);
    if (this.#closed) throw new Error('Kestrova is closing.');
    // First, so that the old engine stays when the settings cannot be written.
    this.#options.settings.writeEngine(connection);
    await this.#leave();
    this.#open(connection, token);
    this.#listeners.onSwapped();
    this.#listeners.onHostState();
    return this.status();
  }

  async #leave(): Promise<void> {
    this.#listeners.onLeave();
    this.#remote?.close();
    this.#remote = undefined;
    if (this.#local) this.#stopped = this.#local.stop();
    this.#local = undefined;
    await this.#stopped;
  }

  #open(connection: EngineConnection, token: string): void {
    if (this.#closed) return;
    const { fetch, now } = this.#options;
    const { onNotice, onHostState } = this.#listeners;
    if (connection.kind === 'remote') {
      const { url } = connection;
      this.#remote = new RemoteEngineHost({
        url,
        token,
        fetch,
        now,
        onNotice,
        onState: onHostState,
      });
      this.#remote.start();
      return;
    }
    const engine = this.#options.local((notice) => {
      if (this.#local === engine) onNotice(notice);
    });
    this.#local = engine;
    // A failed start shows in every later call, with its reason.
    engine.start().catch(() => {});
  }

  #running(): LocalEngine {
    if (!this.#local) throw new Error('The engine is not running');
    return this.#local;
  }
}
