import type { SteamConnection } from '#shared/answers/accounts.ts';
import { type ConnectOptions, engine, launchConnect } from '../lib/engine.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { Turns } from '../lib/turns.ts';
import {
  accountIdsOf,
  accountNameOf,
  type DeskState,
  type DeskStore,
  isRemote,
  withRead,
} from './desk-state.ts';

/** Why accounts could not connect. */
export class NotConnected extends Error {
  readonly #accountIds: readonly string[];

  constructor(message: string, accountIds: readonly string[]) {
    super(message);
    this.#accountIds = accountIds;
  }

  /** All of them have connected since, by themselves or at another press. */
  readonly isMended = ({ connectErrors }: DeskState) =>
    this.#accountIds.every((accountId) => !connectErrors.has(accountId));
}

/** Brings accounts online, once when the window opens and whenever a person asks. */
export class Connections {
  readonly #desk: DeskStore;
  /** Accounts that were connected on opening the window, or signed in since. */
  readonly #swept = new Set<string>();
  readonly #turns = new Turns();

  constructor(desk: DeskStore) {
    this.#desk = desk;
  }

  /**
   * Connects every account with a saved sign-in, one after another and each only once. Those with something to
   * deliver come first.
   */
  async sweep(): Promise<void> {
    const { accounts, settings, engineStatus } = this.#desk.state;
    if (!settings || !engineStatus || isRemote(this.#desk.state)) return;
    const pending = accounts.filter(
      ({ accountId, hasSession }) => hasSession && !this.#swept.has(accountId),
    );
    const queue = new Map<string, ConnectOptions>();
    for (const { accountId } of pending) {
      this.#swept.add(accountId);
      const options = launchConnect(settings, accountId);
      if (options) queue.set(accountId, options);
    }
    if (queue.size === 0) return;
    this.#desk.change({ queued: new Set([...this.#desk.state.queued, ...queue.keys()]) });
    void this.connectShown();
    const rows = await engine.readRefreshStatus([...queue.keys()]).catch(() => []);
    const delivering = rows.flatMap((row) => (row.isDelivering ? row.accountId : []));
    for (const accountId of new Set([...delivering, ...queue.keys()])) {
      // A person may have connected it out of its turn.
      if (this.#desk.state.queued.has(accountId)) {
        await this.connect(accountId, queue.get(accountId));
      }
    }
  }

  /** Whoever looks at an account waits for none of the others, of which one may take a minute. */
  async connectShown(): Promise<void> {
    const { scope, queued, settings } = this.#desk.state;
    const options = scope !== null && settings && launchConnect(settings, scope);
    if (options && queued.has(scope)) await this.connect(scope, options);
  }

  /** How the account stands now, or null when it is being connected already or did not answer. */
  async connect(accountId: string, options: ConnectOptions = {}): Promise<SteamConnection | null> {
    if (this.#desk.state.connecting.has(accountId)) return null;
    this.#markConnecting(accountId, true);
    try {
      const connection = await engine.connectAccount(accountId, options);
      this.#report(connection);
      return connection;
    } catch (error) {
      this.#noteError(accountId, sentenceOf(error));
      return null;
    } finally {
      this.#markConnecting(accountId, false);
    }
  }

  /** Connects one account because a person asked, and fails with what kept it from connecting. */
  async attempt(accountId: string): Promise<undefined> {
    if (this.#desk.state.connecting.has(accountId)) return;
    const connection = await this.connect(accountId, { asked: true });
    const failure = connection
      ? connection.lastError
      : 'The Engine Runtime did not answer the connect request.';
    if (failure) throw new NotConnected(failure, [accountId]);
  }

  /** An account that has just signed in is connected by itself. */
  leaveOut(accountId: string): void {
    this.#swept.add(accountId);
  }

  /** A new engine has no account connected: the next sweep takes them all again. */
  forgetSweep(): void {
    this.#swept.clear();
  }

  /** Connects the account on screen, or all that the trader wants connected. */
  async connectAll(): Promise<undefined> {
    const { scope, settings } = this.#desk.state;
    const failures = new Map<string, string>();
    // A keyring that is declined for one account is not asked for again with each of the others.
    let asked = true;
    for (const accountId of scope === null ? accountIdsOf(this.#desk.state) : [scope]) {
      if (this.#desk.state.connecting.has(accountId)) continue;
      const options = scope !== null || !settings ? {} : launchConnect(settings, accountId);
      if (!options) continue;
      const connection = await this.connect(accountId, { ...options, asked });
      asked = false;
      const failure = connection ? connection.lastError : 'the Engine Runtime did not answer';
      const name = accountNameOf(this.#desk.state, accountId);
      if (failure) failures.set(accountId, `${name}: ${failure}`);
    }
    if (failures.size > 0) {
      throw new NotConnected([...failures.values()].join(' · '), [...failures.keys()]);
    }
  }

  async signOut(accountId: string): Promise<undefined> {
    // Its turn at a start would bring it back.
    this.#desk.change({ queued: without(this.#desk.state.queued, accountId) });
    this.#report(await engine.signOutAccount(accountId));
    const message = `Signed out of ${accountNameOf(this.#desk.state, accountId)}`;
    this.#desk.say({ tone: 'idle', message });
  }

  /** Reads how the accounts stand; the answer counts once the operation it gives is called. */
  async read(accountIds: string[]): Promise<() => void> {
    const turn = this.#turns.next();
    const rows = await engine.readConnections(accountIds);
    return () => {
      const newest = accountIds.filter((accountId) => this.#turns.take(turn, accountId));
      const { state } = this.#desk;
      this.#desk.follow({ connections: withRead(state, state.connections, newest, rows) });
      this.#forgetMended();
    };
  }

  /** Takes what an account answered for itself; reads asked for before that know less. */
  #report(connection: SteamConnection): void {
    const { accountId, lastError } = connection;
    this.#turns.take(this.#turns.next(), accountId);
    const others = this.#desk.state.connections.filter((row) => row.accountId !== accountId);
    this.#desk.change({ connections: [...others, connection] });
    this.#noteError(accountId, lastError);
  }

  #noteError(accountId: string, error: string | null): void {
    const connectErrors = new Map(this.#desk.state.connectErrors);
    if (error) connectErrors.set(accountId, error);
    else connectErrors.delete(accountId);
    this.#desk.change({ connectErrors });
  }

  /** The engine connects accounts by itself, too, and what once kept them out is over then. */
  #forgetMended(): void {
    const { connections, connectErrors } = this.#desk.state;
    for (const { accountId, phase, lastError } of connections) {
      const isMended = phase === 'CONNECTED' || (phase === 'STEAM_ONLY' && lastError === null);
      if (isMended && connectErrors.has(accountId)) this.#noteError(accountId, null);
    }
  }

  #markConnecting(accountId: string, on: boolean): void {
    const { connecting: before, queued } = this.#desk.state;
    const connecting = without(before, accountId);
    if (on) connecting.add(accountId);
    this.#desk.change({ connecting, queued: without(queued, accountId) });
  }
}

function without(accountIds: ReadonlySet<string>, accountId: string): Set<string> {
  return new Set([...accountIds].filter((other) => other !== accountId));
}
