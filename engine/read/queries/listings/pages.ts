import type { RecordConnection } from '#engine/db/connection.ts';
import { stallHiddenBy } from '#engine/db/csfloat/connections.ts';
import { authorityOf } from '#engine/db/holdings/authority.ts';
import {
  nextPriceChangeAt,
  type PriceChangePacing,
  priceChangePacing,
} from '#engine/db/orders/price-changes.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ListingRow, ListingVenue } from '#shared/answers/listings.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { STEAM_CURRENCIES } from '#shared/money/currencies.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { rowsOf } from '../query.ts';
import { distinctScopeAccounts } from '../scope.ts';
import { listingsQuery } from './filter.ts';
import { pendingPriceChanges } from './price-changes.ts';
import { venueListingsQuery } from './standing.ts';

type ListingsSort = 'name' | 'price' | 'float' | 'seen';

export interface ListingsRequest
  extends Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor' | 'direction'> {
  sort?: ListingsSort | undefined;
  filter?: ListingFilter | undefined;
  /** What one US dollar buys of each currency, by its code. */
  rates?: Readonly<Record<string, number>> | undefined;
}

/** What listings are ordered by. Those without wear, or not seen yet, come last either way. */
function listingsSortSql(sort: ListingsSort, descending: boolean): Sql {
  switch (sort) {
    case 'name':
      return sql`hashName`;
    case 'price':
      // Without a rate a price counts as it stands, so those of one currency keep their order.
      return sql`buyerPriceCents * 1.0 / IFNULL(rates ->> ('$.' || currency), 1)`;
    case 'float':
      return sql`IFNULL(paintWear, ${descending ? sql`-1` : sql`2`})`;
    case 'seen':
      return sql`IFNULL(firstSeenAt, ${descending ? sql`''` : sql`'~'`})`;
  }
}

/** One page of what the accounts have for sale, on both venues. */
export function pageListings(
  record: RecordConnection,
  request: ListingsRequest,
): Page<ListingRow> | StalePage {
  const { sort = 'name', direction = 'asc', filter = {}, rates = {} } = request;
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const sortValue = listingsSortSql(sort, direction === 'desc');
  const ratesById = JSON.stringify(
    Object.fromEntries(STEAM_CURRENCIES.map(({ id, code }) => [id, rates[code]])),
  );
  const keys = () => {
    const { sql: listings, params } = listingsQuery(record, accounts, filter);
    const columns = sql`${sortValue} AS sortValue, accountId, venue, listingId, number`;
    return {
      sql: sql`SELECT ${columns} FROM (${listings}) CROSS JOIN (SELECT ? AS rates)`,
      params: [...params, ratesById],
    };
  };
  return keysetPage<ListingRow>(
    record,
    // Other rates put the listings in another order, so a cursor ends with them.
    { ...request, sort, direction, filter: { ...filter, rates } },
    {
      domain: 'listings',
      query: () => [keys()],
      sortKeys: ['sortValue', 'accountId', 'venue', 'listingId'],
      rows: (found) => rowsOfListings(record, found as unknown as ListingKey[]),
    },
  );
}

/** A listing as the list was ordered by it, with the row number of its order. */
type ListingKey = Pick<ListingRow, 'accountId' | 'venue' | 'listingId'> & { number: number };

const PACING: Readonly<Record<ListingVenue, PriceChangePacing>> = {
  STEAM: priceChangePacing.steam,
  CSFLOAT: priceChangePacing.csfloat,
};

const nameOf = ({ accountId, venue, listingId }: Omit<ListingKey, 'number'>) =>
  `${accountId} ${venue} ${listingId}`;

const STILL_TO_TELL = sql`NULL AS nextPriceChangeAt, NULL AS authority, NULL AS pendingPriceChange`;

function rowsOfListings(record: RecordConnection, keys: readonly ListingKey[]): ListingRow[] {
  const listings = [...new Set(keys.map(({ venue }) => venue))].flatMap((venue) => {
    const numbers = keys.filter((key) => key.venue === venue).map(({ number }) => number);
    return rowsOf<ListingRow>(record, venueListingsQuery(venue, numbers, STILL_TO_TELL));
  });
  for (const accountId of new Set(keys.map((key) => key.accountId))) {
    const mine = listings.filter((listing) => listing.accountId === accountId);
    const localIds = mine.flatMap(({ localId }) => localId ?? []);
    const deciders = new Map<string | null, ListingRow['authority']>(
      authorityOf(record, accountId, localIds).map(({ localId, authority }) => [
        localId,
        authority,
      ]),
    );
    const priceChanges = pendingPriceChanges(record, accountId);
    const hiddenBy = stallHiddenBy(record, accountId);
    for (const listing of mine) {
      const { venue, listingId, localId, lastPriceChangeAt: changedAt } = listing;
      listing.nextPriceChangeAt = changedAt && nextPriceChangeAt(changedAt, PACING[venue]);
      listing.authority = deciders.get(localId) ?? null;
      if (venue === 'STEAM') listing.pendingPriceChange = priceChanges.get(listingId) ?? null;
      else if (hiddenBy) listing.hiddenBy = hiddenBy;
    }
  }
  const rows = new Map(listings.map((listing) => [nameOf(listing), listing]));
  return keys.flatMap((key) => rows.get(nameOf(key)) ?? []);
}
