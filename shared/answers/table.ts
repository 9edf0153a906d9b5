/*
 * Maps each command's name to the type of its answer, once as the engine gives it and once as the
 * shell passes it on. `AnswerTo` looks in `ShellAnswers` first and falls back to `EngineAnswers`:
 * "store.sheet" gives a page the named sheet, while "portfolio.read", which only the engine's
 * table has, comes through unchanged. `EngineAnswerTo` looks in the engine's table alone, so
 * "settings.read" is `never` there. A command in neither table is `never` for both, so a new one
 * needs an entry. These are types only, and nothing here checks an answer at run time.
 */
import type { DesktopCommandType, RuntimeCommand } from '../commands/types.ts';
import type { PurgeResult } from '../engine-process.ts';
import type { MutationAnswer } from '../venues/mutation.ts';
import type { OrderBook } from '../venues/order-book.ts';
import type { AccessoryFields } from './accessories.ts';
import type {
  AccountEntry,
  AccountLoginState,
  GuardPrompt,
  QrLoginChallenge,
  SignedInAccount,
  SteamConnection,
} from './accounts.ts';
import type {
  AccessoryChoice,
  CatalogueStatusAnswer,
  CollectionTile,
  Named,
  SkinsPage,
  Suggestions,
} from './catalogue.ts';
import type { CommandAnswer, CommandProgress, StorePrecheck, SubmitAnswer } from './commands.ts';
import type {
  CsfloatDeliveries,
  CsfloatEligibility,
  CsfloatHop,
  CsfloatOverview,
  CsfloatPage,
  MarketplaceConnectResult,
  MarketplaceStatus,
} from './csfloat.ts';
import type { EngineHostStatus, HostPage } from './engine-host.ts';
import type {
  HoldingAuthority,
  InventoryGroupRow,
  InventoryPage,
  InventoryPositions,
  InventoryRow,
  ItemAccessories,
  ItemsPage,
  MarketNameTold,
  RenameAnswer,
  StorageUnitRow,
} from './inventory.ts';
import type { ListingRow, ListingsSummary } from './listings.ts';
import type {
  BookSchedulerStatus,
  ItemPageAnswer,
  ItemVariantsAnswer,
  ItemWatchAnswer,
  StoredCurve,
  StoredFxRates,
  StoredHistory,
  StoredPrices,
} from './market-data.ts';
import type { KestrovaStatus } from './member.ts';
import type { NamedBuyOrder, NamedTrade, NamedTradeDetail } from './named.ts';
import type { BuyOrdersBook } from './orders.ts';
import type { NeedsFilter, Page, StalePage } from './page.ts';
import type { AccountHoldings } from './portfolio.ts';
import type {
  ActivityRow,
  HistoryCoverage,
  HistoryRow,
  HistoryTimeRow,
  LedgerPageRow,
  OrderRow,
  RecordDetails,
  TradeRecordRow,
  TransferRow,
} from './records.ts';
import type { ReadOutcome, RefreshStatus } from './refresh.ts';
import type { ReleaseStatus } from './release.ts';
import type { SelectionStatus } from './selection.ts';
import type { DesktopSettings } from './settings.ts';
import type { NotificationsState } from './settings-schemas.ts';
import type {
  NamedStoreSheet,
  StorePurchaseRecord,
  StorePurchasesPage,
  StoreSheetRecord,
} from './store.ts';
import type {
  TradeEntryDetail,
  TradeLineIdentity,
  TradeListRow,
  TradeSummaryCount,
} from './trades.ts';
import type { TransferPlan } from './transfers.ts';
import type { PortfolioValuation, ValuationSnapshot } from './valuation.ts';
import type {
  CommandMemberPageRow,
  FactsAnswer,
  GoalConflict,
  OpenWork,
  OpenWorkRow,
  PlannedAction,
  WaitingAnswer,
  WaitingRow,
} from './work.ts';

/**
 * A reader has to test `kind` before it touches `rows` or `nextCursor`, since a stale page has
 * neither. `Page` always has "page" there and `StalePage` "stale-page", so that one test narrows
 * the union.
 */
