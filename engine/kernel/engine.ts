import { Selections } from '#engine/commands/selections.ts';
import { CommandService } from '#engine/commands/service.ts';
import { InGameStoreService } from '#engine/commands/store/in-game-store.ts';
import { TransferPlanner } from '#engine/commands/transfers/planner.ts';
import { TransferService } from '#engine/commands/transfers/transfer-service.ts';
import { CsfloatAccountService } from '#engine/csfloat/account.ts';
import { CsfloatBuyingService } from '#engine/csfloat/buying/buying.ts';
import { csfloatContext } from '#engine/csfloat/context.ts';
import { CsfloatDeliveryService } from '#engine/csfloat/delivery/delivery.ts';
import { CsfloatBuyOrdersReader } from '#engine/csfloat/reads/buy-orders.ts';
import { CsfloatInventoryReader } from '#engine/csfloat/reads/inventory.ts';
import { CsfloatListingsReader } from '#engine/csfloat/reads/listings.ts';
import { CsfloatTradeHistoryReader } from '#engine/csfloat/reads/trade-history.ts';
import { CsfloatSellingService } from '#engine/csfloat/selling/selling.ts';
import type { TradingDatabase } from '#engine/db/database.ts';
import type { BuyOrderAdmissionHook } from '#engine/db/orders/admission.ts';
import { ListingPlanner } from '#engine/db/work/listing-planner.ts';
import { placesOfUnits, selectUnits } from '#engine/read/queries/inventory/units.ts';
import { Views } from '#engine/read/views.ts';
import { ConfirmationService } from '#engine/steam/confirmations/confirmations.ts';
import { InventoryService } from '#engine/steam/holdings/inventory.ts';
import { StorageService } from '#engine/steam/holdings/storage.ts';
import { BuyOrderService } from '#engine/steam/market/buy-orders/buy-orders.ts';
import { MarketHistoryService } from '#engine/steam/market/history/history.ts';
import {
  type ListingTimesOptions,
  ListingTimesService,
} from '#engine/steam/market/listing-times/listing-times.ts';
import { MarketService } from '#engine/steam/market/listings/market.ts';
import { CommunityCopy } from '#engine/steam/session/community-copy.ts';
import { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import { TradeService } from '#engine/steam/trades/trade-service.ts';
import { errorText } from '#shared/errors.ts';
import type { EngineContext } from './context.ts';
import { DailyUpkeep } from './daily-upkeep.ts';
import { Drivers } from './drivers.ts';
import { noteFault } from './faults.ts';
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
import { SureWrites } from './sure-writes.ts';

/** What an engine may be given beside its ports. The desk's own gets none of it. */
export interface EngineOptions {
  buyOrderAdmission?: BuyOrderAdmissionHook;
  listingTimes?: ListingTimesOptions;
}

/** Builds every service once and tells each whom it works with. What they do, they do themselves. */
export class TradingEngine {
  readonly context: EngineContext;
  readonly services: Services;
  readonly settler: SettleCoordinator;
  readonly views: Views;
  private readonly drivers: Drivers;
  private readonly upkeep: DailyUpkeep;

  constructor(
    database: TradingDatabase,
    ports: EnginePorts,
    /** Told which surfaces of an account have something new. */
    announce: (notice: ChangeNotice) => void,
    options: EngineOptions = {},
  ) {
    const governors = new Governors(ports.clock, ports.steamRests);
    const { steamRests } = governors;
    if (!database.raw.memory) steamRests.line.continueFrom(`${database.raw.name}.steam-line`);
    const context = {
      database,
      ports,
      governors,
      locks: new KeyedLocks(),
      signals: new SignalBus(),
      writes: new SureWrites(database, ports.clock, () => this.takeUpAgain()),
      now: () => ports.clock.now().toISOString(),
    };
    this.context = context;
    this.views = new Views(database, context.now, options.buyOrderAdmission);
    // Who needs many services, or one that needs him too, asks for them only when he is at work.
    const built = () => this.services;
    const drivers = new Drivers(
      built,
      database,
      (accountId) =>
        !reads.keptCurrent().includes(accountId) &&
        ports.gc.connectionStatus(accountId).state !== 'CONNECTED',
    );
    // Signals are heard in this order: work is judged before it is read again or driven on.
    const settler = new SettleCoordinator(context, built, drivers.wake.bind(drivers));
    const sessions = new SessionSupervisor(context);
    const histories = historiesOf(built);
    const upkeep = new DailyUpkeep(context);
    const listingTimes = new ListingTimesService(context, options.listingTimes);
    const reads = new RefreshScheduler(
      context,
      {
        walkers: walkersOf(built, database),
        settled: settler.settled.bind(settler),
        handshake: (accountId) => sessions.handshake(accountId),
        supervises: (accountId) =>
          sessions.supervises(accountId) && !sessions.isSignedOut(accountId),
        demand: proofDemandOf(built, database),
        isBackfilling: (accountId, surface) => histories[surface]?.(accountId) === true,
        hasListingTimes: (accountId) => listingTimes.enabled(accountId),
        sweep: (accountId) => upkeep.schedule(accountId),
      },
      announce,
    );
    const retry = new RetryService(context, sendersOf(built));

    const inventoryService = new InventoryService(context);
    const storageService = new StorageService(context);
    const tradeService = new TradeService(context);
    const marketService = new MarketService(context, new MarketHistoryService(context));
    const buyOrderService = new BuyOrderService(context, options.buyOrderAdmission);
    sessions.attachRuntime(
      { inventoryService },
      {
        startConvergence: (accountId) => drivers.startAccount(accountId),
        startReads: (accountId) => drivers.startReads(accountId),
        stopReads: (accountId) => drivers.stopAccount(accountId),
      },
    );
    // Account by account, since SQLite puts the units of one in order by an index.
    const selections = new Selections(context, (accountIds, filter) =>
      accountIds.flatMap((accountId) =>
        placesOfUnits(database, selectUnits([accountId], filter, context.now())),
      ),
    );
    const commands = new CommandService(context, selections, {
      storage: storageService,
      market: marketService,
      reads,
      settle: settler,
      sessions,
    });
    const csfloat = csfloatContext(context, { reads, settle: settler });
    const transfers = new TransferService(context, {
      planner: new TransferPlanner(context),
      trades: tradeService,
      inventory: inventoryService,
      storage: storageService,
      reads,
      commands,
    });
    const listingPlanner = new ListingPlanner(database);
    const convergenceService = new ConvergenceService(context, {
      planner: listingPlanner,
      settle: settler,
      reads,
      storage: storageService,
      market: marketService,
    });

    this.drivers = drivers;
    this.upkeep = upkeep;
    this.settler = settler;
    this.services = {
      reads,
      retry,
      sessions,
      communityCopy: new CommunityCopy(context, sessions, reads),
      inventoryService,
      storageService,
      tradeService,
      marketService,
      buyOrderService,
      confirmations: new ConfirmationService(context, buyOrderService),
      listingTimes,
      selections,
      commands,
      csfloatAccount: new CsfloatAccountService(context),
      csfloatListings: new CsfloatListingsReader(context),
      csfloatInventory: new CsfloatInventoryReader(context),
      csfloatTrades: csfloat.tradesReader,
      csfloatTradeHistory: new CsfloatTradeHistoryReader(context),
      csfloatBuyOrders: new CsfloatBuyOrdersReader(context),
      csfloatSelling: new CsfloatSellingService(csfloat, storageService),
      csfloatBuying: new CsfloatBuyingService(csfloat),
      csfloatDelivery: new CsfloatDeliveryService(csfloat),
      transfers,
      inGameStore: new InGameStoreService(context, reads),
      listingPlanner,
      convergenceService,
    };
    context.signals.subscribe((signal) => drivers.hear(signal));
    steamRests.onOpened = () => {
      reads.goOnAfterRest();
      this.takeUpAgain();
    };
  }

  /** For a while nothing could be written, or Steam turned all away, and whoever had to go on has given up. */
  private takeUpAgain(): void {
    for (const { id } of this.context.database.listAccounts()) {
      if (!this.services.sessions.supervises(id)) continue;
      try {
        this.settler.settleNow(id);
        this.drivers.takeUpAgain(id);
      } catch (error) {
        // Where the record is away again, this comes again.
        noteFault(this.context, id, 'resume-error', { message: errorText(error) });
      }
    }
  }

  /** Tells every service to end. Nothing is waited for. */
  shutdown(): void {
    this.drivers.stop();
    this.upkeep.stop();
    this.context.writes.stop();
    this.settler.stop();
    this.context.signals.clear();
  }
}
