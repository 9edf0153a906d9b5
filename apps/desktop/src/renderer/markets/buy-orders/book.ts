import type { AnswerTo } from '#shared/answers/table.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import type { Order, SortOption } from '../../inventory/sorts.ts';
import { VENUE_ID, VENUE_NAME } from '../../lib/marketplaces.ts';
import type { VenueChosen } from '../venue-filter.tsx';
import { type BuyOrderBookRow, buyOrderKey, buyOrderName } from './order.ts';
import type { CsfloatAccountFacts } from './terms.ts';

export type Book = AnswerTo<'buyOrders.read'>;

export type BuyOrderSort = 'name' | 'price' | 'open' | 'seen';

export const SORTS: readonly SortOption<BuyOrderSort>[] = [
  { id: 'name', label: 'Name', asc: 'A to Z', desc: 'Z to A' },
  { id: 'price', label: 'Price each', asc: 'lowest first', desc: 'highest first' },
  { id: 'open', label: 'Committed', asc: 'least first', desc: 'most first' },
  { id: 'seen', label: 'First seen', asc: 'oldest first', desc: 'newest first' },
];

/** Amounts are compared as numbers, whatever their currency. */
function compare(sort: BuyOrderSort, left: BuyOrderBookRow, right: BuyOrderBookRow): number {
  switch (sort) {
    case 'name':
      return buyOrderName(left).localeCompare(buyOrderName(right));
    case 'price':
      return (left.priceCents ?? 0) - (right.priceCents ?? 0);
    case 'open':
      return (left.openCents ?? 0) - (right.openCents ?? 0);
    case 'seen':
      return seenMs(left) - seenMs(right);
  }
}

/** An unknown time comes after every known one. */
function seenMs({ firstSeenAt }: BuyOrderBookRow): number {
  return firstSeenAt ? Date.parse(firstSeenAt) : Number.MAX_SAFE_INTEGER;
}

export function onVenue<Row extends { venue: string }>(rows: readonly Row[], venue: VenueChosen) {
  return rows.filter((row) => venue === '' || row.venue === venue);
}

export function tableRows(
  rows: readonly BuyOrderBookRow[],
  queryScope: readonly string[],
  venue: VenueChosen,
  { sort, direction }: Order<BuyOrderSort>,
): BuyOrderBookRow[] {
  const sign = direction === 'asc' ? 1 : -1;
  return onVenue(rows, venue)
    .filter(({ accountId, matches }) => queryScope.includes(accountId) && matches !== false)
    .sort(
      (left, right) =>
        sign * compare(sort, left, right) ||
        compare('name', left, right) ||
        buyOrderKey(left).localeCompare(buyOrderKey(right)),
    );
}

export function factsFor({ rows, balances }: Book, row: BuyOrderBookRow): CsfloatAccountFacts {
  const balance = balances.find(({ accountId }) => accountId === row.accountId);
  const orders = onVenue(rows, 'CSFLOAT').filter(({ accountId }) => accountId === row.accountId);
  const committed = orders.reduce((sum, { openCents }) => sum + (openCents ?? 0), 0);
  return {
    availableCents: balance?.availableCents ?? null,
    balanceObservedAt: balance?.observedAt ?? null,
    openOrders: orders.length,
    otherOrdersCents: committed - (row.openCents ?? 0),
  };
}

/** What the orders still hold, in one figure for each venue and currency: nothing is converted. */
export function commitments({ money }: Book, venue: VenueChosen) {
  const buckets = onVenue(money, venue).sort(
    (left, right) =>
      Number(right.venue === 'STEAM') - Number(left.venue === 'STEAM') ||
      (left.currency ?? -1) - (right.currency ?? -1),
  );
  return buckets.map(({ venue: code, currency, openCents }) => {
    const which = `${VENUE_NAME[VENUE_ID[code]]} · ${currencyCodeOf(currency) || 'unknown currency'}`;
    return {
      label: buckets.length === 1 ? 'Committed' : `Committed · ${which}`,
      currency,
      openCents,
    };
  });
}