type Paged<Row> = Page<Row> | StalePage;
/**
 * The inventory's counterpart of `Paged`, with the same stale case. `NeedsFilter` is left out of
 * it and added only where an answer can be too large, as in "inventory.groups", whose readers
 * therefore have three cases to tell apart.
 */
type PagedInventory<Row> = InventoryPage<Row> | StalePage;

/**
 * The shell's form of "inventory.page", for which the engine's own answer is `ItemsPage`. The
 * accessory fields are partial, so a row may come without them and a page has to cope with that.
 * `unpricedKinds` may be left out or be set to undefined, and a reader should take both alike.
 */
interface NamedItemsPage extends InventoryPage<Named<InventoryRow> & Partial<AccessoryFields>> {
  /** In an order by price, those that come last only because theirs was not read yet. */
  unpricedKinds?: number | undefined;
}

/** A row as the record has it, column by column. No page of the desk reads its fields. */
type StoredRow = object;

/** What the engine answers to each command. */
export interface EngineAnswers {
  'accounts.add': { accountId: string };
  'accounts.clearable': { refusal: string | null };
  'accounts.list': AccountEntry[];
  'auth.beginQr': QrLoginChallenge;
  'auth.cancel': { kind: 'cancelled' };
  'auth.credentials': SignedInAccount | GuardPrompt;
  'auth.guard': SignedInAccount;
  'auth.pollQr': AccountLoginState;
  'auth.refresh': SignedInAccount;
  'session.connect': SteamConnection;
  'session.signOut': SteamConnection;
  'session.status': SteamConnection[];

  /** The surfaces that were read, by account. */
  'refresh.now': Record<string, string[]>;
  'refresh.resume': Record<string, string[]>;
  'refresh.scope': { kind: 'scoped'; accountIds: string[] };
  'refresh.status': RefreshStatus[];
  /** What was observed, or null when the read was refused. */
  'inventory.sync': number | null;
  'market.history': number | null;
  'wallet.sync': number | null;
  'storage.sync': number[];
  'market.sync': ReadOutcome;
  'trades.sync': { offers: ReadOutcome; history: ReadOutcome };
  /** Which venues could be read, by account. */
  'buyOrders.refresh': Record<string, { STEAM?: boolean; CSFLOAT?: boolean }>;

  'inventory.accessories': ItemAccessories[];
  'inventory.marketNames': MarketNameTold[];
  'inventory.groups': PagedInventory<InventoryGroupRow> | NeedsFilter;
  'inventory.page': ItemsPage | StalePage;
  'inventory.positions': InventoryPositions | NeedsFilter;
  'inventory.read': StoredRow[];
  'storage.contentsPage': Paged<InventoryRow>;
  'storage.page': Paged<StorageUnitRow>;
  'storage.read': StoredRow[];
  'storage.rename': RenameAnswer;
  'authority.read': { kind: 'page'; rows: HoldingAuthority[] };
  'authority.set': HoldingAuthority[];
  'selection.capture': SelectionStatus;
  'selection.exclude': SelectionStatus;
  'selection.matching': SelectionStatus;
  'selection.read': SelectionStatus;
  'portfolio.read': AccountHoldings[];

  'work.open': OpenWork;
  'waiting.open': WaitingAnswer;
  'facts.since': FactsAnswer;
  'plan.read': PlannedAction[];
  'goals.preview': { kind: string; localId: string; desiredId: string; desiredVersion: number }[];
  'conflicts.read': GoalConflict[];
  'conflicts.resolve': StoredRow;
  'command.membersPage': Paged<CommandMemberPageRow>;
  'command.read': CommandProgress;
  'command.stop': CommandAnswer;
  'command.submit': SubmitAnswer;
  'listing.create': CommandAnswer;
  'storage.retrieve': CommandAnswer;
  'storage.store': CommandAnswer;
  'store.precheck': StorePrecheck;

