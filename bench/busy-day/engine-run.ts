/*
 * Starts a real trading engine on the surroundings it is given and fills in played venues where it
 * has no readers. The constructor opens the database and Steam, builds the engine, swaps in the
 * played services and a new scheduler, and only then connects the accounts, whose loops depend on
 * those. Every clock of the run wraps the one outside, so a kill stops its sleepers while time
 * goes on for the next run. What must survive a kill lies in the database file or the
 * surroundings.
 */
import { VenueConnectionStore } from '#engine/db/csfloat/connections.ts';
import { TradingDatabase } from '#engine/db/database.ts';
import { csfloatSurfaces, type Surface } from '#engine/db/reads/surfaces.ts';
import type { Clock } from '#engine/kernel/clock.ts';
import { TradingEngine } from '#engine/kernel/engine.ts';
import type { EnginePorts, Vault } from '#engine/kernel/ports.ts';
import { walkersOf } from '#engine/kernel/readers.ts';
import { proofDemand } from '#engine/kernel/refresh/demand.ts';
import { RefreshScheduler } from '#engine/kernel/refresh/scheduler.ts';
import type { Walker, Walkers } from '#engine/kernel/refresh/walkers.ts';
import { RetryService } from '#engine/kernel/retry.ts';
import type { Services } from '#engine/kernel/services.ts';
import { openSteam } from '#engine/steam/open-steam.ts';
import type { SteamWorld } from '#sandbox/steam/world.ts';
import { LoopClock, RunClock } from './clocks.ts';
import { carryMoves } from './moves.ts';
import type { PlayedVenues } from './venues.ts';
import { PlayedWork } from './work.ts';

/** What the engine has no readers for yet. */
const PLAYED: readonly Surface[] = [
  'steam-market',
  'steam-market-history',
  'steam-wallet',
  'steam-trade-offers',
  'steam-trade-history',
  ...csfloatSurfaces,
];

/** What is there whether the engine runs or not. */
export interface Surroundings {
  path: string;
  clock: Clock;
  world: SteamWorld;
  vault: Vault;
  venues: PlayedVenues;
}

/** One run of the engine, from its start until it is killed. */
export class EngineRun {
  readonly database: TradingDatabase;
  readonly engine: TradingEngine;
  readonly services: Services;
  readonly work: PlayedWork;
  readonly loops: LoopClock;
  killed = false;
  private readonly clock: RunClock;
  private readonly steam: ReturnType<typeof openSteam>;

  constructor(private readonly around: Surroundings) {
    const { path, clock, vault, venues, world } = around;
    this.clock = new RunClock(clock);
    // Wraps the run's clock and not the outer one, so that the account loops also stay asleep
    // after a kill.
    this.loops = new LoopClock(this.clock);
    this.database = new TradingDatabase(path, () => clock.now().toISOString());
    // No power fails in this world, nobody else opens the record, and a day should take a minute.
    this.database.raw.pragma('synchronous = OFF');
    // The file stays locked while this connection is open, so a run must be killed before the next
    // one opens the same path.
    this.database.raw.pragma('locking_mode = EXCLUSIVE');
    this.steam = openSteam(vault, this.clock, world, () => Promise.reject(new Error('No web')));
    // Only the clock and Steam's ports are there; the cast hides from the compiler that others may
    // be absent.
    const ports = { clock: this.clock, ...this.steam.ports } as unknown as EnginePorts;
    this.engine = new TradingEngine(this.database, ports, () => {});
    this.services = this.engine.services;
    this.work = new PlayedWork(this.engine.context, venues);
    this.joinPlayed();
    for (const account of world.accounts.values()) this.connect(account);
  }

  /** The process ends in the middle of whatever it does. */
  kill(): void {
    // Set before the database closes, so that errors from work still under way are recognised as
    // those of a dead run.
    this.killed = true;
    this.clock.kill();
    this.database.close();
    void this.steam.close();
  }

