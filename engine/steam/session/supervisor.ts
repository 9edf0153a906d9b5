import { BackoffTable } from '#engine/kernel/backoff.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type {
  AccountLoginState,
  GuardPrompt,
  QrLoginChallenge,
  SignedInAccount,
  SteamAuthStatus,
  SteamConnection,
} from '#shared/answers/accounts.ts';
import { errorText } from '#shared/errors.ts';
import type { GcConnectionStatus } from '#shared/venues/gc-session.ts';
import { AlreadyListening, type InventoryService } from '../holdings/inventory.ts';
import { connectionPhase } from './connection-phase.ts';
import { syncPersona } from './personas.ts';
import { SignInAttempts } from './sign-in-attempts.ts';

const superviseLoopMs = 10_000;
/** Whoever plays on another computer is not asked again sooner. */
const blockedElsewhereHoldMs = 60_000;
const releasedHoldMs = 20_000;
/** Steam counts the logons that it refuses, and for all accounts together. */
const refusedBaseMs = 60_000;
const reconnectBackoffKey = 'session:reconnect';
const reentryMs = 30_000;

/** What the engine starts and ends with an account's connection. */
interface SessionHooks {
  /** The account reached the game coordinator: its waiting work may go on. */
  startConvergence(accountId: string): void;
  startReads(accountId: string): void;
  stopReads(accountId: string): void;
}

interface Watch {
  end: AbortController;
  /** How the account stood at the last look. */
  lastSeen: string | null;
}

/** Connects accounts, keeps them connected, and says how each one stands. */
export class SessionSupervisor {
  private readonly attempts: SignInAttempts;
  private readonly lastError = new Map<string, string>();
  /** The running connect of an account; it ends when its steps have. */
  private readonly handshakes = new Map<string, Promise<void>>();
  private readonly everConnected = new Set<string>();
  /** The accounts whose work was told to go on, and has not been stopped since. */
  private readonly started = new Set<string>();
  /** Away from the game on purpose, and back in a moment. */
  private readonly reentering = new Set<string>();
  private readonly supervised = new Map<string, Watch>();
  private stopped = false;
  // Given before the first account connects.
  private inventoryService!: InventoryService;
  private hooks!: SessionHooks;

  constructor(
    private readonly context: EngineContext,
    private readonly reconnectBackoff = new BackoffTable(),
  ) {
    this.attempts = new SignInAttempts(context);
  }

  /** Joins what is built beside the supervisor. */
  attachRuntime(services: { inventoryService: InventoryService }, hooks: SessionHooks): void {
    this.inventoryService = services.inventoryService;
    this.hooks = hooks;
  }

  beginQrLogin(onlyId?: string): Promise<QrLoginChallenge> {
    return this.attempts.beginQr(onlyId);
  }

  pollQrLogin(sessionHandle: string): Promise<AccountLoginState> {
    return this.attempts.poll(sessionHandle);
  }

  beginCredentialLogin(username: string, password: string): Promise<SignedInAccount | GuardPrompt> {
    return this.attempts.beginCredentials(username, password);
  }

  submitGuardCode(sessionHandle: string, code: string): Promise<SignedInAccount> {
    return this.attempts.submitCode(sessionHandle, code);
  }

  cancelLogin(sessionHandle: string): Promise<void> {
    return this.attempts.cancel(sessionHandle);
  }

  syncPersona(accountId: string): Promise<number> {
    return syncPersona(this.context, accountId);
  }

  /** Ends when the account's running connect has done its steps; none when no connect runs. */
  handshake(accountId: string): Promise<void> | undefined {
    return this.handshakes.get(accountId);
  }

  supervises(accountId: string): boolean {
    return this.supervised.has(accountId);
  }

  /** Only a person brings the account back, who signed it out or has to sign in anew. */
  isSignedOut(accountId: string): boolean {
    const { auth } = this.context.ports;
    return auth.isSignedOut(accountId) || auth.rejection(accountId) !== null;
  }

  isReentering(accountId: string): boolean {
    return this.reentering.has(accountId);
  }

  /** A person wants the account connected. Whatever fails becomes its last error. */
  async connect(accountId: string, { cs2 = true } = {}): Promise<SteamConnection> {
    this.context.ports.auth.welcome(accountId);
    return this.reconnect(accountId, cs2);
  }

