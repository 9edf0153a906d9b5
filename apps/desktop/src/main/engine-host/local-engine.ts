import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LocalEngineStatus, RecordNews } from '#shared/answers/engine-host.ts';
import { ENGINE } from '#shared/answers/told-apart.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type {
  CheckoutOutcome,
  CheckoutRequest,
  MessageToEngine,
  MessageToShell,
  PurgeRequest,
  PurgeResult,
  ShellsUrgency,
} from '#shared/engine-process.ts';
import { purgeSwitch, RESCUE_SWITCH, sentCommandOf } from '#shared/engine-process.ts';
import { errorText } from '#shared/errors.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { awaitRuntimeLockRelease, runtimeLockPath } from '#shared/runtime-lock.ts';
import type { CredentialsVault } from '../vault/vault.ts';
import { EngineProcess } from './engine-process.ts';

export interface LocalEngineOptions {
  /** The folder that holds the trading record. */
  userData: string;
  /** The engine's program. */
  entry: string;
  vault: Pick<CredentialsVault, 'get' | 'set' | 'delete'>;
  /** Shows a person the Steam checkout of one store purchase. */
  checkout(request: CheckoutRequest): Promise<CheckoutOutcome>;
  onNotice(notice: ChangeNotification): void;
  /** Called each time an engine serves. It must not be waited for: a purge restart holds all calls. */
  onReady(): void;
  /** The engine has ended by itself, or its status tells something else. */
  onStatus(): void;
  isQuitting(): boolean;
}

type Answer = Pick<Extract<MessageToShell, { kind: 'response' }>, 'text' | 'digest'>;

interface Caller {
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

/** A process with what is known of its start and end. */
interface Run {
  process: EngineProcess;
  ready: boolean;
  /** Why the engine refuses the trading record. */
  fatal?: string;
  stopped?: Promise<void>;
}

const STOP_GRACE_MS = 2000;
/** A disk that spoils more within this time is not worth another copy of the whole record. */
const RESCUE_REST_MS = 10 * 60_000;
const RESTARTED = `${ENGINE} restarted`;

/** The engine as a child process of the shell. Nothing starts it again by itself after a crash. */
export class LocalEngine {
  readonly #options: LocalEngineOptions;
  readonly #recordPath: string;
  readonly #lockPath: string;
  #run: Run | undefined;
  #failure: string | undefined;
  /** Why an engine is being replaced, in a sentence. */
  #replacing: string | undefined;
  #opening: string | undefined;
  #news: readonly RecordNews[] = [];
  #isRecordShut = false;
  #rescuedAtMs = Number.NEGATIVE_INFINITY;
  /** New calls wait while an account is being cleared, or the record saved. */
  #held: { doing: string; until: Promise<void> } | undefined;
  #sequence = 0;
  readonly #pending = new Map<number, Caller>();
  /** The last answer about open work, which is long on a busy desk and asked for every two seconds. */
  #openWork = { question: '', digest: '', value: undefined as unknown };

  constructor(options: LocalEngineOptions) {
    this.#options = options;
    this.#recordPath = join(options.userData, 'trading.sqlite');
    this.#lockPath = runtimeLockPath(this.#recordPath);
  }

  get running(): boolean {
    return this.#run !== undefined;
  }