  /**
   * Happens anew in each run, on a record that may already know the account from the run before.
   */
  private connect({ accountName, steamId64 }: { accountName: string; steamId64: string }): void {
    const now = this.database.now();
    this.database.ensureAccount(accountName, steamId64, accountName, now);
    new VenueConnectionStore(this.database).connect({
      accountId: accountName,
      venue: 'csfloat',
      remoteSteamId: steamId64,
      credentialRef: `csfloat-key:${accountName}`,
      credentialVersion: 1,
      generation: 1,
      now,
    });
    void this.services.sessions?.connect(accountName);
    // Runs beside everything else and never returns. While the run lives, an error is thrown on
    // and not swallowed.
    carryMoves(this.engine, accountName).catch((error) => {
      // Of a process that is dead, an answer that still comes finds the record closed.
      if (!this.killed) throw error;
    });
  }

  /** Builds scheduler and retry service anew, so that they know the played venues too. */
  private joinPlayed(): void {
    const { work, services } = this;
    const { context, settler } = this.engine;
    const { database, ports } = context;
    // Changes the engine's own services object in place, so whoever holds that object sees the
    // played services too.
    Object.assign(services, {
      marketService: {
        reconcile: (accountId: string) => work.judge(accountId, ['REMOVE_SELL_LISTING']),
      },
      buyOrderService: {
        reconcile: (accountId: string) => work.judge(accountId, ['CANCEL_BUY_ORDER']),
      },
      csfloatSelling: {
        reconcile: (accountId: string) => work.judge(accountId, ['CSFLOAT_CANCEL']),
        observeConflicts() {},
        schedule() {},
      },
    });

    // A resend goes through the same played work as any other execution. CSFLOAT_CANCEL has no
    // entry in the map below, though it is judged and demands proof.
    const resend = (actionId: string) => work.execute(actionId);
    services.retry = new RetryService(
      context,
      new Map([
        ['REMOVE_SELL_LISTING', resend],
        ['CANCEL_BUY_ORDER', resend],
      ]),
    );

    // The engine's first scheduler must stop before it is replaced, or two would read for the same
    // accounts.
    services.reads?.stop();
    const { sessions } = services;
    const owners = { REMOVE_SELL_LISTING: work, CANCEL_BUY_ORDER: work, CSFLOAT_CANCEL: work };
    // Moves in both directions are proven by the storage service, so their demand is gathered
    // apart from that of the played kinds.
    const moves = (accountId: string) =>
      proofDemand(
        database,
        accountId,
        { STORE_IN_CASKET: services.storageService, RETRIEVE_FROM_CASKET: services.storageService },
        [],
      );
    services.reads = new RefreshScheduler(
      { ...context, ports: { ...ports, clock: this.loops } },
      {
        walkers: this.walkers(walkersOf(() => services, database)),
        settled: (accountId) => settler.settled(accountId),
        handshake: (accountId) => sessions?.handshake(accountId),
        supervises: (accountId) => sessions?.supervises(accountId) ?? false,
        demand: (accountId) => {
          // Tells the loop clock whose pass this is, so that the rest that follows is counted for
          // this account.
          this.loops.begin(accountId);
          return [...moves(accountId), ...proofDemand(database, accountId, owners, [])];
        },
        isBackfilling: (accountId, surface) => this.around.venues.hasOlderPages(accountId, surface),
        sweep: () => {},
      },
      () => {},
    );
  }

  /** Everyone who reads, with each read written down. */
  private walkers(own: Walkers): Walkers {
    // Played walkers come last when the entries are joined, so they win over the engine's own for
    // the same surface.
    const played = PLAYED.map((surface) => [surface, this.work.walker(surface)] as const);
    const watched = ([surface, walk]: readonly [string, Walker]) => {
      const watching: Walker = async (accountId, ...rest) => {
        // Clears the count of restless passes before the read and again after it, even if it
        // fails. The loop clock reports a second rest in a row without any waiting, so a loop that
        // reads in between is not taken for a spinning one.
        this.loops.work(accountId);
        // Written down here only for surfaces that the engine has a walker for, and before the
        // walk, so a failed read counts too.
        if (own[surface as Surface]) this.around.venues.note(accountId, surface as Surface);
        try {
          return await walk(accountId, ...rest);
        } finally {
          this.loops.work(accountId);
        }
      };
      return [surface, watching];
    };
    return Object.fromEntries([...Object.entries(own), ...played].map(watched));
  }
}
