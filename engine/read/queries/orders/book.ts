import type { RecordConnection } from '#engine/db/connection.ts';
import { currentStatus } from '#engine/db/csfloat/connections.ts';
import type { BookRow, BuyOrdersBook } from '#shared/answers/orders.ts';
import { venueCoverage } from '../coverage.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';
import { csfloatBuyOrders } from './csfloat.ts';
import { steamBuyOrders } from './steam.ts';

const MOST_ROWS = 1000;

/** The buy orders of the accounts that stand, and with a date those that ended since then. */
export function buyOrdersBook(
  record: RecordConnection,
  request: { accountIds: readonly string[]; endedSince?: string | undefined },
): BuyOrdersBook {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const endedSince = request.endedSince ? new Date(request.endedSince).toISOString() : null;
  const rows = [
    ...steamBuyOrders(record, accounts, endedSince),
    ...csfloatBuyOrders(record, accounts, endedSince),
  ].sort(inOrder);
  const open = rows.filter(({ endedAt, state }) => endedAt === null && !state.startsWith('ENDED_'));
  const coverage = venueCoverage(record, accounts, 'csfloat-buy-orders');
  return boundResponse({
    kind: 'book',
    rows: rows.slice(0, MOST_ROWS),
    total: open.length,
    money: moneyOf(open),
    coverage,
    balances: coverage.flatMap(({ accountId, venue }) => {
      if (venue !== 'CSFLOAT') return [];
      const status = currentStatus(record, accountId);
      return {
        accountId,
        venue,
        availableCents: status?.available_cents ?? null,
        observedAt: status?.observed_at ?? null,
      };
    }),
  });
}

const { compare } = new Intl.Collator();

function inOrder(one: BookRow, other: BookRow): number {
  return (
    compare(one.hashName ?? '', other.hashName ?? '') ||
    compare(one.accountId, other.accountId) ||
    compare(one.venue, other.venue) ||
    compare(one.buyOrderId, other.buyOrderId)
  );
}

/** What the orders hold open, by venue and currency; an unknown currency comes first. */
function moneyOf(open: readonly BookRow[]): BuyOrdersBook['money'] {
  const sums = new Map<string, BuyOrdersBook['money'][number]>();
  for (const { venue, currency, openCents } of open) {
    const key = `${venue} ${currency}`;
    const sum = sums.get(key) ?? { venue, currency, orders: 0, openCents: 0 };
    sum.orders += 1;
    sum.openCents += openCents ?? 0;
    sums.set(key, sum);
  }
  return [...sums.values()].sort(
    (one, other) =>
      compare(one.venue, other.venue) || (one.currency ?? -1) - (other.currency ?? -1),
  );
}
