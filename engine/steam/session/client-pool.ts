import type { Clock } from '#engine/kernel/clock.ts';
import type { WebSession } from '#engine/kernel/ports.ts';
import type { OpenSteamClient, SteamClient } from '../libraries/steam-client.ts';
import { within } from '../pending.ts';
import { AccountLine, SignInRejected } from './account-line.ts';
import type { LogonRests } from './logon-rests.ts';
import type { SavedSignIns } from './saved-sign-ins.ts';

const steamLogonTimeoutMs = 60_000;
const closeGraceMs = 1500;

interface LoggedOn {
  user: SteamClient;
  steamId64: string;
}

interface Wanted {
  timeoutMs?: number;
  /** Whose sign-in it has to be. */
  expectedSteamId64?: string;
  /** A person is signing it in, and may yet think better of it. It stays signed out until then. */
  isSigningIn?: boolean;
}

/** One logged-on Steam client for each account, shared by everyone in the engine who needs Steam. */
export class SteamClientPool {
  /** Told of each account that is signed out. */
  onSignedOut: (accountId: string) => void = () => {};
  private readonly lines = new Map<string, AccountLine>();
  /** A person signed these accounts out. Nobody but a person brings them back. */
  private readonly signedOut = new Set<string>();
  private closed = false;

  constructor(
    private readonly signIns: SavedSignIns,
    private readonly openClient: OpenSteamClient,
    private readonly clock: Clock,
    private readonly rests: LogonRests,
  ) {}

  async connect(
    accountId: string,
    { timeoutMs = steamLogonTimeoutMs, expectedSteamId64, isSigningIn }: Wanted = {},
  ): Promise<LoggedOn> {
    const line = await this.lineOf(accountId, isSigningIn);
    const steamId64 = await within(
      this.clock,
      line.loggedOn(),
      timeoutMs,
      `Steam client logon for ${accountId} did not complete within ${timeoutMs}ms`,
    );
    if (expectedSteamId64 !== undefined && steamId64 !== expectedSteamId64) {
      throw new Error(`Steam refresh token belongs to ${steamId64}, expected ${expectedSteamId64}`);
    }
    return { user: line.client, steamId64 };
  }

  /** `refused` is the session that a read was just refused with, if there was one. */
  async getWebSession(
    accountId: string,
    { refused, ...wanted }: Wanted & { refused?: WebSession } = {},
  ): Promise<WebSession> {
    await this.connect(accountId, wanted);
    const line = this.lines.get(accountId);
    if (!line) throw new Error(`Steam client session for ${accountId} is not active`);
    const { timeoutMs = steamLogonTimeoutMs } = wanted;
    const session = await within(
      this.clock,
      line.webSession(refused),
      timeoutMs,
      `Steam web session for ${accountId} did not complete within ${timeoutMs}ms`,
    );
    return { ...session, cookies: [...session.cookies] };
  }

  /** What Steam said when it refused the account's sign-in, until somebody tries it again. */
  rejection(accountId: string): string | null {
    const failure = this.lines.get(accountId)?.failure;
    return failure instanceof SignInRejected ? failure.message : null;
  }

  /** Whether Steam has lately refused to log the account on, and nobody has tried again. */
  isRefused(accountId: string): boolean {
    return this.lines.get(accountId)?.isRefused() ?? false;
  }

  /** Until when Steam must not be asked to log the account on; null also while it is logged on. */
  async restsUntil(accountId: string): Promise<string | null> {
    await this.rests.load();
    return this.lines.get(accountId)?.connected ? null : this.rests.until(accountId);
  }

  /** A person wants the account connected, or it is time to try again. */
  welcome(accountId: string): void {
    this.signedOut.delete(accountId);
    if (this.lines.get(accountId)?.failure) this.lines.delete(accountId);
  }

  isSignedOut(accountId: string): boolean {
    return this.signedOut.has(accountId);
  }

  /** Steam has gone from the client's line without a word. The next connect opens another. */
  giveUp(accountId: string, client: SteamClient): void {
    const line = this.lines.get(accountId);
    if (line?.client === client) line.retire(new Error('Steam no longer answered this client'));
  }

  signOut(accountId: string): void {
    this.signedOut.add(accountId);
    this.lines.get(accountId)?.retire();
    this.lines.delete(accountId);
    this.onSignedOut(accountId);
  }

  /** Logs every client off for good, and waits a moment for Steam to take notice. */
  async closeAll(graceMs = closeGraceMs): Promise<void> {
    this.closed = true;
    const lines = [...this.lines.values()];
    this.lines.clear();
    await Promise.all(lines.map((line) => this.close(line, graceMs)));
  }

  private async close(line: AccountLine, graceMs: number): Promise<void> {
    const wasConnected = line.connected;
    const gone = new AbortController();
    line.client.once('disconnected', () => gone.abort());
    line.client.once('error', () => gone.abort());
    line.retire();
    if (wasConnected) await this.clock.sleep(graceMs, gone.signal);
  }

  private async lineOf(accountId: string, isSigningIn = false): Promise<AccountLine> {
    this.refuseUnwanted(accountId, isSigningIn);
    const token = await this.signIns.token(accountId);
    // The person may have signed the account out while the vault was being opened.
    this.refuseUnwanted(accountId, isSigningIn);
    if (!token) throw new Error(`No Steam refresh token for ${accountId}`);

    const known = this.lines.get(accountId);
    // Every read of the account would bring Steam the same refused token again.
    const isRefused = known?.failure instanceof SignInRejected || known?.isRefused();
    if (known?.failure && isRefused && known.token === token) throw known.failure;
    if (known?.isAlive() && known.token === token) return known;
    const logonId = await this.signIns.logonId();
    await this.rests.load();
    const resting = this.rests.refusal(accountId);
    if (resting) throw resting;
    this.refuseUnwanted(accountId, isSigningIn);
    // Somebody else may have been quicker.
    const newer = this.lines.get(accountId);
    if (newer !== known && newer?.isAlive() && newer.token === token) return newer;
    newer?.retire();
    const line: AccountLine = new AccountLine({
      accountId,
      token,
      client: this.openClient(this.clock),
      clock: this.clock,
      logonId,
      onRenewed: (older, renewed) => this.signIns.renew(accountId, older, renewed),
      onLoggedOn: () => this.rests.succeeded(accountId),
      onLost: () => this.restIfAsked(accountId, line),
      onRefused: (eresult) => this.hearRefusal(accountId, eresult),
    });
    this.lines.set(accountId, line);
    return line;
  }

  private hearRefusal(accountId: string, eresult: number | undefined): Error | undefined {
    const resting = this.rests.refused(accountId, eresult);
    if (resting) for (const [other, line] of this.lines) this.restIfAsked(other, line);
    return resting;
  }

  /** A client that has lost its line would log on again by itself, and begin Steam's time anew. */
  private restIfAsked(accountId: string, line: AccountLine): void {
    const resting = line.connected ? undefined : this.rests.refusal(accountId);
    if (resting) line.retire(resting);
  }

  private refuseUnwanted(accountId: string, isSigningIn: boolean): void {
    if (this.closed) throw new Error('The Engine Runtime is closing its Steam sessions.');
    if (this.signedOut.has(accountId) && !isSigningIn) {
      throw new Error(`${accountId} is signed out of Steam. Connect the account to go on.`);
    }
  }
}
