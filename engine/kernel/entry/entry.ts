import { setFlagsFromString } from 'node:v8';
import { Worker } from 'node:worker_threads';
import SqliteDatabase from 'better-sqlite3';
import type { TradingDatabase } from '#engine/db/database.ts';
import { countOn } from '#engine/db/rescue/starts.ts';
import { loadLibrariesAhead } from '#engine/steam/libraries/load-library.ts';
import { parsePurgeSwitch, RESCUE_SWITCH } from '#shared/engine-process.ts';
import { errorText, outliveOversights } from '#shared/errors.ts';
import type { FileLock } from '#shared/file-lock.ts';
import { acquireRuntimeLock, runtimeLockPath } from '#shared/runtime-lock.ts';
import { TradingEngine } from '../engine.ts';
import { Errand, onErrand, URGENCY } from '../errand.ts';
import type { Vault } from '../ports.ts';
import { JsonAnswer } from '../router/from-record.ts';
import { engineCommandRouter } from '../router/router.ts';
import { CheckoutBridge, VaultBridge } from './bridges.ts';
import { openTradingRecord, RecordRefused, type Teller } from './open-record.ts';
import type { Venues } from './open-venues.ts';
import { ParentChannel } from './parent-channel.ts';
import { runPurge, tellCutOffPurge } from './purge.ts';
import { RecordReaders } from './record-reader.ts';

type OpenVenues = (vault: Vault, checkout: CheckoutBridge) => Venues;

/** The program of a thread that reads the record. The build puts it beside the engine's own. */
const READ_THREAD = new URL('read-thread.js', import.meta.url);

/** How long the shell has to end an engine that refuses its record. */
const REFUSED_GRACE_MS = 10_000;

const HOUR_MS = 3_600_000;

/** Runs the engine in this process until its shell ends it, or is gone. */
export async function runEngine(openVenues: OpenVenues): Promise<void> {
  process.title = 'Kestrova Engine Runtime';
  // Or this thread waits for helpers to clear its memory, which the threads that read keep busy.
  setFlagsFromString('--no-parallel-scavenge');
  const channel = new ParentChannel(process);
  const runtime = new EngineRuntime(channel, openVenues);
  process.on('exit', () => runtime.close());
  const end = () => void runtime.shutdown().finally(() => process.exit(0));
  channel.handle('shutdown', end);
  process.on('SIGTERM', end);
  // A terminal's Ctrl+C reaches every process of the desk; the shell tells us when it is our turn.
  for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {});

  try {
    await runtime.start(process.argv.slice(2));
  } catch (error) {
    if (!(error instanceof RecordRefused)) throw error;
    runtime.close();
    channel.post({ kind: 'fatal', reason: error.message });
    setTimeout(() => process.exit(1), REFUSED_GRACE_MS);
    return;
  }
  // One forgotten promise must not take every account's sessions down.
  outliveOversights();
}

/** The record, the venues and the engine between them, opened and closed in order. */
class EngineRuntime {
  private lock: FileLock | undefined;
  private venues: Venues | undefined;
  private database: TradingDatabase | undefined;
  private engine: TradingEngine | undefined;
  private readers: RecordReaders | undefined;

  constructor(
    private readonly channel: ParentChannel,
    private readonly openVenues: OpenVenues,
  ) {}

  async start([recordPath, ...switches]: string[]): Promise<void> {
    requireSqlite();
    if (!recordPath) throw new Error('Missing Engine Runtime database path');
    this.lock = await acquireRuntimeLock(runtimeLockPath(recordPath));
    const onDamaged = () => this.channel.post({ kind: 'damaged' });
    const startReader = () => new Worker(READ_THREAD, { workerData: recordPath });
    const readers = new RecordReaders(startReader, onDamaged);
    this.readers = readers;
    this.venues = this.openVenues(new VaultBridge(this.channel), new CheckoutBridge(this.channel));
    const { ports } = this.venues;
    const tell: Teller = {
      opening: (doing) => this.channel.post({ kind: 'opening', doing }),
      news: (title, text) => this.channel.post({ kind: 'record-news', title, text }),
    };
    const now = () => ports.clock.now().toISOString();
    const isKnownDamaged = switches.includes(RESCUE_SWITCH);
    const database = await openTradingRecord(recordPath, now, tell, isKnownDamaged);
    this.database = database;
    tellCutOffPurge(database, tell);
    setInterval(() => countOn(database), HOUR_MS).unref();
    database.onDamaged = onDamaged;
    const engine = new TradingEngine(database, ports, (notice) =>
      this.channel.post({ kind: 'changed', ...notice }),
    );
    this.engine = engine;
    const asked = parsePurgeSwitch(switches);
    const purge = asked && (await runPurge(engine, asked));
    engine.services.reads.begin();
    database.leaveLogToOthers();
    const route = engineCommandRouter(engine, (read) => readers.ask(read));
    this.channel.post({ kind: 'ready', purge });
    // The window asks for its accounts to be connected as soon as it has opened.
    if (database.listAccounts().length > 0) loadLibrariesAhead().catch(() => {});
    this.channel.handle('request', ({ id, command, known }) => {
      void this.answer(id, () => route(command, known));
    });
    const { line } = engine.context.governors.steamRests;
    this.channel.handle('steam-turn', ({ id, urgency }) => {
      void this.answer(id, () => onErrand(new Errand(URGENCY[urgency]), () => line.turn()));
    });
  }

  async shutdown(): Promise<void> {
    this.stopServices();
    // The last to let go of the record tidies it up, which a thread that is being ended may not do.
    await Promise.all([this.readers?.close(), this.venues?.close().catch(() => {})]);
    this.close();
  }

  /** Lets go of the record. A second call finds nothing left to do. */
  close(): void {
    this.stopServices();
    void this.readers?.close();
    if (this.database) countOn(this.database);
    this.database?.close();
    this.lock?.close();
    this.database = undefined;
    this.lock = undefined;
  }

  private stopServices(): void {
    const { engine } = this;
    this.engine = undefined;
    engine?.shutdown();
  }

  private async answer(id: number, work: () => Promise<unknown>): Promise<void> {
    try {
      const value = await work();
      // An answer that cannot be written as JSON fails here, and that is then the answer.
      const answer = value instanceof JsonAnswer ? value : { text: JSON.stringify(value) };
      this.channel.post({ kind: 'response', id, ok: true, ...answer });
    } catch (error) {
      this.channel.post({ kind: 'response', id, ok: false, error: errorText(error) });
    }
  }
}

/** Fails before the lock is taken when this Node.js cannot load the database's library. */
function requireSqlite(): void {
  try {
    new SqliteDatabase(':memory:').close();
  } catch (error) {
    throw new Error(`The SQLite library of the trading record does not load: ${error}`);
  }
}
