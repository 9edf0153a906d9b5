import type { Clock } from '#engine/kernel/clock.ts';
import type { GcConnectionStatus } from '#shared/venues/gc-session.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import type { OpenCoordinatorClient } from '../libraries/coordinator-client.ts';
import type { SteamClient } from '../libraries/steam-client.ts';
import { SignInRejected } from '../session/account-line.ts';
import type { SteamClientPool } from '../session/client-pool.ts';
import { GcSession } from './session.ts';
import { GcStanding } from './standing.ts';

const gcConnectAttempts = 2;

export interface Connected {
  connected: true;
  generation: number;
}

/** One account's way to the game coordinator, whichever client carries it at the moment. */
export class GcAccount {
  readonly standing: GcStanding;
  private session: GcSession | null = null;
  private connecting: Promise<Connected> | null = null;
  private signedOut = false;

  constructor(
    private readonly accountId: string,
    private readonly pool: Pick<SteamClientPool, 'connect' | 'giveUp'>,
    private readonly openClient: OpenCoordinatorClient,
    private readonly clock: Clock,
  ) {
    this.standing = new GcStanding(accountId, clock);
  }

  /** Everyone who wants the account waits for the same greeting: a second one would end the first. */
  connect(timeoutMs: number): Promise<Connected> {
    this.connecting ??= this.reach(timeoutMs).finally(() => {
      this.connecting = null;
    });
    return this.connecting;
  }

  /** Leaves the game and enters it again. */
  reenter(timeoutMs: number): Promise<Connected> {
    if (!this.connecting) this.session?.retire();
    return this.connect(timeoutMs);
  }

  disconnect(): void {
    this.signedOut = true;
    this.session?.retire();
    this.standing.signedOut();
  }

  status(): GcConnectionStatus {
    return this.standing.status(this.live() !== null);
  }

  live(): GcSession | null {
    return this.session?.isLive() ? this.session : null;
  }

  /** Gives the session up if its line is dead. What the game told last counts only after this. */
  async dropUnheard(): Promise<void> {
    const session = this.live();
    if (!session || (await session.isHeard()) || !session.isLive()) return;
    session.retire();
    this.pool.giveUp(this.accountId, session.steam);
    this.standing.note('Steam no longer answered; connecting anew');
  }

  private async reach(timeoutMs: number): Promise<Connected> {
    const { standing } = this;
    this.signedOut = false;
    for (let attempt = 1; ; attempt += 1) {
      const session = await this.openSession(timeoutMs);
      if (session.isLive()) break;
      try {
        await standing.restedFromGame();
        this.refuseSignedOut();
        // Steam logs off who starts the game while another computer plays.
        if (standing.blockedApp !== null) throw standing.blockedBy(standing.blockedApp);
        await session.greet(timeoutMs);
        this.refuseSignedOut();
        standing.arrived();
        break;
      } catch (error) {
        this.refuseSignedOut();
        if (standing.blockedApp !== null) throw standing.blockedBy(standing.blockedApp);
        if (attempt === gcConnectAttempts) {
          throw (await lacksGame(session.steam))
            ? standing.gameless()
            : standing.unreachable(error);
        }
        standing.note(
          `the CS2 Game Coordinator did not answer attempt ${attempt}; trying once more`,
        );
      }
    }
    return { connected: true, generation: standing.generation };
  }

  /**
   * The live session on the account's present Steam client, as soon as that is logged on, or else a
   * new one: a client that was not answered greets the game ever more seldom.
   */
  private async openSession(timeoutMs: number): Promise<GcSession> {
    try {
      const { user } = await this.pool.connect(this.accountId, { timeoutMs });
      this.refuseSignedOut();
      const session = this.live();
      if (session?.steam === user) return session;
      this.session?.retire();
      this.session = new GcSession(user, this.openClient, this.standing, this.clock);
      return this.session;
    } catch (error) {
      this.refuseSignedOut();
      // Without a sign-in nobody would ever hear that the other computer has stopped playing.
      if (error instanceof SignInRejected) this.standing.released();
      throw this.standing.unreachable(error);
    }
  }

  /** A person's sign-out ends the connect that is under way. */
  private refuseSignedOut(): void {
    if (this.signedOut) throw this.standing.absence();
  }
}

/** Whether the game stays silent since the account does not own it. False also where Steam does not say. */
async function lacksGame(steam: SteamClient): Promise<boolean> {
  const steamId = steam.steamID?.getSteamID64();
  if (steamId === undefined) return false;
  const free = { includePlayedFreeGames: true, includeFreeSub: true } as const;
  return steam.getUserOwnedApps(steamId, { filterAppids: [CS2], ...free }).then(
    ({ apps }) => !apps.some(({ appid }) => appid === CS2),
    () => false,
  );
}
