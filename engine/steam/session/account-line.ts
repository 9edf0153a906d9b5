import type { Clock } from '#engine/kernel/clock.ts';
import type { WebSession } from '#engine/kernel/ports.ts';
import { ACCOUNT_SHUT, SAVED_SIGN_IN_REJECTED } from '#shared/answers/told-apart.ts';
import { isTimeYet } from '#shared/instants.ts';
import type { SteamClient, SteamError } from '../libraries/steam-client.ts';
import { accountRefusal, isClientToken, tokenRefusal } from '../libraries/tokens.ts';
import { Pending } from '../pending.ts';
import { timeLeftMs } from './web-session.ts';

/** Steam did not take the account's saved sign-in. Only a person can help. */
export class SignInRejected extends Error {}

/** The client tries again at least once a minute, unless it failed where nobody could catch it. */
const SILENT_MS = 150_000;
/** Steam leaves a web logon unanswered now and then, and the client does not ask twice. */
const WEB_LOGON_MS = 60_000;
const RENEWED_BEFORE_END_MS = 10 * 60_000;

/** So long no read brings Steam another logon. The supervisor tries sooner, ever more seldom. */
const REFUSED_MS = 16 * 60_000;
/** Steam's result codes where it has only failed itself: it is busy, or took too long. */
const PASSING_FAULTS = [3, 10, 16, 20, 35, 36, 37, 38, 48, 55, 79];
const PASSING_FAULT_MS = 5 * 60_000;

interface LineOptions {
  accountId: string;
  token: string;
  client: SteamClient;
  clock: Clock;
  logonId: number;
  onRenewed(older: string, token: string): void;
  onLoggedOn(): void;
  /** It has lost its connection, and is about to log on again. */
  onLost(): void;
  /** Steam has refused the logon. Answers what else there is to say of that. */
  onRefused(eresult: number | undefined): Error | undefined;
}

/**
 * One account's client on the line to Steam, from its only logon until it is given up. It comes
 * back by itself after a drop; whoever needs it waits for the same logon.
 */
export class AccountLine {
  readonly client: SteamClient;
  /** What it logs on with. */
  token: string;
  /** Logged on right now. */
  connected = false;
  /** Why it was given up. Nothing that this client still says counts then. */
  failure: Error | null = null;

  private readonly accountId: string;
  private readonly clock: Clock;
  private logon = new Pending<string>();
  private silentSinceMs: number;
  private web: WebSession | null = null;
  private webLogon: { session: Pending<WebSession>; askedAtMs: number } | null = null;
  private refusal: { atMs: number; restMs: number } | null = null;

  constructor({ accountId, token, client, clock, logonId, ...hearer }: LineOptions) {
    this.accountId = accountId;
    this.client = client;
    this.clock = clock;
    this.token = token;
    this.silentSinceMs = this.nowMs();

    client.on('loggedOn', () => {
      this.arrive();
      hearer.onLoggedOn();
    });
    client.on('disconnected', () => {
      this.lose();
      hearer.onLost();
    });
    client.on('error', (error) => {
      const { eresult } = error;
      const resting = this.connected ? undefined : hearer.onRefused(eresult);
      if (!this.connected && eresult !== undefined) {
        const restMs = PASSING_FAULTS.includes(eresult) ? PASSING_FAULT_MS : REFUSED_MS;
        this.refusal = { atMs: this.nowMs(), restMs };
      }
      this.fail(resting ?? this.explain(error));
    });
    client.on('steamGuard', () => this.fail(this.rejected(' and requested another Guard code')));
    client.on('refreshToken', (renewed) => {
      if (this.failure) return;
      const older = this.token;
      this.token = renewed;
      hearer.onRenewed(older, renewed);
    });
    client.on('webSession', (sessionId, cookies) => this.hearWebSession(sessionId, cookies));
    // The library fails over any other token where nobody can catch it.
    if (isClientToken(token))
      client.logOn({ refreshToken: token, machineName: 'Kestrova', logonID: logonId });
    else this.fail(this.rejected(': it is damaged'));
  }