  /** What there is to tell of the record. */
  get status(): Pick<LocalEngineStatus, 'opening' | 'news' | 'isRecordShut'> {
    const opening = this.#opening ?? this.#held?.doing;
    return { opening, news: this.#news, isRecordShut: this.#isRecordShut };
  }

  /** Ends once the engine serves, with what became of the purge when one was asked for. */
  start(purge?: PurgeRequest): Promise<PurgeResult | undefined> {
    return this.#start(purge ? [purgeSwitch(purge)] : []);
  }

  #start(switches: string[]): Promise<PurgeResult | undefined> {
    this.#failure = undefined;
    this.#isRecordShut = false;
    return new Promise((resolve, reject) => {
      const args = [this.#recordPath, ...switches];
      const process = new EngineProcess(this.#options.entry, args, (message) => {
        // An engine that was replaced must not answer, or touch the vault, in its successor's name.
        if (this.#run !== run) return;
        if (message.kind === 'ready') {
          run.ready = true;
          this.#tellOpening(undefined);
          console.info('Engine Runtime ready');
          this.#options.onReady();
          resolve(message.purge);
        } else {
          this.#receive(run, message);
        }
      });
      const run: Run = { process, ready: false };
      this.#run = run;
      void process.exited.then((code) => reject(this.#ended(run, code)));
    });
  }

  async invoke(command: RuntimeCommand): Promise<unknown> {
    while (this.#held) await this.#held.until;
    return this.#call(command);
  }

  /** Ends when the shell may ask Steam for something: at once where no engine does, or it has ended. */
  async steamTurn(urgency: ShellsUrgency): Promise<void> {
    while (this.#held) await this.#held.until;
    await this.#post((id) => ({ kind: 'steam-turn', id, urgency })).catch(() => {});
  }

  /** Restarts the engine so that it clears the account before it does anything else. */
  async restartWithPurge(purge: PurgeRequest): Promise<PurgeResult> {
    if (this.#replacing) throw new Error(`${this.#replacing} Try again in a moment.`);
    this.#replacing = 'Another account is being removed or reset.';
    try {
      const answer = await this.#call({ type: 'accounts.clearable', accountId: purge.accountId });
      const refusal = (answer as { refusal?: unknown } | undefined)?.refusal;
      if (typeof refusal === 'string') throw new Error(refusal);
      const doing = 'Clearing an account, while the others wait';
      return await this.#holdingCalls(doing, () => this.#clear(purge));
    } finally {
      this.#replacing = undefined;
    }
  }

  /** Ends when the process has ended and let go of the record, or cannot be made to. */
  async stop(): Promise<void> {
    const run = this.#run;
    if (run === undefined) return;
    run.stopped ??= this.#end(run);
    await run.stopped;
  }

  /** Answers with the same object as before where open work has not changed. */
  async #call(command: RuntimeCommand): Promise<unknown> {
    if (command.type !== 'work.open') return readAnswer(await this.#ask(command));
    const question = JSON.stringify(command);
    const before = this.#openWork;
    const known = before.question === question ? before.digest : '';
    const answer = await this.#ask(command, known);
    const { digest } = answer;
    if (digest !== undefined && digest === known) return before.value;
    const value = readAnswer(answer);
    if (digest !== undefined) this.#openWork = { question, digest, value };
    return value;
  }

  #ask(command: RuntimeCommand, known?: string): Promise<Answer> {
    return this.#post((id) => ({ kind: 'request', id, command: sentCommandOf(command), known }));
  }

  async #post(messageOf: (id: number) => MessageToEngine): Promise<Answer> {
    const run = this.#run;
    if (run === undefined) throw new Error(this.#failure ?? `${ENGINE} is not running`);
    this.#sequence += 1;
    const id = this.#sequence;
    return new Promise((resolve, reject) => {
      run.process.post(messageOf(id));
      this.#pending.set(id, { resolve, reject });
    });
  }

  #receive(run: Run, message: Exclude<MessageToShell, { kind: 'ready' }>): void {
    switch (message.kind) {
      case 'opening':
        this.#tellOpening(message.doing);
        return;
      case 'record-news': {
        const { title, text } = message;
        console.warn(`${title}: ${text}`);
        // A record that cannot be saved yet is found damaged again and again.
        if (this.#news.some((told) => told.text === text)) return;
        this.#news = [...this.#news, { title, text }];
        this.#options.onStatus();
        return;
      }
      case 'damaged':
        void this.#openAnew().catch(() => {});
        return;
      case 'fatal':
        run.fatal = message.reason;
        this.#isRecordShut = true;
        console.error('Engine Runtime refused the trading record:', message.reason);
        run.process.kill();
        return;
      case 'response': {
        const caller = this.#pending.get(message.id);
        this.#pending.delete(message.id);
        if (message.ok) caller?.resolve(message);
        else caller?.reject(new Error(message.error));
        return;
      }
      case 'changed': {
        const { accountId, surfaces, at } = message;
        this.#options.onNotice({ kind: 'changed', accountId, surfaces, at });
        return;
      }
      case 'vault-request':
        void this.#reply(run, 'vault-response', message.id, async () => ({
          value: await this.#useVault(message),
        }));
        return;
      case 'checkout-request': {
        const { kind: _, id, ...request } = message;
        void this.#reply(run, 'checkout-response', id, async () => ({
          outcome: await this.#options.checkout(request),
        }));
        return;
      }
    }
  }

