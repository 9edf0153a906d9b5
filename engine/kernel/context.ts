import type { TradingDatabase } from '#engine/db/database.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import type { Surface, SurfaceRef } from '#engine/db/reads/surfaces.ts';
import type { ScopeStatus } from '#shared/answers/refresh.ts';
import type { Governors } from './governors.ts';
import type { KeyedLocks } from './locks.ts';
import type { EnginePorts } from './ports.ts';
import type { SignalBus } from './signals.ts';
import type { SureWrites } from './sure-writes.ts';

/** What every service of the engine receives when it is built. */
export interface EngineContext {
  readonly database: TradingDatabase;
  readonly ports: EnginePorts;
  readonly governors: Governors;
  /** One line of work for each account, shared by all services that change it. */
  readonly locks: KeyedLocks;
  readonly signals: SignalBus;
  /** For what must be written also when the disk is full just now. */
  readonly writes: SureWrites;
  /** The engine clock's time as the record writes it. */
  now(): string;
}

/** Judging an account's waiting work against what was last observed. */
export interface SettleFacade {
  settleNow(accountId: string): void;
  /** Ends when nothing observed of the account is left to judge. */
  settled(accountId: string): Promise<void>;
  /** Runs `work` with judging put off until it ends. */
  hold<Result>(accountId: string, work: () => Promise<Result>): Promise<Result>;
}

/** A person asked, waiting work needs it, or it is simply time: the strongest goes first. */
export type ReadPriority = 'person' | 'work' | 'cadence';

/** A read of one scope that is wanted. Only a walk begun after `startedAfter` will do. */
export interface ReadNeed {
  ref: SurfaceRef;
  startedAfter: string;
  priority: ReadPriority;
}

type ReadRefusalReason = 'withdrawn' | 'breaker' | 'no-session' | 'no-venue' | 'incomplete';

export interface ReadRefusal {
  kind: 'refused';
  reason: ReadRefusalReason;
  detail?: string;
}

export type ReadResult = { kind: 'observed'; observation: ObservationRow } | ReadRefusal;

/** Reads of the venues, one at a time and within their budgets. */
export interface ReadsFacade {
  need(accountId: string, need: ReadNeed, signal?: AbortSignal): Promise<ReadResult>;
  /** Asks without waiting for the answer. */
  want(accountId: string, need: ReadNeed): void;
  /** Has every surface read lately enough, where that can be. False where Steam wants a rest first. */
  ensureFresh(accountId: string, surfaces: Surface[], priority?: ReadPriority): Promise<boolean>;
  status(accountId: string): ScopeStatus[];
}

/** The trader's commands, for services that are built before them. */
export interface CommandsFacade {
  /** Ends when the command has been carried as far as it goes for now. */
  dispatch(commandId: string): Promise<void>;
  /** The commands being carried right now. */
  dispatching(): string[];
}
