import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { TradingDatabase } from '#engine/db/database.ts';
import type { Clock } from '#engine/kernel/clock.ts';
import { type EngineOptions, TradingEngine } from '#engine/kernel/engine.ts';
import { openVenues } from '#engine/kernel/entry/open-venues.ts';
import type { Checkout, ConfirmationPort, Vault } from '#engine/kernel/ports.ts';
import { engineCommandRouter } from '#engine/kernel/router/router.ts';
import type { Services } from '#engine/kernel/services.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import type { Wire } from '#engine/kernel/web.ts';
import type { EngineAnswerTo } from '#shared/answers/table.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { runtimeCommandSchema } from '#shared/commands/vocabulary.ts';
import { sentCommandOf } from '#shared/engine-process.ts';
import type { SteamAccount } from './steam/accounts.ts';
import { CheckoutWindows } from './steam/store/checkout-windows.ts';
import { signedInVault } from './steam/testing.ts';
import { newWorldState, SandboxWorld } from './world.ts';

const MINUTE_MS = 60_000;
const STEP_MS = 200;
const POLL_MS = 2000;
/** What had reached Steam before the lid was closed is done by then. */
const LAST_DEEDS_MS = 500;

const never = () => new Promise<never>(() => {});

/** What the engine can be handed, and only tests hand it. */
type Equipment = EngineOptions & { confirmation?: ConfirmationPort };

/** One life of the engine's process. Once it is killed, nothing reaches it and nothing leaves it. */
class EngineLife {
  readonly database: TradingDatabase;
  readonly engine: TradingEngine;
  readonly route: ReturnType<typeof engineCommandRouter>;
  private readonly closeVenues: () => Promise<void>;
  private killed = false;
  /** Ends when the computer wakes up. */
  private sleep: Promise<void> | undefined;

  constructor(
    path: string,
    world: SandboxWorld,
    vault: Vault,
    windows: Checkout,
    equipment: Equipment,
    /** What the computer takes for the time. */
    now: () => Date,
  ) {
    const clock: Clock = {
      now,
      sleep: (ms, signal) => this.whileAlive(() => world.clock.sleep(ms, signal)),
    };
    const wire: Wire = (...request) => this.whileAlive(() => world.web.wire(...request));
    const checkout: Checkout = {
      approve: (request) => this.whileAlive(() => windows.approve(request)),
    };
    this.database = new TradingDatabase(path, () => clock.now().toISOString());
    // No power fails in this world, nobody else opens the record, and a day should take a minute.
    this.database.raw.pragma('synchronous = OFF');
    this.database.raw.pragma('locking_mode = EXCLUSIVE');
    const venues = openVenues({ vault, checkout, clock, wire, libraries: world.steam });
    this.closeVenues = venues.close;
    const { confirmation, ...options } = equipment;
    this.engine = new TradingEngine(
      this.database,
      { ...venues.ports, confirmation },
      () => {},
      options,
    );
    this.engine.services.reads.begin();
    this.route = engineCommandRouter(this.engine);
  }

  kill(): void {
    if (this.killed) return;
    this.killed = true;
    this.engine.context.writes.stop();
    this.database.close();
    void this.closeVenues();
  }

  whileAlive<Value>(work: () => Promise<Value>): Promise<Value> {
    if (this.killed) return never();
    return work().finally(() => (this.killed ? never() : this.sleep));
  }

  async sleepDuring(night: () => Promise<void>): Promise<void> {
    this.sleep = night();
    await this.sleep;
    this.sleep = undefined;
  }
}

/** The real engine over the simulated world, on a clock that moves only when it is told to. */
export class EngineRig {
  readonly clock: ManualClock;
  readonly world: SandboxWorld;
  readonly vault: Vault;
  /** When each life of the engine began or its clock was set: the true time, and by that clock. */
  readonly starts: { ms: number; deskMs: number }[] = [];
  readonly onRestart = new Set<() => void>();
  readonly checkouts: CheckoutWindows;
  /** Where the record lies. */
  readonly folder = mkdtempSync(join(tmpdir(), 'kestrova-rig-'));
  private equipment: Equipment = {};
  private clockIsOffMs = 0;
  private life: EngineLife;

  /**
   * The accounts are on file with a saved sign-in, and not connected yet. Another rig is another
   * installation of the desk in the same world.
   */
  constructor(accounts: SteamAccount[], beside?: EngineRig) {
    this.clock = beside?.clock ?? new ManualClock();
    this.world = beside?.world ?? new SandboxWorld(this.clock, newWorldState(accounts));
    this.vault = signedInVault(accounts, this.clock.now());
    this.checkouts = new CheckoutWindows(this.world.store);
    this.life = this.beginLife();
    for (const { accountName, steamId64 } of accounts) {
      this.database.addAccount(accountName, steamId64, accountName, this.clock.text());
    }
  }

  get engine(): TradingEngine {
    return this.life.engine;
  }

