import type { RecordConnection } from '#engine/db/connection.ts';
import { currentStatus } from '#engine/db/csfloat/connections.ts';
import { unendedSql } from '#engine/db/orders/orders.ts';
import type { Venue } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { BookRow, BuyOrdersBook } from '#shared/answers/orders.ts';
import { venueCoverage } from '../coverage.ts';
import { rowsOf } from '../query.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';
import { csfloatBuyOrders } from './csfloat.ts';
import { steamBuyOrders } from './steam.ts';

const bookRowLimit = 1000;

// One look over all orders: an index leads to each single one of an account, which takes longer.
const BUY_ORDERS = sql`
  SELECT venue, rowid AS number FROM venue_order NOT INDEXED
  WHERE side = 'BUY' AND first_seen_obs IS NOT NULL
    AND account_id IN (SELECT value FROM json_each(?))
    AND (
      IIF(venue = 'steam', ${unendedSql(sql`venue_order`)}, gone_obs IS NULL)
      OR ended_at >= ?
    )
`;

/** The buy orders of the accounts that stand, and with a date those that ended since then. */
export function buyOrdersBook(
  record: RecordConnection,
  request: { accountIds: readonly string[]; endedSince?: string | undefined },
): BuyOrdersBook {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const endedSince = request.endedSince ? new Date(request.endedSince).toISOString() : null;
  const found = rowsOf<{ venue: Venue; number: number }>(record, {
    sql: BUY_ORDERS,
    params: [JSON.stringify(accounts), endedSince],
  });
  const on = (venue: Venue) =>
    found.filter((order) => order.venue === venue).map(({ number }) => number);
  const rows = [
    ...steamBuyOrders(record, on('steam')),
    ...csfloatBuyOrders(record, on('csfloat')),
  ].sort(inOrder);
  const open = rows.filter(({ endedAt, state }) => endedAt === null && !state.startsWith('ENDED_'));
  const coverage = venueCoverage(record, accounts, 'csfloat-buy-orders');
  return boundResponse({
    kind: 'book',
    rows: rows.slice(0, bookRowLimit),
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