  /** Whether it is still worth waiting for. */
  isAlive(): boolean {
    if (this.failure) return false;
    return this.connected || this.nowMs() - this.silentSinceMs < SILENT_MS;
  }

  /** Whether Steam has refused the logon lately. It counts that by address, for all accounts. */
  isRefused(): boolean {
    const { refusal } = this;
    return refusal !== null && !isTimeYet(refusal.atMs, refusal.restMs, this.nowMs());
  }

  /** The account's SteamID64, as soon as the client is logged on. */
  loggedOn(): Promise<string> {
    return this.logon.answer;
  }

  /**
   * The account's cookies. A session is replaced before its end, and once when a read was refused
   * with it: then `refused` names it, and everyone who had it gets the same new one.
   */
  webSession(refused?: WebSession): Promise<WebSession> {
    const { web } = this;
    if (this.failure) return Promise.reject(this.failure);
    const lastsMs = web ? timeLeftMs(web, this.clock.now()) : 0;
    if (web && web.sessionId !== refused?.sessionId && lastsMs > 0) {
      if (lastsMs < RENEWED_BEFORE_END_MS) this.logOnToWeb();
      return Promise.resolve(web);
    }
    return this.logOnToWeb();
  }

  private logOnToWeb(): Promise<WebSession> {
    this.webLogon ??= { session: new Pending(), askedAtMs: Number.NEGATIVE_INFINITY };
    const { session, askedAtMs } = this.webLogon;
    if (this.nowMs() - askedAtMs >= WEB_LOGON_MS) {
      this.webLogon.askedAtMs = this.nowMs();
      this.client.webLogOn();
    }
    return session.answer;
  }

  /** Gives the client up and logs it off. Who still waits for it hears why. */
  retire(why?: Error): void {
    if (this.failure) return;
    this.fail(why ?? new Error(`Steam client session for ${this.accountId} is not active`));
    this.leave();
  }

  private arrive(): void {
    const steamId64 = this.client.steamID?.getSteamID64();
    if (this.failure) {
      // A client that was told to log off while it was logging on arrives all the same.
      this.leave();
    } else if (steamId64) {
      this.connected = true;
      // The client goes on to the web by itself.
      const session = this.webLogon?.session ?? new Pending();
      this.webLogon = { session, askedAtMs: this.nowMs() };
      this.logon.resolve(steamId64);
    } else {
      this.fail(new Error('Steam client logged on without a SteamID'));
    }
  }

  private lose(): void {
    if (this.failure) return;
    this.connected = false;
    this.logon = new Pending();
    this.silentSinceMs = this.nowMs();
    this.web = null;
  }

  private fail(error: Error): void {
    if (this.failure) return;
    this.failure = error;
    this.connected = false;
    this.logon.reject(error);
    this.webLogon?.session.reject(error);
  }

  private leave(): void {
    try {
      this.client.logOff();
    } catch {
      // It is off the line already.
    }
  }

  private hearWebSession(sessionId: string, cookies: string[]): void {
    const steamId64 = this.client.steamID?.getSteamID64();
    // The next logon brings a session of its own.
    if (this.failure || !steamId64) return;
    const waiting = this.webLogon?.session;
    this.webLogon = null;
    if (sessionId) {
      this.web = { steamId64, sessionId, cookies: [...cookies] };
      waiting?.resolve(this.web);
    } else {
      waiting?.reject(new Error('Steam web session did not include sessionid'));
    }
  }

  private explain(error: SteamError): Error {
    const shut = accountRefusal(error);
    if (shut) {
      const help =
        'Steam tells more at help.steampowered.com; press Connect once it is open again.';
      return new SignInRejected(`${ACCOUNT_SHUT}: ${shut}. ${help}`);
    }
    const why = tokenRefusal(error);
    return why === undefined ? error : this.rejected(`: ${why}`);
  }

  private rejected(why: string): SignInRejected {
    return new SignInRejected(`${SAVED_SIGN_IN_REJECTED} for ${this.accountId}${why}`);
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}
