import { randomUUID } from 'node:crypto';
import type { Clock } from '#engine/kernel/clock.ts';
import type { AuthPort, WebSession } from '#engine/kernel/ports.ts';
import type {
  CredentialLoginAnswer,
  GuardMethod,
  LoginState,
  QrLoginChallenge,
  SignedIn,
  SteamAuthStatus,
} from '#shared/answers/accounts.ts';
import { NO_SAVED_SIGN_IN, SIGN_IN_GONE } from '#shared/answers/told-apart.ts';
import {
  GUARD_METHODS,
  type LoginClient,
  type OpenLoginClient,
} from '../libraries/login-client.ts';
import type { SteamClientPool } from './client-pool.ts';
import { Login, OtherPhone } from './login.ts';
import type { LogonRests } from './logon-rests.ts';
import type { SavedSignIns } from './saved-sign-ins.ts';

/** Signs accounts in to Steam, and knows who has been signed in since the engine started. */
export class SteamSignIn implements AuthPort {
  /** Told of each account that a person wants connected. */
  onWelcomed: (accountId: string) => void = () => {};
  private readonly logins = new Map<string, Login>();
  private readonly signedIn = new Map<string, SignedIn>();

  constructor(
    private readonly saved: SavedSignIns,
    private readonly openLogin: OpenLoginClient,
    private readonly pool: SteamClientPool,
    private readonly clock: Clock,
    private readonly rests: LogonRests,
  ) {}

  async beginQrLogin(onlySteamId64?: string): Promise<QrLoginChallenge> {
    const login = await this.open('', onlySteamId64);
    const { qrChallengeUrl } = await login.start((client) => client.startWithQR());
    if (!qrChallengeUrl) throw new Error('Steam did not return a QR challenge URL');
    const { expiresAtMs } = login;
    return { challengeUrl: qrChallengeUrl, sessionHandle: this.keep(login), expiresAtMs };
  }

  async pollQrLogin(sessionHandle: string): Promise<LoginState> {
    return this.login(sessionHandle).state();
  }

  async beginCredentialLogin(
    accountId: string,
    accountName: string,
    password: string,
  ): Promise<CredentialLoginAnswer> {
    const login = await this.open(accountId.trim() || accountName);
    const start = await login.start((client) =>
      client.startWithCredentials({ accountName, password }),
    );
    if (!start.actionRequired) return login.outcome();
    const methods = (start.validActions ?? [])
      .map(({ type }) => GUARD_METHODS.get(type))
      .filter((method): method is GuardMethod => method !== undefined);
    const { expiresAtMs } = login;
    return { kind: 'guard-prompt', sessionHandle: this.keep(login), methods, expiresAtMs };
  }

  async submitGuardCode(sessionHandle: string, code: string): Promise<SignedIn> {
    return this.login(sessionHandle).submitCode(code);
  }

  async cancelLogin(sessionHandle: string): Promise<void> {
    this.logins.get(sessionHandle)?.cancel();
    this.logins.delete(sessionHandle);
  }

  async refreshSession(accountId: string): Promise<SignedIn> {
    this.pool.welcome(accountId);
    await this.requireSaved(accountId);
    const { steamId64 } = await this.pool.getWebSession(accountId);
    return this.note(accountId, { kind: 'authed', accountName: accountId, steamId64 });
  }

  async getWebSession(accountId: string, refused?: WebSession): Promise<WebSession> {
    if (!this.signedIn.has(accountId)) await this.requireSaved(accountId);
    const session = await this.pool.getWebSession(accountId, { refused });
    if (!this.signedIn.has(accountId)) {
      const { steamId64 } = session;
      this.note(accountId, { kind: 'authed', accountName: accountId, steamId64 });
    }
    return session;
  }

  async signOut(accountId: string): Promise<void> {
    this.signedIn.delete(accountId);
    this.pool.signOut(accountId);
  }

  isSignedOut(accountId: string): boolean {
    return this.pool.isSignedOut(accountId);
  }

  welcome(accountId: string): void {
    this.pool.welcome(accountId);
    this.onWelcomed(accountId);
  }

