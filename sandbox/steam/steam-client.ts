import { EventEmitter } from 'node:events';
import type {
  SteamClient,
  SteamClientEvents,
  SteamError,
  SteamPersona,
} from '#engine/steam/libraries/steam-client.ts';
import type { SteamAccount } from './accounts.ts';
import { accessToken, claimsOf, REFRESH_TOKEN_MS, refreshToken } from './tokens.ts';
import type { SteamWorld } from './world.ts';

const RELOGIN_MS = 1000;
const UNANSWERED_MS = 5000;
const DIRECTORY_TRIES = 10;
const RENEWED_BEFORE_END_MS = REFRESH_TOKEN_MS / 2;

function steamError(name: string, eresult?: number): SteamError {
  return Object.assign(new Error(name), eresult === undefined ? {} : { eresult });
}

/** One client on the line to the simulated Steam, with the habits of the real one. */
export class SimulatedSteamClient extends EventEmitter<SteamClientEvents> implements SteamClient {
  steamID: { getSteamID64(): string } | null = null;
  wallet: SteamClient['wallet'] = null;
  playingState = { blocked: false, appid: 0 };
  playing: number[] = [];
  account: SteamAccount | undefined;

  private connecting = false;
  private token = '';
  /** Rises whenever what was under way is given up. */
  private line = 0;

  constructor(private readonly world: SteamWorld) {
    super();
    this.on('error', () => {});
  }

  logOn({ refreshToken }: { refreshToken: string }): void {
    process.nextTick(() => this.begin(refreshToken, true));
  }

  /** As in the library, a second logon fails where no caller can catch it. */
  private async begin(token: string, renews: boolean): Promise<void> {
    if (this.steamID) throw new Error('Already logged on, cannot log on again');
    if (this.connecting) throw new Error('Already attempting to log on, cannot log on again');
    this.connecting = true;
    this.token = token;
    this.line += 1;
    const { line } = this;

    for (let tries = 1; !this.world.online; tries += 1) {
      if (tries === DIRECTORY_TRIES) {
        this.connecting = false;
        this.emit('error', steamError('getaddrinfo ENOTFOUND api.steampowered.com'));
        return;
      }
      await this.world.clock.sleep(RELOGIN_MS);
      if (line !== this.line) return;
    }
    const answered = await this.world.behaviour.perform('logon');
    if (line !== this.line) return;
    if (answered) {
      this.connecting = false;
      this.hearAnswer(renews);
    } else {
      this.beginAgain(UNANSWERED_MS);
    }
  }

  private hearAnswer(renews: boolean): void {
    const { account, refusal } = this.world.judgeToken(this.token);
    if (refusal?.name === 'NeedsCode') {
      this.emit('steamGuard', null, () => {}, false);
      return;
    }
    if (refusal || !account) {
      this.emit('error', steamError(refusal?.name ?? 'AccessDenied', refusal?.eresult ?? 15));
      return;
    }
    this.account = account;
    this.steamID = { getSteamID64: () => account.steamId64 };
    this.wallet = { hasWallet: true, ...account.wallet };
    this.world.arrive(this, account);
    this.emit('loggedOn', { eresult: 1 }, null);
    if (account.playingElsewhere !== null) this.hearPlaying(account.playingElsewhere);
    if (renews) this.renewToken(account);
    this.webLogOn();
  }

  private renewToken({ steamId64 }: SteamAccount): void {
    const nowMs = this.world.clock.now().getTime();
    if (claimsOf(this.token).exp * 1000 - nowMs > RENEWED_BEFORE_END_MS) return;
    this.token = refreshToken(steamId64, nowMs);
    this.emit('refreshToken', this.token);
  }

  /** Another computer plays that game on the account, or none any more. */
  hearPlaying(appId: number | null): void {
    const playingState = { blocked: appId !== null, appid: appId ?? 0 };
    this.emit('playingState', playingState.blocked, playingState.appid);
    this.playingState = playingState;
  }

  logOff(): void {
    const wasOn = this.steamID !== null;
    this.hangUp();
    if (!wasOn) return;
    const { line } = this;
    this.world.clock.sleep(this.world.behaviour.latencyMs).then(() => {
      if (line !== this.line) return;
      this.emit('disconnected', 1, 'OK');
      this.steamID = null;
    });
  }

  private hangUp(): void {
    this.line += 1;
    this.connecting = false;
    this.playing = [];
    if (this.account) this.world.leave(this, this.account);
  }

  /** The connection breaks, and the client tries to come back. */
  lose(): void {
    if (!this.steamID && !this.connecting) return;
    if (this.steamID) {
      this.hangUp();
      this.emit('disconnected', 3, 'NoConnection');
      this.steamID = null;
    }
    this.beginAgain(RELOGIN_MS);
  }

  /** The client stops working without a word. */
  fallSilent(): void {
    this.hangUp();
    this.steamID = null;
  }

  private beginAgain(afterMs: number): void {
    this.connecting = false;
    this.line += 1;
    const { line } = this;
    this.world.clock.sleep(afterMs).then(() => {
      if (line === this.line) return this.begin(this.token, false);
    });
  }

  /** Steam ends the session for a reason that trying again does not mend. */
  expel(name: string, eresult: number): void {
    this.hangUp();
    this.emit('error', steamError(name, eresult));
    this.steamID = null;
  }

  webLogOn(): void {
    const { steamID, line } = this;
    if (!steamID) return;
    this.world.behaviour.perform('web-logon').then((answered) => {
      if (!answered || line !== this.line) return;
      const sessionId = this.world.webSession(steamID.getSteamID64());
      const token = accessToken(steamID.getSteamID64(), this.world.clock.now().getTime());
      this.emit('webSession', sessionId, [
        `steamLoginSecure=${encodeURIComponent(`${steamID.getSteamID64()}||${token}`)}`,
        `sessionid=${sessionId}`,
        'clientsessionid=5a6d',
      ]);
    });
  }

  gamesPlayed(appIds: number[]): void {
    if (!this.steamID) return;
    const before = this.playing;
    this.playing = [...appIds];
    for (const appId of appIds) if (!before.includes(appId)) this.tell('appLaunched', appId);
    for (const appId of before) if (!appIds.includes(appId)) this.tell('appQuit', appId);
  }

  /** Only the game coordinator's client listens to these. */
  private tell(event: 'appLaunched' | 'appQuit', appId: number): void {
    EventEmitter.prototype.emit.call(this, event, appId);
  }

  sendToGC(
    appId: number,
    messageType: number,
    _header: object | null,
    payload: Buffer,
    answer?: (appId: number, messageType: number, payload: Buffer) => void,
  ): void {
    const { account, line } = this;
    if (!this.steamID || !account) return;
    const reply = (type: number, body: Buffer) => {
      if (line !== this.line) return;
      if (answer) answer(appId, type, body);
      else this.emit('receivedFromGC', appId, type, body);
    };
    this.world.coordinatorMessages.get(messageType)?.({ account, payload, reply });
  }

  async getPersonas(steamIds: string[]): Promise<{ personas: Record<string, SteamPersona> }> {
    const answered = this.steamID && (await this.world.behaviour.perform('personas'));
    const personas: Record<string, SteamPersona> = {};
    for (const steamId of steamIds) {
      const account = this.world.accountOf(steamId);
      if (!answered || !account) {
        await this.world.clock.sleep(10_000);
        throw new Error('Request timed out');
      }
      personas[steamId] = {
        player_name: account.personaName,
        avatar_hash: Buffer.from(account.avatarHash, 'hex'),
      };
    }
    return { personas };
  }
}