  /** Has the account leave the game and enter it again. It stays watched, and none of its work ends. */
  async reenterGame(accountId: string): Promise<void> {
    const { ports, signals } = this.context;
    const reentry = ports.gc.reenter(accountId, reentryMs).then(
      () => {},
      () => {},
    );
    this.handshakes.set(accountId, reentry);
    this.reentering.add(accountId);
    await reentry;
    this.reentering.delete(accountId);
    if (this.handshakes.get(accountId) === reentry) this.handshakes.delete(accountId);
    const { state, observedAt } = ports.gc.connectionStatus(accountId);
    const watch = this.supervised.get(accountId);
    // Whatever went wrong, the watch finds and tells.
    if (state !== 'CONNECTED' || !watch) return;
    watch.lastSeen = seenOf(state, observedAt);
    signals.emit({ kind: 'gc-session', accountId, state, isReentry: true });
  }

  async signOut(accountId: string): Promise<SteamConnection> {
    const { auth, gc } = this.context.ports;
    this.hooks.stopReads(accountId);
    this.started.delete(accountId);
    gc.disconnect(accountId);
    await auth.signOut(accountId);
    this.lastError.delete(accountId);
    this.everConnected.delete(accountId);
    return this.connection(accountId);
  }

  async connection(accountId: string): Promise<SteamConnection> {
    const { auth, gc } = this.context.ports;
    // Steam takes a sign-in back also from an account that nobody is connecting.
    let lastError = auth.rejection(accountId) ?? this.lastError.get(accountId) ?? null;
    let steam: SteamAuthStatus = { kind: 'expired', reason: 'no-refresh-token' };
    try {
      steam = await auth.status(accountId);
    } catch (error) {
      steam = { kind: 'signed-out', isLocked: true };
      lastError ??= errorText(error);
    }
    const standing = {
      steam,
      gc: gc.connectionStatus(accountId),
      // A vault that does not open says nothing of what is in it.
      hasSavedCredential: await auth.hasStoredCredential(accountId).catch(() => true),
      lastError,
    };
    const phase = connectionPhase({
      ...standing,
      connecting: this.handshakes.has(accountId),
      everConnected: this.everConnected.has(accountId),
    });
    return { accountId, phase, ...standing, observedAt: this.context.now() };
  }

  stopSupervising(): void {
    this.stopped = true;
    for (const watch of this.supervised.values()) watch.end.abort();
    this.supervised.clear();
  }

  private async reconnect(accountId: string, cs2: boolean): Promise<SteamConnection> {
    const steps = this.takeSteps(accountId, cs2);
    this.handshakes.set(accountId, steps);
    await steps;
    if (this.handshakes.get(accountId) === steps) this.handshakes.delete(accountId);

    const connection = await this.connection(accountId);
    if (connection.phase !== 'CONNECTED') return connection;
    this.lastError.delete(accountId);
    this.everConnected.add(accountId);
    this.noteFirstConnection(accountId);
    return this.connection(accountId);
  }

  /** After each wait the account may have been signed out: then the rest is not taken. */
  private async takeSteps(accountId: string, cs2: boolean): Promise<void> {
    const { auth } = this.context.ports;
    const wanted = () => !auth.isSignedOut(accountId);
    try {
      if ((await auth.hasStoredCredential(accountId)) && wanted()) {
        await auth.refreshSession(accountId);
      }
    } catch (error) {
      if (wanted()) this.lastError.set(accountId, errorText(error));
    }
    try {
      if (cs2 && wanted()) await this.reachGameCoordinator(accountId, wanted);
    } catch (error) {
      // Whatever kept it away will end, and then nobody may be there to connect it.
      if (wanted()) this.superviseLater(accountId);
      if (wanted() && !this.lastError.has(accountId)) {
        this.lastError.set(accountId, errorText(error));
      }
    }
    try {
      const { kind } = await auth.status(accountId);
      if (kind === 'authenticated' && wanted()) this.hooks.startReads(accountId);
    } catch {
      // The account's reads start with its next connect.
    }
  }