  get services(): Services {
    return this.life.engine.services;
  }

  get database(): TradingDatabase {
    return this.life.database;
  }

  get accountIds(): string[] {
    return [...this.world.steam.accounts.keys()];
  }

  /**
   * What the record calls an item, on the account that it was last seen on. Its owner may give it another asset
   * id, and a trade may leave it the one that it has.
   */
  localIdOf(assetId: string): string | undefined {
    return this.accountIds
      .flatMap((accountId) => this.database.itemByAssetId(accountId, assetId) ?? [])
      .sort((one, other) => other.last_seen_obs - one.last_seen_obs)[0]?.local_id;
  }

  /** Sends a command as the shell would, and lets no time pass. A killed engine never answers. */
  send<Command extends RuntimeCommand>(command: Command): Promise<EngineAnswerTo<Command['type']>> {
    const { life } = this;
    return life.whileAlive(async () => {
      const answer = await life.route(sentCommandOf(runtimeCommandSchema.parse(command)));
      return answer === undefined ? answer : JSON.parse(JSON.stringify(answer));
    });
  }

  /** Sends a command and lets time pass until it is answered. */
  ask<Command extends RuntimeCommand>(command: Command): Promise<EngineAnswerTo<Command['type']>> {
    return this.during(this.send(command));
  }

  /** Lets time pass until the work has ended. */
  async during<Value>(work: Promise<Value>, withinMs = 10 * MINUTE_MS): Promise<Value> {
    let ended = false;
    const end = () => {
      ended = true;
    };
    work.then(end, end);
    await this.clock.forward(0);
    await this.until(() => ended, withinMs);
    return work;
  }

  /** Lets time pass until something holds, and fails if it does not come to. */
  async until(holds: () => unknown, withinMs = 10 * MINUTE_MS): Promise<void> {
    for (let passedMs = 0; !holds(); passedMs += STEP_MS) {
      if (passedMs >= withinMs) throw new Error(`Not so after ${withinMs} ms: ${holds}`);
      await this.clock.forward(STEP_MS);
    }
  }

  /** Connects every account as the window does at a start, and waits for no read. */
  async connect(): Promise<void> {
    const connect = (accountId: string) => this.send({ type: 'session.connect', accountId });
    await this.during(Promise.all(this.accountIds.map(connect)));
  }

  /** The account's person signs it in anew as the window has it, with a code that the phone scans. */
  async signIn(accountId: string): Promise<void> {
    const { challengeUrl, sessionHandle } = await this.send({ type: 'auth.beginQr', accountId });
    this.world.steam.approve(accountId, challengeUrl);
    let kind: string;
    do {
      await this.clock.sleep(POLL_MS);
      ({ kind } = await this.send({ type: 'auth.pollQr', sessionHandle }));
    } while (kind === 'pending');
    if (kind !== 'confirmed') throw new Error(`The sign-in is ${kind}.`);
    await this.send({ type: 'session.connect', accountId });
  }

  /** The process ends in the middle of whatever it does, and another opens the same record. */
  restart(equipment = this.equipment): void {
    this.equipment = equipment;
    this.life.kill();
    // They lead to all that the dead engine had in memory.
    this.world.steam.opened.length = 0;
    this.life = this.beginLife();
    for (const listener of this.onRestart) listener();
  }

  /**
   * The lid is closed for so long, and nothing of the desk runs. Steam still does what it was asked, but
   * nobody hears of it: it forgets the clients of the account, or of all.
   */
  async closeLid(ms: number, accountName?: string): Promise<void> {
    for (const line of this.world.steam.linesOf(accountName)) line.loseUnheard();
    await this.life.sleepDuring(async () => {
      await this.clock.forward(LAST_DEEDS_MS);
      this.clock.shift(ms);
    });
  }

  /** What the desk takes for the time. The world has a clock of its own. */
  readonly deskTime = (): Date => new Date(this.clock.now().getTime() + this.clockIsOffMs);

  /** What the record calls an instant of the world. */
  recorded(ms = this.clock.now().getTime()): string {
    const start = this.starts.findLast((one) => one.ms <= ms) ?? { ms: 0, deskMs: 0 };
    return new Date(ms + start.deskMs - start.ms).toISOString();
  }

  /** The computer's clock is set to so much more than the time. */
  setDeskClock(offMs: number): void {
    this.clockIsOffMs = offMs;
    this.noteStart();
  }

  close(): void {
    this.life.kill();
    rmSync(this.folder, { recursive: true, force: true });
  }

  private noteStart(): void {
    this.starts.push({ ms: this.clock.now().getTime(), deskMs: this.deskTime().getTime() });
  }

  private beginLife(): EngineLife {
    this.noteStart();
    return new EngineLife(
      join(this.folder, 'trading.sqlite'),
      this.world,
      this.vault,
      this.checkouts,
      this.equipment,
      this.deskTime,
    );
  }
}
