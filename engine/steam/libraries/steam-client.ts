import type { EventEmitter } from 'node:events';
import type { Clock } from '#engine/kernel/clock.ts';
import { errorText } from '#shared/errors.ts';
import { noteOddAnswer } from '#shared/venues/odd-answers.ts';
import { within } from '../pending.ts';
import { loadLibrary } from './load-library.ts';
import { tokenRefusal } from './tokens.ts';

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

/** Where a Steam client gets its tokens and cookies from. */
export interface TokenSession {
  refreshToken: string;
  accessToken: string | null;
  /** Whether Steam gave a new token. */
  renewRefreshToken(): Promise<boolean>;
  getWebCookies(): Promise<string[]>;
}

/** One account's line to the Steam network, as the library has it. */
export interface UnmendedClient extends EventEmitter<SteamClientEvents> {
  readonly steamID: { getSteamID64(): string } | null;
  /** Blocked while another computer plays on the account, and then the game it plays. */
  readonly playingState: { blocked: boolean; appid: number };
  /** Absent until Steam has told of it, a moment after the logon. */
  readonly wallet?: { currency: number } | null;
  logOn(details: { refreshToken: string; machineName: string; logonID: number }): void;
  logOff(): void;
  /** Announces `webSession`. After each logon the client does this by itself. */
  webLogOn(): void;
  gamesPlayed(appIds: number[]): void;
  sendToGC(
    appId: number,
    messageType: number,
    protoBufHeader: object | null,
    payload: Buffer,
    /** Gets the reply to this very message, which is then not announced. */
    reply?: (...answer: SteamClientEvents['receivedFromGC']) => void,
  ): void;
  getPersonas(steamIds: string[]): Promise<{ personas: Record<string, SteamPersona> }>;
  getUserOwnedApps(
    steamId: string,
    options: { filterAppids: number[]; includePlayedFreeGames: true; includeFreeSub: true },
  ): Promise<{ apps: { appid: number }[] }>;
}

export interface SteamClient extends UnmendedClient {
  /** Ends when Steam's end of the line answers, and never where it has gone without a word. */
  ping(): Promise<void>;
}

export type OpenSteamClient = (clock: Clock) => SteamClient;

/** Steam answers within a second, or the answer was lost. */
const RENEWAL_MS = 20_000;
/** After so long the library no longer knows what an answer belongs to. */
const FORGOTTEN_MS = 120_000;

function mendedSteamUser() {
  const SteamUser = loadLibrary('steam-user');
  return class extends SteamUser {
    /** It was told to log off, or has given up. */
    private isOver = false;
    private mended: TokenSession | undefined;
    /** Ends when no answer to a renewal can come any more. */
    private renewal: Promise<void> | undefined;

    constructor(private readonly clock: Clock) {
      super({
        autoRelogin: true,
        dataDirectory: null,
        // Steam watches over logons from computers that it has never seen.
        machineIdType: SteamUser.EMachineIDType.AccountNameGenerated,
        // Over the other protocol nobody can ask whether Steam is still there.
        protocol: SteamUser.EConnectionProtocol.WebSocket,
        renewRefreshTokens: true,
      });
      // Without listeners an error ends the process, and a wanted code is asked for on the console.
      this.on('error', () => {
        this.isOver = true;
      });
      this.on('steamGuard', () => {});
    }

    override logOff(): void {
      this.isOver = true;
      super.logOff();
    }

    /** By itself the library believes only the third silence, after two minutes. */
    ping(): Promise<void> {
      return new Promise((answered) => this._connection.stream.sendPing(answered));
    }

    /**
     * The library mistakes a connection that closed during the logon for a wish to log off, and
     * would stay silent for good. A real wish it forgets while Steam owes it the answer to a logon:
     * it would log on again and end the session of the client that took its place.
     */
    override async _doConnection(): Promise<void> {
      if (this.isOver) return;
      this._connectionClosed = false;
      await super._doConnection();
    }

    /** What the library cannot read it throws at nobody, which would end the engine for all accounts. */
    override _handleMessage(...message: unknown[]): void {
      try {
        super._handleMessage(...message);
      } catch (error) {
        const [{ msg }] = message as [{ msg: number }];
        noteOddAnswer(`Steam (message ${msg})`, errorText(error).replace(/\d+/g, '…'));
      }
    }

    /** The library tries a failed web logon again without asking whether it is still logged on. */
    override webLogOn(): void {
      if (this.steamID && !this.isOver) super.webLogOn();
    }

    override _getLoginSession(): TokenSession {
      const session = super._getLoginSession();
      if (session !== this.mended) {
        this.mended = session;
        this.mendRenewal(session);
        this.mendCookies(session);
      }
      return session;
    }

    /**
     * After its first logon the library waits for a renewal of its token before it goes on. A refused
     * one would end the engine, an unanswered one the connection. The older token ends with the
     * renewal, so that even a late answer is worth having.
     */
    private mendRenewal(session: TokenSession): void {
      const renew = session.renewRefreshToken.bind(session);
      session.renewRefreshToken = async () => {
        const renewal = renew().then((isNew) => {
          if (!isNew) return;
          this._logOnDetails.access_token = session.refreshToken;
          this.emit('refreshToken', session.refreshToken);
        });
        this.renewal = within(this.clock, renewal, FORGOTTEN_MS, 'no answer').catch(() => {});
        await within(this.clock, renewal, RENEWAL_MS, 'no answer').catch(() => {});
        // What is left of this logon must not be done to the next one.
        if (this.isOver || this._loginSession !== session) await new Promise(() => {});
        return false;
      };
    }

    /**
     * For ten minutes the library gives out the same cookies again, though a new web logon is only
     * asked for because Steam refused them. And it never tells when Steam refuses the token itself.
     */
    private mendCookies(session: TokenSession): void {
      const getCookies = session.getWebCookies.bind(session);
      session.getWebCookies = async () => {
        const asked = session.refreshToken;
        try {
          return await getCookies();
        } catch (error) {
          if (!tokenRefusal(error as SteamError)) throw error;
          // Its successor may be on the way. The library then asks again, with that one.
          await this.renewal;
          if (session.refreshToken === asked) {
            this.emit('error', error as SteamError);
            this.logOff();
          }
          throw error;
        } finally {
          session.accessToken = null;
        }
      };
    }
  };
}

let SteamUser: ReturnType<typeof mendedSteamUser> | undefined;

export function openSteamClient(clock: Clock): SteamClient {
  SteamUser ??= mendedSteamUser();
  return new SteamUser(clock);
}