  'listings.page': Paged<ListingRow>;
  'listings.summary': ListingsSummary;
  'listing.remove': MutationAnswer;
  'market.read': {
    /**
     * `StoredRow` is plain `object`, so the compiler lets nobody read a column without a cast. For
     * listings with typed fields there is "listings.page".
     */
    listings: StoredRow[];
    /**
     * Opaque like the listings above; "buyOrders.read" is the answer that has typed orders, as
     * `BookRow`.
     */
    buyOrders: StoredRow[];
    /**
     * Null stands for no row here, whereas the next field uses undefined, so a strict comparison
     * has to match the field it is made on.
     */
    wallet: StoredRow | null;
    /**
     * The key is required even though its value may be undefined, so code that builds this answer
     * has to name it. A test for `=== null` would never hold here. JSON drops keys whose value is
     * undefined, so a reader should test the value and not whether the key is there.
     */
    latestObservation: StoredRow | undefined;
  };
  'steam.orderBook': (OrderBook & { observedAt: string }) | null;

  'buyOrders.read': BuyOrdersBook;
  'buyOrders.syncStatuses': BuyOrdersBook;
  'buyOrder.cancel': MutationAnswer;
  'buyOrder.continue': MutationAnswer;
  /** The order's action. A command that was admitted before has no outcome. */
  'buyOrder.create': {
    id: string;
    /**
     * An open string, unlike `StorePurchaseState`: the compiler catches no misspelt state in a
     * comparison, and a `switch` over it needs a default branch.
     */
    state: string;
    resolution: string | null;
    /**
     * Typed apart from `outcome`, so neither field being null tells anything about the other as
     * far as the compiler knows; read both.
     */
    error: string | null;
    /**
     * The same type that "buyOrder.cancel" and "buyOrder.continue" answer directly. Here it is
     * wrapped and may be null, so code shared between the three has to unwrap and test it first.
     * Null alone does not mean that the order failed.
     */
    outcome: MutationAnswer | null;
  };

  'store.refresh': StoreSheetRecord | null;
  'store.sheet': StoreSheetRecord | null;
  'store.purchases': StorePurchasesPage;
  'store.buy': StorePurchaseRecord;
  'store.cancel': StorePurchaseRecord;
  'store.continue': StorePurchaseRecord;

  'trades.entry': TradeEntryDetail | null;
  'trades.items': Paged<TradeLineIdentity>;
  'trades.list': Paged<TradeListRow>;
  'trades.summary': { counts: TradeSummaryCount[] };
  'transfer.cancel': undefined;
  'transfer.plan': TransferPlan;
  'transfer.refresh': undefined;
  'transfer.submit': CommandAnswer;
  'transfers.page': Paged<TransferRow>;

  'activity.detail': RecordDetails['activity'] | null;
  'activity.page': Paged<ActivityRow>;
  'history.coverage': HistoryCoverage[];
  'history.detail': RecordDetails['history'] | null;
  'history.page': Paged<HistoryRow>;
  'history.times': Paged<HistoryTimeRow>;
  'inventory.detail': RecordDetails['inventory'] | null;
  'ledger.detail': RecordDetails['ledger'] | null;
  'ledger.page': Paged<LedgerPageRow>;
  'orders.close': StoredRow;
  'orders.detail': RecordDetails['orders'] | null;
  'orders.page': Paged<OrderRow>;
  'orders.read': StoredRow[];
  'trades.detail': RecordDetails['trades'] | null;
  'trades.page': Paged<TradeRecordRow>;

  'marketplace.connect': MarketplaceConnectResult;
  'marketplace.disconnect': MarketplaceStatus;
  'marketplace.refresh': MarketplaceStatus;
  'marketplace.stall': MarketplaceStatus;
  'marketplace.status': MarketplaceStatus;
  'csfloat.eligibility': CsfloatEligibility[];
  'csfloat.overview': CsfloatOverview;
  'csfloat.page': CsfloatPage;
  'csfloat.protection': undefined;
  'csfloat.refresh': CsfloatOverview;
  'csfloat.list': CsfloatHop[];
  'csfloat.reprice': CsfloatHop;
  'csfloat.cancel': CsfloatHop;
  'csfloat.buyOrderCreate': CsfloatHop;
  'csfloat.buyOrderEdit': CsfloatHop;
  'csfloat.buyOrderCancel': CsfloatHop;
  'csfloat.deliverMany': CsfloatDeliveries;
  'csfloat.deliver': null;
  'csfloat.deliveryRefresh': null;
  'csfloat.cannotDeliver': null;
}