  async forgetSignIn(accountId: string): Promise<void> {
    await this.signOut(accountId);
    await this.saved.forget(accountId);
  }

  /**
   * Whoever is signed in is so by what is saved. The vault is asked about them only while it has yet to
   * take a renewed sign-in: the window asks for all accounts every few seconds.
   */
  async hasStoredCredential(accountId: string): Promise<boolean> {
    if (this.signedIn.has(accountId) && !this.saved.owesVault(accountId)) return true;
    return (await this.saved.token(accountId)) !== null;
  }

  rejection(accountId: string): string | null {
    return this.pool.rejection(accountId);
  }

  async status(accountId: string): Promise<SteamAuthStatus> {
    const restsUntil = await this.pool.restsUntil(accountId);
    const isOut = this.rejection(accountId) !== null || this.pool.isRefused(accountId);
    if (isOut || restsUntil) this.signedIn.delete(accountId);
    const signedIn = this.signedIn.get(accountId);
    if (signedIn) {
      const { steamId64, accountName } = signedIn;
      return { kind: 'authenticated', steamId64, accountName };
    }
    return (await this.saved.token(accountId))
      ? { kind: 'signed-out', ...(restsUntil && { restsUntil }) }
      : { kind: 'expired', reason: 'no-refresh-token' };
  }

  private async open(accountId: string, onlySteamId64?: string): Promise<Login> {
    await this.rests.load();
    const resting = this.rests.refusal(accountId.trim() || undefined);
    if (resting) throw resting;
    const client = this.openLogin();
    return new Login(client, this.clock, async (login) => {
      const { accountName, steamID } = client;
      // Before anything is taken over: that account may be signed out on purpose.
      if (onlySteamId64 && steamID?.getSteamID64() !== onlySteamId64) {
        throw new OtherPhone(accountName ?? 'another account');
      }
      return this.complete(login, client, accountId.trim());
    });
  }

  /** Takes over a sign-in that Steam has accepted. */
  private async complete(login: Login, client: LoginClient, wantedId: string): Promise<SignedIn> {
    const { refreshToken } = client;
    if (!refreshToken) throw new Error('Steam authenticated without a refresh token');
    const steamId64 = client.steamID?.getSteamID64();
    if (!steamId64) throw new Error('Steam authenticated without a SteamID');
    const accountName = client.accountName || wantedId;
    if (!accountName) throw new Error('Steam authenticated without an account name');
    const accountId = wantedId || accountName.trim().toLowerCase();

    const isNew = !(await this.hasStoredCredential(accountId));
    // With the new token it would be connected, also when the person thinks better of it.
    if (this.rejection(accountId) !== null) this.pool.signOut(accountId);
    // The pool takes the token from the vault, and so finds out that it is a new one.
    await this.saved.store(accountId, refreshToken);
    await this.pool.getWebSession(accountId, { expectedSteamId64: steamId64, isSigningIn: true });
    if (!login.isOpen() && (isNew || this.isSignedOut(accountId))) {
      // Of an account that a person did not want after all, nothing stays.
      await (isNew ? this.forgetSignIn(accountId) : this.signOut(accountId));
      throw new Error('Login cancelled');
    }
    return this.note(accountId, { kind: 'authed', accountName, steamId64 });
  }

  private async requireSaved(accountId: string): Promise<void> {
    if (!(await this.saved.token(accountId))) {
      throw new Error(`${NO_SAVED_SIGN_IN} for ${accountId}`);
    }
  }

  private note(accountId: string, signedIn: SignedIn): SignedIn {
    this.signedIn.set(accountId, signedIn);
    return signedIn;
  }

  private login(sessionHandle: string): Login {
    const login = this.logins.get(sessionHandle);
    if (!login) throw new Error(`Steam login session ${sessionHandle} ${SIGN_IN_GONE}`);
    return login;
  }

  private keep(login: Login): string {
    for (const [handle, old] of this.logins) if (old.isForgotten()) this.logins.delete(handle);
    const sessionHandle = randomUUID();
    this.logins.set(sessionHandle, login);
    return sessionHandle;
  }
}