  async #useVault({
    operation,
    key,
    value = '',
  }: {
    operation: string;
    key: string;
    value?: string;
  }): Promise<string | null> {
    const { vault } = this.#options;
    switch (operation) {
      case 'get':
        return vault.get(key);
      case 'set':
        await vault.set(key, value);
        return null;
      case 'delete':
        await vault.delete(key);
        return null;
      default:
        throw new Error('Unknown vault operation');
    }
  }

  async #reply(
    run: Run,
    kind: 'vault-response' | 'checkout-response',
    id: number,
    work: () => Promise<object>,
  ): Promise<void> {
    let answer: MessageToEngine;
    try {
      answer = { kind, id, ok: true, ...(await work()) };
    } catch (error) {
      answer = { kind, id, ok: false, error: errorText(error) };
    }
    if (this.#run === run) run.process.post(answer);
  }

  async #end(run: Run): Promise<void> {
    run.process.post({ kind: 'shutdown' });
    if (!(await endsWithin(run, STOP_GRACE_MS))) {
      console.warn(
        'engine runtime: still running two seconds after being asked to stop; killing it',
      );
      run.process.kill();
      await endsWithin(run, STOP_GRACE_MS);
    }
    await awaitRuntimeLockRelease(this.#lockPath);
  }

  #tellOpening(doing: string | undefined): void {
    if (this.#opening === doing) return;
    this.#opening = doing;
    this.#options.onStatus();
  }

  /** Restarts an engine whose record was found damaged at work, so that it saves what it can. */
  async #openAnew(): Promise<void> {
    const isSpoiling = Date.now() - this.#rescuedAtMs < RESCUE_REST_MS;
    if (this.#replacing || isSpoiling || this.#options.isQuitting()) return;
    this.#replacing =
      'A part of your trading record was damaged, and what can be read is being saved.';
    this.#rescuedAtMs = Date.now();
    try {
      await this.#holdingCalls('Saving what can be read of your record', async () => {
        await this.stop();
        this.#failPending(new Error(RESTARTED));
        if (!this.#options.isQuitting()) await this.#start([RESCUE_SWITCH]);
      });
    } finally {
      this.#replacing = undefined;
    }
  }

  /** Takes leave of a process that has ended, and answers what its callers are told. */
  #ended(run: Run, code: number | string): Error {
    const expected = this.#options.isQuitting() || run.stopped !== undefined;
    const text = run.fatal ?? endingText(expected, run.ready, code);
    const error = new Error(text);
    if (this.#run === run) {
      this.#run = undefined;
      this.#opening = undefined;
      if (!expected) {
        this.#failure = text;
        if (run.fatal === undefined) console.error(text);
        this.#options.onStatus();
      }
      this.#failPending(error);
    }
    return error;
  }

  #failPending(error: Error): void {
    const callers = [...this.#pending.values()];
    this.#pending.clear();
    for (const caller of callers) caller.reject(error);
  }

  async #holdingCalls<Result>(doing: string, work: () => Promise<Result>): Promise<Result> {
    let release = () => {};
    const until = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.#held = { doing, until };
    this.#options.onStatus();
    try {
      return await work();
    } finally {
      this.#held = undefined;
      release();
      this.#options.onStatus();
    }
  }

  async #clear(purge: PurgeRequest): Promise<PurgeResult> {
    await this.stop();
    this.#failPending(new Error(RESTARTED));
    if (this.#options.isQuitting()) throw new Error('Kestrova is closing.');
    try {
      const result = await this.start(purge);
      return (
        result ?? {
          ...purge,
          ok: false,
          error: 'The Engine Runtime did not say whether the account was cleared.',
        }
      );
    } catch (error) {
      // The failure of this start shows in every later call.
      if (!this.#options.isQuitting()) await this.start().catch(() => {});
      throw error;
    }
  }
}

function readAnswer({ text }: Answer): unknown {
  if (text === undefined) return undefined;
  return JSON.parse(typeof text === 'string' ? text : new TextDecoder().decode(text));
}

function endingText(expected: boolean, ready: boolean, code: number | string): string {
  if (expected) return RESTARTED;
  return ready
    ? `${ENGINE} exited with code ${code}`
    : `${ENGINE} failed to start with code ${code}`;
}

async function endsWithin(run: Run, ms: number): Promise<boolean> {
  const timer = new AbortController();
  const late = sleep(ms, false, { signal: timer.signal }).catch(() => false);
  const ended = await Promise.race([run.process.exited.then(() => true), late]);
  timer.abort();
  return ended;
}
