import { Selections } from '#engine/commands/selections.ts';
import type { TradingDatabase } from '#engine/db/database.ts';
import { RetentionSweeper } from '#engine/db/upkeep/retention.ts';
import { ListingPlanner } from '#engine/db/work/listing-planner.ts';
import { inventoryRows, selectUnits } from '#engine/read/queries/inventory/units.ts';
import { Views } from '#engine/read/views.ts';
import { InventoryService } from '#engine/steam/holdings/inventory.ts';
import { StorageService } from '#engine/steam/holdings/storage.ts';
import { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import type { EngineContext } from './context.ts';
import { Drivers } from './drivers.ts';
import { ConvergenceService } from './goals/convergence.ts';
import { Governors } from './governors.ts';
import { KeyedLocks } from './locks.ts';
import type { EnginePorts } from './ports.ts';
import { historiesOf, proofDemandOf, sendersOf, walkersOf } from './readers.ts';
import { type ChangeNotice, RefreshScheduler } from './refresh/scheduler.ts';
import { RetryService } from './retry.ts';
import type { Services } from './services.ts';
import { SettleCoordinator } from './settle.ts';
import { SignalBus } from './signals.ts';

/** Builds every service once and tells each whom it works with. What they do, they do themselves. */
export class TradingEngine {
  readonly context: EngineContext;
  readonly services: Partial<Services> = {};
  readonly settler: SettleCoordinator;
  readonly views: Views;
  private readonly drivers: Drivers;

  constructor(
    database: TradingDatabase,
    ports: EnginePorts,
    /** Told which surfaces of an account have something new. */
    announce: (notice: ChangeNotice) => void,
  ) {
    const context = {
      database,
      ports,
      governors: new Governors(ports.clock),
      locks: new KeyedLocks(),
      signals: new SignalBus(),
      now: () => ports.clock.now().toISOString(),
    };
    this.context = context;
    this.views = new Views(database, context.now);
    this.drivers = new Drivers(this.services, database);
    // Signals are heard in this order: work is judged before it is read again or driven on.
    this.settler = new SettleCoordinator(context, this.services, (accountId, surfaces) =>
      this.drivers.wake(accountId, surfaces),
    );
    const { services, drivers, settler } = this;
    services.inventoryService = new InventoryService(context);
    services.storageService = new StorageService(context);
    const sessions = new SessionSupervisor(context);
    sessions.attachRuntime(services, {
      startConvergence: (accountId) => drivers.startAccount(accountId),
      startReads: (accountId) => services.reads?.start(accountId),
      stopReads: (accountId) => drivers.stopAccount(accountId),
    });
    services.sessions = sessions;

    services.selections = new Selections(context, (accountIds, filter, after, limit) =>
      inventoryRows(database, selectUnits(accountIds, filter, context.now()), after, limit),
    );
    services.retry = new RetryService(context, sendersOf(services));

    const histories = historiesOf(services);
    const retention = new RetentionSweeper(database);
    services.reads = new RefreshScheduler(
      context,
      {
        walkers: walkersOf(services, database),
        settled: (accountId) => settler.settled(accountId),
        handshake: (accountId) => sessions.handshake(accountId),
        supervises: (accountId) => sessions.supervises(accountId),
        demand: proofDemandOf(services, database),
        isBackfilling: (accountId, surface) =>
          histories[surface]?.backfillPending(accountId) === true,
        sweep: (accountId) => retention.sweep(accountId, context.now()),
      },
      announce,
    );
    services.listingPlanner = new ListingPlanner(database);
    services.convergenceService = new ConvergenceService(context, {
      planner: services.listingPlanner,
      settle: settler,
      reads: services.reads,
      storage: services.storageService,
      market: services.marketService,
    });
    context.signals.subscribe((signal) => drivers.hear(signal));
  }

  /** Tells every service to end. Nothing is waited for. */
  shutdown(): void {
    this.drivers.stop();
    this.settler.stop();
    this.context.signals.clear();
  }
}