  private async reachGameCoordinator(accountId: string, wanted: () => boolean): Promise<void> {
    await this.inventoryService.connectGc(accountId);
    if (!wanted()) {
      this.context.ports.gc.disconnect(accountId);
      return;
    }
    const listens = this.startListening(accountId);
    if (listens || !this.started.has(accountId)) {
      this.started.add(accountId);
      this.hooks.startConvergence(accountId);
    }
    this.supervise(accountId);
  }

  /** Answers false when somebody has the account's events heard already. */
  private startListening(accountId: string): boolean {
    try {
      this.inventoryService.startEventLoop(accountId);
      return true;
    } catch (error) {
      if (error instanceof AlreadyListening) return false;
      throw error;
    }
  }

  private noteFirstConnection(accountId: string): void {
    const { database, now } = this.context;
    if (!database.account(accountId)) return;
    database.addEventOnce(accountId, 'session-connected', { accountId }, now());
  }

  private supervise(accountId: string): void {
    if (this.stopped || this.supervised.has(accountId)) return;
    const watch = { end: new AbortController(), lastSeen: null };
    this.supervised.set(accountId, watch);
    this.keepWatch(accountId, watch);
  }

  private superviseLater(accountId: string): void {
    if (this.supervised.has(accountId)) return;
    this.reconnectBackoff.fail(accountId, reconnectBackoffKey, superviseLoopMs, this.nowMs());
    this.supervise(accountId);
  }

  private async keepWatch(accountId: string, watch: Watch): Promise<void> {
    const { signal } = watch.end;
    while (!signal.aborted) {
      // A vault that cannot be read now may be open in ten seconds. The account must not be
      // left alone over it.
      await this.superviseOnce(accountId, watch).catch(() => {});
      await this.context.ports.clock.sleep(superviseLoopMs, signal);
    }
  }

  private async superviseOnce(accountId: string, watch: Watch): Promise<void> {
    const { ports, signals } = this.context;
    if (this.reentering.has(accountId)) return;
    const { state, detail, observedAt } = ports.gc.connectionStatus(accountId);
    const seen = seenOf(state, observedAt);
    const isReleased = state === 'DISCONNECTED' && watch.lastSeen === 'BLOCKED_ELSEWHERE';
    if (seen !== watch.lastSeen) {
      watch.lastSeen = seen;
      signals.emit({ kind: 'gc-session', accountId, state, ...(detail && { detail }) });
    }
    if (state === 'CONNECTED') {
      this.reconnectBackoff.succeed(accountId, reconnectBackoffKey);
      return;
    }
    const mayTry = () =>
      !this.stopped &&
      !ports.auth.isSignedOut(accountId) &&
      !this.handshakes.has(accountId) &&
      ports.auth.rejection(accountId) === null;
    const nowMs = this.nowMs();
    const hold = (ms: number) =>
      this.reconnectBackoff.hold(accountId, reconnectBackoffKey, ms, this.nowMs());
    // Another desk may only have left the game for a moment.
    if (isReleased) return hold(releasedHoldMs);
    const pause = this.reconnectBackoff.state(accountId, reconnectBackoffKey, nowMs);
    if (!mayTry() || (pause && nowMs < pause.notBeforeMs)) return;
    if (!(await ports.auth.hasStoredCredential(accountId)) || !mayTry()) return;

    const { phase, steam } = await this.reconnect(accountId, true);
    if (phase === 'CONNECTED') return;
    const restsUntil = steam.kind === 'signed-out' ? steam.restsUntil : undefined;
    if (restsUntil !== undefined) {
      hold(Date.parse(restsUntil) - this.nowMs());
    } else if (phase === 'BLOCKED_ELSEWHERE') {
      hold(blockedElsewhereHoldMs);
    } else {
      const baseMs = steam.kind === 'authenticated' ? superviseLoopMs : refusedBaseMs;
      this.reconnectBackoff.fail(accountId, reconnectBackoffKey, baseMs, this.nowMs());
    }
  }

  private nowMs(): number {
    return this.context.ports.clock.now().getTime();
  }
}

/** A command may have brought the account back between two looks, and what it missed is missing. */
function seenOf(state: GcConnectionStatus['state'], observedAt: string | null): string {
  return state === 'CONNECTED' ? `${state} ${observedAt}` : state;
}
