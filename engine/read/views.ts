import type { RecordConnection } from '#engine/db/connection.ts';
import { items } from '#engine/db/holdings/items.ts';
import type { BuyOrderAdmissionHook } from '#engine/db/orders/admission.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { accountHoldings } from './queries/account/holdings.ts';
import {
  dryRunPlan,
  goalConflicts,
  marketView,
  storageUnits,
  venueOrders,
} from './queries/account/rows.ts';
import { csfloatPage } from './queries/csfloat/books.ts';
import { csfloatEligibility } from './queries/csfloat/eligibility.ts';
import { csfloatOverview } from './queries/csfloat/overview.ts';
import { holdingAccessories } from './queries/inventory/accessories.ts';
import { holdingAuthority } from './queries/inventory/authority.ts';
import { pageInventoryGroups, pageInventoryPositions } from './queries/inventory/groups.ts';
import { pageInventory } from './queries/inventory/pages.ts';
import { pageStorage } from './queries/inventory/storage.ts';
import { pageListings } from './queries/listings/pages.ts';
import { listingsSummary } from './queries/listings/summary.ts';
import { buyOrdersBook } from './queries/orders/book.ts';
import { historyCoverage } from './queries/records/details.ts';
import {
  pageActivity,
  pageHistory,
  pageLedger,
  pageOrders,
  pageTrades,
} from './queries/records/pages.ts';
import { pageHistoryTimes } from './queries/records/times.ts';
import { pageTradeItems, readTradeEntry } from './queries/trades/detail.ts';
import { pageTradeEntries, summariseTrades } from './queries/trades/lists.ts';
import { pageWaiting } from './queries/waiting/pages.ts';
import { factsSince } from './queries/work/facts.ts';
import { pageOpenWork } from './queries/work/open.ts';

/** All that the window asks of the record: each line names a read, and the read lives in its room. */
export class Views extends RecordStore {
  private readonly now: () => string;
  private readonly buyOrderAdmission: BuyOrderAdmissionHook | undefined;

  constructor(
    record: RecordConnection,
    now: () => string = () => new Date().toISOString(),
    buyOrderAdmission?: BuyOrderAdmissionHook,
  ) {
    super(record);
    this.now = now;
    this.buyOrderAdmission = buyOrderAdmission;
  }

  readonly csfloatPage = on(this.record, csfloatPage);
  readonly csfloatOverview = on(this.record, csfloatOverview);
  readonly csfloatEligibility = on(this.record, csfloatEligibility);

  readonly factsSince = on(this.record, factsSince);
  readonly pageOpenWork = this.asOfNow(pageOpenWork);
  readonly pageWaiting = this.asOfNow(pageWaiting);

  readonly inventory = on(this.record, items);
  readonly pageInventory = this.asOfNow(pageInventory);
  readonly pageInventoryGroups = this.asOfNow(pageInventoryGroups);
  readonly pageInventoryPositions = this.asOfNow(pageInventoryPositions);
  readonly holdingAuthority = on(this.record, holdingAuthority);
  readonly holdingAccessories = on(this.record, holdingAccessories);
  readonly storage = on(this.record, storageUnits);
  readonly pageStorage = on(this.record, pageStorage);

  readonly historyCoverage = on(this.record, historyCoverage);
  readonly pageHistory = on(this.record, pageHistory);
  readonly pageHistoryTimes = on(this.record, pageHistoryTimes);
  readonly pageActivity = on(this.record, pageActivity);
  readonly pageLedger = on(this.record, pageLedger);
  readonly orders = on(this.record, venueOrders);
  readonly pageOrders = on(this.record, pageOrders);

  readonly pageTrades = on(this.record, pageTrades);
  readonly pageTradeEntries = this.asOfNow(pageTradeEntries);
  readonly summariseTrades = this.asOfNow(summariseTrades);
  readonly readTradeEntry = this.asOfNow(readTradeEntry);
  readonly pageTradeItems = this.asOfNow(pageTradeItems);

  readonly pageListings = on(this.record, pageListings);
  readonly listingsSummary = on(this.record, listingsSummary);
  readonly buyOrders = on(this.record, buyOrdersBook);
  readonly market = on(this.record, marketView);

  readonly dryRunPlan = on(this.record, dryRunPlan);
  readonly conflicts = on(this.record, goalConflicts);

  holdings(accountId: string): AccountHoldings {
    return accountHoldings(this.record, accountId, this.buyOrderAdmission);
  }

  portfolio(accountIds: readonly string[]): AccountHoldings[] {
    return accountIds.map((accountId) => this.holdings(accountId));
  }

  /** Binds a read to this record and to the moment it is asked. */
  private asOfNow<Request, Answer>(
    read: (record: RecordConnection, request: Request, now: string) => Answer,
  ): (request: Request) => Answer {
    return (request) => read(this.record, request, this.now());
  }
}