/** What the shell answers itself, and what it answers with names and prices added. */
export interface ShellAnswers {
  'inventory.accessories': (AccessoryFields & { localId: string })[];
  'inventory.groups': PagedInventory<Named<InventoryGroupRow>> | NeedsFilter;
  'inventory.page': NamedItemsPage | StalePage;
  'listings.page': Paged<Named<ListingRow> & Partial<AccessoryFields>>;
  'buyOrders.read': WithRows<BuyOrdersBook, NamedBuyOrder>;
  'work.open': WithRows<OpenWork, Named<OpenWorkRow>>;
  'waiting.open': WithRows<WaitingAnswer, Named<WaitingRow>>;
  'trades.entry': NamedTradeDetail | null;
  'trades.items': Paged<Named<TradeLineIdentity>>;
  'trades.list': Paged<NamedTrade>;
  'store.refresh': NamedStoreSheet | null;
  'store.sheet': NamedStoreSheet | null;

  'accounts.remove': PurgeResult;
  'accounts.reset': PurgeResult;
  'engine.connect': EngineHostStatus;
  'engine.disconnect': EngineHostStatus;
  'engine.hidePage': undefined;
  'engine.pages': HostPage[];
  'engine.showPage': undefined;
  'engine.status': EngineHostStatus;

  'catalogue.accessories': AccessoryChoice[];
  'catalogue.collections': readonly CollectionTile[];
  'catalogue.skins': SkinsPage;
  'catalogue.status': CatalogueStatusAnswer;
  'catalogue.suggest': Suggestions;

  'item.curve': StoredCurve | null;
  'item.history': StoredHistory | null;
  'item.page': ItemPageAnswer;
  'item.prices': StoredPrices;
  'item.variants': ItemVariantsAnswer;
  'item.watch': ItemWatchAnswer;
  'market.fx': StoredFxRates | null;
  'market.status': BookSchedulerStatus;
  'portfolio.history': ValuationSnapshot[];
  'portfolio.valuation': PortfolioValuation;

  'kestrova.cancelSignIn': KestrovaStatus;
  'kestrova.signIn': KestrovaStatus;
  'kestrova.signOut': KestrovaStatus;
  'kestrova.status': KestrovaStatus;
  'kestrova.verify': KestrovaStatus;
  'notifications.seen': NotificationsState;
  'notifications.state': NotificationsState;
  'release.check': ReleaseStatus;
  'release.install': ReleaseStatus;
  'release.notes': ReleaseStatus;
  'release.status': ReleaseStatus;
  'settings.appliedValue': DesktopSettings;
  'settings.currency': DesktopSettings;
  'settings.launch': DesktopSettings;
  'settings.prompts': DesktopSettings;
  'settings.read': DesktopSettings;
  'settings.time': DesktopSettings;
  'settings.write': DesktopSettings;
  'vault.giveUp': undefined;
}

/** The same answer with other rows. One that has none, such as a stale page, stays as it is. */
export type WithRows<Answer, Row> = Answer extends { rows: unknown[] }
  ? Omit<Answer, 'rows'> & { rows: Row[] }
  : Answer;

/** Nothing for a command that only the shell answers. */
export type EngineAnswerTo<Type extends DesktopCommandType> = Type extends keyof EngineAnswers
  ? EngineAnswers[Type]
  : never;

/** What a page gets. */
export type AnswerTo<Type extends DesktopCommandType> = Type extends keyof ShellAnswers
  ? ShellAnswers[Type]
  : EngineAnswerTo<Type>;

/**
 * The answer's type follows from the `type` of the command passed in: a command of type
 * "accounts.list" gives a promise of `AccountEntry[]`. That works only while the literal type is
 * kept; a variable typed as the whole `RuntimeCommand` gives the union of all their answers. The
 * lookup goes through `EngineAnswerTo`, so a caller gets rows as the engine has them, without the
 * names and prices that the shell adds. A runtime command without an entry in `EngineAnswers`
 * would give a promise of `never`.
 */
export type AskEngine = <Command extends RuntimeCommand>(
  command: Command,
) => Promise<EngineAnswerTo<Command['type']>>;
