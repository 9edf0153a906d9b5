import {
  historyCoverage,
  type RecordDomain,
  recordDetail,
} from '#engine/read/queries/records/details.ts';
import {
  pageActivity,
  pageHistory,
  pageLedger,
  pageOrders,
  pageTrades,
} from '#engine/read/queries/records/pages.ts';
import { pageHistoryTimes } from '#engine/read/queries/records/times.ts';
import { pageTransfers } from '#engine/read/queries/records/transfers.ts';
import type { EngineContext } from '../context.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the desk has written down, domain by domain. */
export function recordHandlers({ database }: EngineContext) {
  const detailOf =
    (domain: RecordDomain) =>
    ({ accountId, id }: { accountId: string; id: string }) =>
      recordDetail(database, domain, accountId, id);
  return {
    'orders.page': (command) => pageOrders(database, argumentsOf(command)),
    'history.page': (command) => pageHistory(database, argumentsOf(command)),
    'history.times': (command) => pageHistoryTimes(database, argumentsOf(command)),
    'history.coverage': ({ accountId }) => historyCoverage(database, accountId),
    'trades.page': (command) => pageTrades(database, argumentsOf(command)),
    'ledger.page': (command) => pageLedger(database, argumentsOf(command)),
    'activity.page': (command) => pageActivity(database, argumentsOf(command)),
    'transfers.page': (command) => pageTransfers(database, argumentsOf(command)),

    'inventory.detail': detailOf('inventory'),
    'orders.detail': detailOf('orders'),
    'history.detail': detailOf('history'),
    'trades.detail': detailOf('trades'),
    'ledger.detail': detailOf('ledger'),
    'activity.detail': detailOf('activity'),
  } satisfies Handlers;
}
