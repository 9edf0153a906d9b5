/*
 * Implements the engine's login client against a simulated Steam, with its delays on the world's
 * clock. A start by QR code or password records what is being signed in to; then a code, an
 * approval on the phone or, without a guard, nothing more leads to `succeed`, which fills in the
 * token and emits `authenticated`. Success, cancelling and timeout all set `ended`, which keeps a
 * later success or timeout from being told.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import {
  GUARD_METHODS,
  type LoginClient,
  type LoginClientEvents,
} from '#engine/steam/libraries/login-client.ts';
import type { SteamAccount } from './accounts.ts';
import { refreshToken } from './tokens.ts';
import type { SteamWorld } from './world.ts';

const POLL_MS = 2000;

function refusal(name: string, eresult: number): Error {
  return Object.assign(new Error(name), { eresult });
}

/** One sign-in at the simulated Steam, polled for its outcome as the real one is. */
export class SimulatedLogin extends EventEmitter<LoginClientEvents> implements LoginClient {
  loginTimeout = 30_000;
  refreshToken?: string;
  accountName?: string;
  steamID: LoginClient['steamID'] = null;

  private started: { account?: SteamAccount; challengeUrl?: string } | undefined;
  private polling = false;
  private ended = false;

  constructor(private readonly world: SteamWorld) {
    super();
    // An `EventEmitter` throws when `error` is emitted and nobody listens; this empty listener
    // prevents that.
    this.on('error', () => {});
  }

  async startWithQR(): Promise<{ actionRequired: boolean; qrChallengeUrl?: string }> {
    await this.reachSteam();
    const qrChallengeUrl = `https://s.team/q/1/${randomUUID()}`;
    this.started = { challengeUrl: qrChallengeUrl };
    this.startPolling();
    return { actionRequired: true, qrChallengeUrl };
  }

  async startWithCredentials(details: { accountName: string; password: string }) {
    await this.reachSteam();
    const account = this.world.accounts.get(details.accountName.toLowerCase());
    // An unknown name and a wrong password get the same refusal.
    if (!account || account.password !== details.password) throw refusal('InvalidPassword', 5);
    this.started = { account };
    this.steamID = { getSteamID64: () => account.steamId64 };
    if (account.guard.length === 0) {
      this.succeedSoon(account);
      return { actionRequired: false };
    }
    // Only a method ending in `confirmation` begins the polling here, and with it the timeout. A
    // sign-in by code alone never times out in this class.
    if (account.guard.some((method) => method.endsWith('confirmation'))) this.startPolling();
    const types = new Map([...GUARD_METHODS].map(([type, method]) => [method, type]));
    const validActions = account.guard.map((method) => ({ type: types.get(method) ?? 0 }));
    return { actionRequired: true, validActions };
  }

  /**
   * A wrong code leaves `started` and `ended` alone, so another may be tried in the same session.
   * The code is put in upper case before it is compared, so `guardCode` must be stored in that
   * form.
   */
  async submitSteamGuardCode(code: string): Promise<void> {
    const account = this.started?.account;
    if (!account) throw new Error('Login session has not been started yet');
    if (this.ended) throw new Error('Login attempt has been canceled');
    await this.reachSteam();
    if (code.toUpperCase() !== account.guardCode) {
      const byMail = account.guard.includes('email-code');
      throw byMail ? refusal('InvalidLoginAuthCode', 65) : refusal('TwoFactorCodeMismatch', 88);
    }
    this.succeedSoon(account);
  }

  /**
   * Answers whether it was polling before the call, so a sign-in by code alone gives false even
   * though it is ended too.
   */
  cancelLoginAttempt(): boolean {
    const { polling } = this;
    this.ended = true;
    this.polling = false;
    return polling;
  }

  /** Whether the account's phone shows this sign-in, or the code with the address is this one. */
  waitsFor(accountName: string, challengeUrl?: string): boolean {
    if (this.ended || !this.started) return false;
    const { account, challengeUrl: ownUrl } = this.started;
    if (challengeUrl !== undefined) return ownUrl === challengeUrl;
    return (
      account?.accountName === accountName && account.guard.some((m) => m.endsWith('confirmation'))
    );
  }

  approve(account: SteamAccount): void {
    this.emit('remoteInteraction');
    this.succeedSoon(account, POLL_MS);
  }

  private succeedSoon(account: SteamAccount, afterMs = 0): void {
    this.world.clock.sleep(afterMs).then(() => this.succeed(account));
  }

  private succeed(account: SteamAccount): void {
    // The sign-in may have been cancelled or finished during the sleep.
    if (this.ended) return;
    this.accountName = account.accountName;
    this.steamID = { getSteamID64: () => account.steamId64 };
    this.refreshToken = refreshToken(account.steamId64, this.world.clock.now().getTime());
    // Listeners run inside `emit`, so the name, id and token must be set before it.
    this.emit('authenticated');
    this.cancelLoginAttempt();
  }

  /**
   * Callers set `started` first, since the announcement reads it, and do not await this, as it
   * lasts for the whole `loginTimeout`.
   */
  private async startPolling(): Promise<void> {
    this.polling = true;
    this.world.onWaitingLogin({
      accountName: this.started?.account?.accountName,
      challengeUrl: this.started?.challengeUrl,
    });
    await this.world.clock.sleep(this.loginTimeout);
    if (this.ended) return;
    this.emit('timeout');
    this.cancelLoginAttempt();
  }

  private async reachSteam(): Promise<void> {
    await this.world.clock.sleep(this.world.behaviour.latencyMs);
    if (!this.world.online) throw new Error('getaddrinfo ENOTFOUND api.steampowered.com');
  }
}
