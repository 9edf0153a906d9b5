/*
 * Answers reads of orders, history, trades, ledger, activity and transfers. Transfers, the members
 * of a command and the details of a single entry are queried on the connection itself, and the
 * rest goes through the views. The detail handlers come from one maker and differ only in their
 * domain.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { type RecordDomain, recordDetail } from '#engine/read/queries/records/details.ts';
import { pageTransfers } from '#engine/read/queries/records/transfers.ts';
import { pageCommandMembers } from '#engine/read/queries/work/members.ts';
import type { Views } from '#engine/read/views.ts';
import { argumentsOf, type Handlers } from './handlers.ts';

/** What the desk has written down, domain by domain. */
export function recordHandlers(record: RecordConnection, views: Views) {
  // Takes the domain first and returns the handler, so detailOf('trades') answers an accountId and
  // id with recordDetail(record, 'trades', accountId, id). The type parameter keeps the domain's
  // literal type, where a plain RecordDomain would blur the handlers into one type.
  const detailOf =
    <Domain extends RecordDomain>(domain: Domain) =>
    ({ accountId, id }: { accountId: string; id: string }) =>
      recordDetail(record, domain, accountId, id);
  return {
    'orders.read': ({ accountId }) => views.orders(accountId),
    'orders.page': (command) => views.pageOrders(argumentsOf(command)),
    'history.page': (command) => views.pageHistory(argumentsOf(command)),
    'history.times': (command) => views.pageHistoryTimes(argumentsOf(command)),
    'history.coverage': ({ accountId }) => views.historyCoverage(accountId),
    'trades.page': (command) => views.pageTrades(argumentsOf(command)),
    'ledger.page': (command) => views.pageLedger(argumentsOf(command)),
    'activity.page': (command) => views.pageActivity(argumentsOf(command)),
    'transfers.page': (command) => pageTransfers(record, argumentsOf(command)),
    'command.membersPage': (command) => pageCommandMembers(record, argumentsOf(command)),

    'inventory.detail': detailOf('inventory'),
    'orders.detail': detailOf('orders'),
    'history.detail': detailOf('history'),
    'trades.detail': detailOf('trades'),
    'ledger.detail': detailOf('ledger'),
    'activity.detail': detailOf('activity'),
  } satisfies Handlers;
}
