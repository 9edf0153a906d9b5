import type { SteamAccount } from '../accounts.ts';
import type { Line } from '../lines.ts';
import { RESULT } from '../results.ts';
import type { SteamWorld } from '../world.ts';
import { GameServer } from './game-server.ts';
import { type Header, pack, read, requireBesideSteam, unpack, write } from './messages.ts';
import { serveSignIn } from './sign-in-server.ts';

const EMsg: Record<string, number> = requireBesideSteam('./enums/EMsg.js');
const CS2 = 730;
/** So seldom that a week of them takes no time. */
const HEARTBEAT_SECONDS = 86_400;

interface Logon {
  access_token: string;
  /** The library calls it `logonID`. */
  obfuscated_private_ip?: { v4?: number };
}

interface Socket {
  tell(message: Buffer): void;
  hangUp(): void;
  /** Nothing gets through any more, either way. */
  fallSilent(): void;
}

export class SteamServer implements Line {
  account: SteamAccount | undefined;
  readonly game: GameServer;
  logonId = 0;

  constructor(
    private readonly world: SteamWorld,
    private readonly socket: Socket,
  ) {
    this.game = new GameServer(
      world,
      () => this.account,
      (message) => this.tell('ClientFromGC', 'CMsgGCClient', message),
    );
  }

  async hear(message: Buffer): Promise<void> {
    const { type, header, body } = unpack(message);
    switch (type) {
      case EMsg.ClientLogon:
        return this.logOn(read<Logon>('CMsgClientLogon', body));
      case EMsg.ClientLogOff:
        return (await this.world.behaviour.perform('logoff')) ? this.expel(RESULT.ok) : undefined;
      case EMsg.ServiceMethodCallFromClient:
      case EMsg.ServiceMethodCallFromClientNonAuthed:
        return this.serve(header, body);
      case EMsg.ClientGamesPlayedWithDataBlob: {
        const playing = read<{ games_played?: { game_id: string }[] }>(
          'CMsgClientGamesPlayed',
          body,
        );
        return this.play((playing.games_played ?? []).map(({ game_id }) => Number(game_id)));
      }
      case EMsg.ClientToGC:
        return this.game.hear(read<{ payload: Buffer }>('CMsgGCClient', body).payload);
      case EMsg.ClientRequestFriendData: {
        const { friends } = read<{ friends: string[] }>('CMsgClientRequestFriendData', body);
        return this.showPersonas(friends);
      }
    }
  }

  open(): void {
    this.world.lines.add(this);
  }

  close(): void {
    this.world.lines.delete(this);
    const others = this.game.isPlayed ? this.others() : [];
    this.game.play(false);
    this.account = undefined;
    for (const line of others) line.tellPlaying();
  }

  lose(): void {
    this.socket.hangUp();
  }

  loseUnheard(): void {
    this.socket.fallSilent();
  }

  expel(eresult: number): void {
    this.tell('ClientLoggedOff', 'CMsgClientLoggedOff', { eresult });
    this.lose();
  }

  tellPlaying(ownApp = 0): void {
    const elsewhere = this.playedElsewhere();
    const playing = { playing_blocked: elsewhere !== null, playing_app: elsewhere ?? ownApp };
    this.tell('ClientPlayingSessionState', 'CMsgClientPlayingSessionState', playing);
  }

  private playedElsewhere(): number | null {
    const isPlayed = this.others().some(({ game }) => game.isPlayed);
    return this.account?.playingElsewhere ?? (isPlayed ? CS2 : null);
  }

  /** The account's other lines. */
  private others(): Line[] {
    const { account } = this;
    const all = account ? this.world.linesOf(account.accountName) : [];
    return all.filter((line) => line !== this);
  }

  private async logOn({ access_token: token, ...logon }: Logon): Promise<void> {
    if (!(await this.world.behaviour.perform('logon'))) return;
    const account = this.world.judgeToken(token);
    const isRefused = typeof account === 'number';
    // Steam counts those that it refuses, too.
    const isTaken = this.world.logons.take(isRefused ? '' : account.accountName);
    if (isRefused || !isTaken) {
      const refusal = { eresult: isTaken ? account : RESULT.rateLimited };
      this.tell('ClientLogOnResponse', 'CMsgClientLogonResponse', refusal);
      return;
    }
    this.logonId = logon.obfuscated_private_ip?.v4 ?? 0;
    // From one address and with the same id, they count as one machine: the newer replaces the older.
    for (const line of this.world.linesOf(account.accountName)) {
      if (line.logonId === this.logonId) line.expel(RESULT.loggedOnAgain);
    }
    this.account = account;
    const welcome = { eresult: RESULT.ok, heartbeat_seconds: HEARTBEAT_SECONDS };
    this.tell('ClientLogOnResponse', 'CMsgClientLogonResponse', welcome);
    const currency = this.world.walletOf(account.accountName)?.currency;
    const wallet = { has_wallet: currency !== undefined, currency };
    this.tell('ClientWalletInfoUpdate', 'CMsgClientWalletInfoUpdate', wallet);
    if (this.playedElsewhere() !== null) this.tellPlaying();
  }

  private async serve({ jobid_source, target_job_name = '' }: Header, body: Buffer): Promise<void> {
    const answer =
      target_job_name === 'Player.GetOwnedGames#1'
        ? this.showGames(body)
        : await serveSignIn(this.world, target_job_name, body);
    if (!answer) return;
    const { eresult } = answer;
    const header = { jobid_target: jobid_source, target_job_name, eresult };
    this.socket.tell(pack(EMsg.ServiceMethodResponse ?? 0, header, answer.body));
  }

  private showGames(body: Buffer): { eresult: number; body: Buffer } {
    const { steamid } = read<{ steamid: string }>('CPlayer_GetOwnedGames_Request', body);
    const games = this.world.accountOf(steamid)?.lacksGame ? [] : [{ appid: CS2 }];
    const shown = { game_count: games.length, games };
    return { eresult: RESULT.ok, body: write('CPlayer_GetOwnedGames_Response', shown) };
  }

  private async play(appIds: number[]): Promise<void> {
    const isStart = appIds.includes(CS2) && !this.game.isPlayed;
    if (isStart && this.playedElsewhere() !== null) return this.expel(RESULT.loggedInElsewhere);
    this.game.play(appIds.includes(CS2));
    await this.world.clock.sleep(this.world.behaviour.latencyMs);
    this.tellPlaying(appIds[0]);
    for (const line of this.others()) line.tellPlaying();
  }

  private async showPersonas(steamIds: string[]): Promise<void> {
    if (!(await this.world.behaviour.perform('personas'))) return;
    const friends = steamIds.flatMap((friendid) => {
      const account = this.world.accountOf(friendid);
      if (!account) return [];
      const { personaName: player_name, avatarHash } = account;
      return [{ friendid, player_name, avatar_hash: Buffer.from(avatarHash, 'hex') }];
    });
    this.tell('ClientPersonaState', 'CMsgClientPersonaState', { friends });
  }

  private tell(message: string, name: string, fields: object): void {
    const { account } = this;
    const header = account ? { steamid: account.steamId64, client_sessionid: 1 } : {};
    this.socket.tell(pack(EMsg[message] ?? 0, header, write(name, fields)));
  }
}
