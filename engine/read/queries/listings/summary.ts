import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ListingsSummary } from '#shared/answers/listings.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { venueCoverage } from '../coverage.ts';
import { rowsOf } from '../query.ts';
import { distinctScopeAccounts } from '../scope.ts';
import { listingsQuery } from './filter.ts';

const MONEY = sql`
  venue, currency, COUNT(*) AS listings, COALESCE(SUM(buyerPriceCents), 0) AS buyerPriceCents,
  SUM(receiveCents) AS receiveCents
`;

const STATES = sql`venue, state, COUNT(*) AS listings`;

/** What the accounts' listings come to, and how lately the venues were read. */
export function listingsSummary(
  record: RecordConnection,
  request: { accountIds: readonly string[]; filter?: ListingFilter | undefined },
): ListingsSummary {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const { filter = {} } = request;
  const summed = <Row>(asked: ListingFilter, columns: Sql, by: Sql) => {
    const listings = listingsQuery(record, accounts, asked);
    return rowsOf<Row>(record, {
      sql: sql`SELECT ${columns} FROM (${listings.sql}) GROUP BY ${by} ORDER BY ${by}`,
      params: listings.params,
    });
  };
  const { venue: _venue, state: _state, ...anyState } = filter;
  return {
    accountIds: accounts,
    money: summed(filter, MONEY, sql`venue, currency`),
    states: summed(anyState, STATES, sql`venue, state`),
    coverage: venueCoverage(record, accounts, 'csfloat-stall'),
  };
}
