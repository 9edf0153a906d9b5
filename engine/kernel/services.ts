/*
 * Names the services that the router and the settling work with, as types only, so importing this
 * brings in none of their code at run time. Handler groups that need little take a `Pick` of the
 * interface, which shows what they depend on and lets a caller pass less. Renaming a field
 * therefore reaches into those picks and into each place that destructures it.
 */
import type { Selections } from '#engine/commands/selections.ts';
import type { CommandService } from '#engine/commands/service.ts';
import type { InGameStoreService } from '#engine/commands/store/in-game-store.ts';
import type { TransferService } from '#engine/commands/transfers/transfer-service.ts';
import type { CsfloatAccountService } from '#engine/csfloat/account.ts';
import type { CsfloatBuyingService } from '#engine/csfloat/buying/buying.ts';
import type { CsfloatDeliveryService } from '#engine/csfloat/delivery/delivery.ts';
import type { CsfloatBuyOrdersReader } from '#engine/csfloat/reads/buy-orders.ts';
import type { CsfloatInventoryReader } from '#engine/csfloat/reads/inventory.ts';
import type { CsfloatListingsReader } from '#engine/csfloat/reads/listings.ts';
import type { CsfloatTradeHistoryReader } from '#engine/csfloat/reads/trade-history.ts';
import type { CsfloatTradesReader } from '#engine/csfloat/reads/trades.ts';
import type { CsfloatSellingService } from '#engine/csfloat/selling/selling.ts';
import type { ListingPlanner } from '#engine/db/work/listing-planner.ts';
import type { ConfirmationService } from '#engine/steam/confirmations/confirmations.ts';
import type { InventoryService } from '#engine/steam/holdings/inventory.ts';
import type { StorageService } from '#engine/steam/holdings/storage.ts';
import type { BuyOrderService } from '#engine/steam/market/buy-orders/buy-orders.ts';
import type { ListingTimesService } from '#engine/steam/market/listing-times/listing-times.ts';
import type { MarketService } from '#engine/steam/market/listings/market.ts';
import type { CommunityCopy } from '#engine/steam/session/community-copy.ts';
import type { SessionSupervisor } from '#engine/steam/session/supervisor.ts';
import type { TradeService } from '#engine/steam/trades/trade-service.ts';
import type { ConvergenceService } from './goals/convergence.ts';
import type { RefreshScheduler } from './refresh/scheduler.ts';
import type { RetryService } from './retry.ts';

/**
 * What the engine, its settling and its router ask of the services, each under the name it has in
 * the engine. What `reconcile` judges, it judges at once, inside the settle's transaction.
 */
export interface Services {
  /**
   * The router hands this to `PersonReads`, through which handlers ask for observations.
   */
  reads: RefreshScheduler;
  retry: RetryService;
  /**
   * Used for signing in and connecting, and by the router to tell which accounts are held.
   */
  sessions: SessionSupervisor;
  communityCopy: CommunityCopy;
  inventoryService: InventoryService;
  /**
   * A rename takes two steps: `queueRename` gives an action id, and `execute` then carries that
   * action out.
   */
  storageService: StorageService;
  marketService: MarketService;
  buyOrderService: BuyOrderService;
  tradeService: TradeService;
  /**
   * Captures are later read or narrowed down by their token.
   */
  selections: Selections;
  commands: CommandService;
  /**
   * `plan` answers at once, while callers await `refresh` and `cancel`.
   */
  transfers: TransferService;
  /**
   * A purchase is queued under its command's id, and that same id is then used to advance, read or
   * cancel it.
   */
  inGameStore: InGameStoreService;
  csfloatAccount: CsfloatAccountService;
  csfloatListings: CsfloatListingsReader;
  csfloatInventory: CsfloatInventoryReader;
  csfloatTrades: CsfloatTradesReader;
  csfloatTradeHistory: CsfloatTradeHistoryReader;
  csfloatBuyOrders: CsfloatBuyOrdersReader;
  csfloatSelling: CsfloatSellingService;
  csfloatBuying: CsfloatBuyingService;
  csfloatDelivery: CsfloatDeliveryService;
  confirmations: ConfirmationService;
  listingTimes: ListingTimesService;
  listingPlanner: ListingPlanner;
  convergenceService: ConvergenceService;
}
