import type { EventEmitter } from 'node:events';
import { loadLibrary } from './load-library.ts';

/** A failure that Steam explains with one of its result codes. */
export interface SteamError extends Error {
  eresult?: number;
}

export interface SteamClientEvents {
  loggedOn: [details: unknown, parental: unknown];
  /** The client logs on again by itself, unless it was told to log off. */
  disconnected: [eresult: number, message?: string];
  /** The client has given up and stays logged off. */
  error: [error: SteamError];
  /** Steam wants a code: it did not accept the token. */
  steamGuard: [domain: string | null, answer: (code: string) => void, lastCodeWrong: boolean];
  refreshToken: [refreshToken: string];
  webSession: [sessionId: string, cookies: string[]];
  playingState: [blocked: boolean, playingApp: number];
  receivedFromGC: [appId: number, messageType: number, payload: Buffer];
}

export interface SteamPersona {
  player_name?: string | null;
  avatar_hash?: Buffer | string | null;
}

/** One account's line to the Steam network. */
export interface SteamClient extends EventEmitter<SteamClientEvents> {
  readonly steamID: { getSteamID64(): string } | null;
  readonly wallet: { hasWallet: boolean; currency: number; balance: number } | null;
  /** Blocked while another computer plays on the account, and then the game it plays. */
  readonly playingState: { blocked: boolean; appid: number };
  logOn(details: { refreshToken: string; machineName: string }): void;
  logOff(): void;
  /** Announces `webSession`. After each logon the client does this by itself. */
  webLogOn(): void;
  gamesPlayed(appIds: number[]): void;
  sendToGC(
    appId: number,
    messageType: number,
    protoBufHeader: object | null,
    payload: Buffer,
    answer?: (appId: number, messageType: number, payload: Buffer) => void,
  ): void;
  getPersonas(steamIds: string[]): Promise<{ personas: Record<string, SteamPersona> }>;
}

export type OpenSteamClient = () => SteamClient;

/** Steam answers within a second, or the answer was lost. */
const RENEWAL_MS = 20_000;

function mendedSteamUser() {
  const SteamUser = loadLibrary('steam-user');
  return class extends SteamUser {
    private renews: object | undefined;

    /**
     * After a logon the library waits for the renewal of its token before it sends heartbeats and
     * logs on to the web. A refused renewal would end the engine, an unanswered one the connection.
     */
    override _getLoginSession() {
      const session = super._getLoginSession();
      if (session !== this.renews) {
        this.renews = session;
        const renew = session.renewRefreshToken.bind(session);
        session.renewRefreshToken = () => Promise.race([renew().catch(() => false), notRenewed()]);
      }
      return session;
    }

    /**
     * A connection that closes during the logon makes the library try again in a second. It then
     * takes the closed connection for a wish to log off, and would stay silent for good.
     */
    override _handleConnectionClose(connection: object): void {
      super._handleConnectionClose(connection);
      if (!this.steamID) this._connectionClosed = false;
    }

    /** The library tries a failed web logon again without asking whether it is still logged on. */
    override webLogOn(): void {
      if (this.steamID) super.webLogOn();
    }
  };
}

let SteamUser: ReturnType<typeof mendedSteamUser> | undefined;

function notRenewed(): Promise<false> {
  return new Promise((resolve) => {
    setTimeout(() => resolve(false), RENEWAL_MS).unref();
  });
}

export function openSteamClient(): SteamClient {
  SteamUser ??= mendedSteamUser();
  const client = new SteamUser({
    autoRelogin: true,
    dataDirectory: null,
    machineIdType: SteamUser.EMachineIDType.AlwaysRandom,
    renewRefreshTokens: true,
  });
  // Without listeners an error ends the process, and a wanted code is asked for on the console.
  client.on('error', () => {});
  client.on('steamGuard', () => {});
  return client;
}

/** Whether a client can log on with the token: Steam issues others for browsers and phones. */
export function isClientToken(token: string): boolean {
  try {
    const claims = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
    const isWhole = token.split('.').length === 3 && /^\d{17}$/.test(claims.sub);
    return isWhole && claims.iss === 'steam' && claims.aud.includes('client');
  } catch {
    return false;
  }
}
