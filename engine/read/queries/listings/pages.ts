import type { RecordConnection } from '#engine/db/connection.ts';
import { authorityOf } from '#engine/db/holdings/authority.ts';
import { nextPriceChangeAt, priceChangePacing } from '#engine/db/orders/price-changes.ts';
import type { Venue } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ListingRow, ListingVenue } from '#shared/answers/listings.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { type KeyRow, keysetPage, type PageRequest } from '../paging.ts';
import { distinctScopeAccounts } from '../scope.ts';
import { listingsQuery } from './filter.ts';
import { pendingPriceChanges } from './price-changes.ts';
import { csfloatListingsQuery, steamListingsQuery } from './standing.ts';

type ListingsSort = 'name' | 'price' | 'float' | 'seen';

export interface ListingsRequest
  extends Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor' | 'direction'> {
  sort?: ListingsSort | undefined;
  filter?: ListingFilter | undefined;
}

/** What listings are ordered by. Those without wear, or not seen yet, come last either way. */
function listingsSortSql(sort: ListingsSort, descending: boolean): Sql {
  switch (sort) {
    case 'name':
      return sql`hashName`;
    case 'price':
      return sql`buyerPriceCents`;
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
  const { sort = 'name', direction = 'asc', filter = {} } = request;
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const listings = listingsQuery(accounts, filter);
  const sortValue = listingsSortSql(sort, direction === 'desc');
  return keysetPage<ListingRow>(
    record,
    { ...request, sort, direction },
    {
      domain: 'listings',
      query: {
        sql: sql`
          SELECT ${sortValue} AS sortValue, accountId, venue, listingId FROM (${listings.sql})
        `,
        params: listings.params,
      },
      sortKeys: ['sortValue', 'accountId', 'venue', 'listingId'],
      rows: (found) => rowsOfListings(record, found as unknown as ListingKey[]),
    },
  );
}

interface ListingKey extends KeyRow {
  accountId: string;
  venue: ListingVenue;
  listingId: string;
}

type StandingListing = Omit<ListingRow, 'nextPriceChangeAt' | 'authority' | 'pendingPriceChange'>;

const VENUES: Readonly<Record<ListingVenue, Venue>> = { STEAM: 'steam', CSFLOAT: 'csfloat' };

function rowsOfListings(record: RecordConnection, keys: readonly ListingKey[]): ListingRow[] {
  const rows = new Map<string, ListingRow>();
  for (const accountId of new Set(keys.map((key) => key.accountId))) {
    const listings = standingListingsOf(record, accountId, keys);
    const localIds = listings.flatMap(({ localId }) => localId ?? []);
    const deciders = new Map(
      authorityOf(record, accountId, localIds).map(({ localId, authority }) => [
        localId,
        authority,
      ]),
    );
    const priceChanges = pendingPriceChanges(record, accountId);
    for (const listing of listings) {
      const { venue, listingId, localId, lastPriceChangeAt } = listing;
      rows.set(`${accountId} ${venue} ${listingId}`, {
        ...listing,
        nextPriceChangeAt:
          lastPriceChangeAt === null
            ? null
            : nextPriceChangeAt(lastPriceChangeAt, priceChangePacing[VENUES[venue]]),
        authority: (localId !== null && deciders.get(localId)) || null,
        pendingPriceChange: (venue === 'STEAM' && priceChanges.get(listingId)) || null,
      });
    }
  }
  return keys.flatMap(
    ({ accountId, venue, listingId }) => rows.get(`${accountId} ${venue} ${listingId}`) ?? [],
  );
}

function standingListingsOf(
  record: RecordConnection,
  accountId: string,
  keys: readonly ListingKey[],
): StandingListing[] {
  const listed = (venue: ListingVenue, query: typeof steamListingsQuery) => {
    const listingIds = keys
      .filter((key) => key.accountId === accountId && key.venue === venue)
      .map((key) => key.listingId);
    if (listingIds.length === 0) return [];
    const { sql: text, params } = query([accountId], { listingIds });
    return record.statement<unknown[], StandingListing>(text).all(...params);
  };
  return [...listed('STEAM', steamListingsQuery), ...listed('CSFLOAT', csfloatListingsQuery)];
}
