import { accountRef } from '#engine/db/reads/surfaces.ts';
import { isBuyingInGame, openMovesMark } from '#engine/db/work/game-work.ts';
import type { EngineContext, ReadsFacade } from '#engine/kernel/context.ts';
import { type Loop, Loops } from '#engine/kernel/loop.ts';
import type { SessionSupervisor } from './supervisor.ts';

const LOOK_AGAIN_MS = 5000;
const LOOK_MS = 500;
const WORTH_WAITING_MS = 30_000;
/** Moves that stand still for so long keep nobody waiting any more. */
const STILL_MS = 60_000;

/**
 * Has the Community show what came out of storage units. It keeps a copy of the inventory, which
 * Steam renews when the account enters the game, and the desk would stay in the game all day.
 */
export class CommunityCopy {
  private readonly loops = new Loops();

  constructor(
    private readonly context: EngineContext,
    private readonly sessions: Pick<SessionSupervisor, 'handshake' | 'reenterGame'>,
    private readonly reads: Pick<ReadsFacade, 'want'>,
  ) {}

  /** Something may have come out. */
  schedule(accountId: string): void {
    if (!this.isBehind(accountId)) return;
    const loop = this.loops.begin(accountId);
    if (loop) void this.run(accountId, loop);
  }

  /** Ends when the Community shows all that the account holds, or when that takes too long. */
  async shown(accountId: string, givesWay: () => boolean): Promise<void> {
    if (!this.isBehind(accountId)) return;
    this.schedule(accountId);
    const { clock } = this.context.ports;
    for (let waitedMs = 0; waitedMs < WORTH_WAITING_MS; waitedMs += LOOK_MS) {
      if (!this.isBehind(accountId) || givesWay()) break;
      await clock.sleep(LOOK_MS);
    }
    await this.sessions.handshake(accountId);
  }

  stop(): void {
    this.loops.stop();
  }

  private async run(accountId: string, loop: Loop): Promise<void> {
    const { clock } = this.context.ports;
    try {
      await this.movesEnded(accountId, loop);
      if (loop.stopped || !this.isBehind(accountId)) return;
      await this.sessions.reenterGame(accountId);
      const startedAfter = this.context.ports.gc.shownSince(accountId);
      if (startedAfter === null) return;
      const ref = accountRef('steam-trade-inventory');
      this.reads.want(accountId, { ref, startedAfter, priority: 'work' });
    } catch {
      // The record could not be read. The next news of the account tries again.
      await clock.sleep(LOOK_AGAIN_MS);
    } finally {
      this.loops.end(accountId, loop);
    }
  }

  /** A command puts its next moves on the record some moments after the last ones. */
  private async movesEnded(accountId: string, loop: Loop): Promise<void> {
    const { database, ports } = this.context;
    const nowMs = () => ports.clock.now().getTime();
    let mark = openMovesMark(database, accountId);
    let sinceMs = nowMs();
    while (!loop.stopped) {
      await ports.clock.sleep(LOOK_AGAIN_MS);
      const earlier = mark;
      mark = openMovesMark(database, accountId);
      if (mark !== earlier) sinceMs = nowMs();
      const isStill = mark === earlier && (mark === null || nowMs() - sinceMs >= STILL_MS);
      if (isStill && !isBuyingInGame(database, accountId)) return;
    }
  }

  private isBehind(accountId: string): boolean {
    const { gc } = this.context.ports;
    const isConnected = gc.connectionStatus(accountId).state === 'CONNECTED';
    return isConnected && gc.shownSince(accountId) === null;
  }
}
