import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { ListingsSummary } from '#shared/answers/listings.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { venueCoverage } from '../coverage.ts';
import { rowsOf } from '../query.ts';
import { distinctScopeAccounts } from '../scope.ts';
import { listingsQuery } from './filter.ts';

type Money = ListingsSummary['money'][number];
type State = ListingsSummary['states'][number];

const SUMS = sql`
  venue, state, currency, COUNT(*) AS listings, SUM(buyerPriceCents) AS buyerPriceCents,
  SUM(receiveCents) AS receiveCents
`;

const MONEY = sql`
  SELECT value ->> 'venue' AS venue, value ->> 'currency' AS currency,
    SUM(value ->> 'listings') AS listings,
    COALESCE(SUM(value ->> 'buyerPriceCents'), 0) AS buyerPriceCents,
    SUM(value ->> 'receiveCents') AS receiveCents
  FROM json_each(?) GROUP BY 1, 2 ORDER BY 1, 2
`;

const STATES = sql`
  SELECT value ->> 'venue' AS venue, value ->> 'state' AS state,
    SUM(value ->> 'listings') AS listings
  FROM json_each(?) GROUP BY 1, 2 ORDER BY 1, 2
`;

/** What the accounts' listings come to, and how lately the venues were read. */
export function listingsSummary(
  record: RecordConnection,
  request: { accountIds: readonly string[]; filter?: ListingFilter | undefined },
): ListingsSummary {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  // The states are counted whatever venue and state are asked for, so one look serves for both.
  const { venue, state, ...anyState } = request.filter ?? {};
  const listings = listingsQuery(record, accounts, anyState);
  const sums = rowsOf<Money & State>(record, {
    sql: sql`SELECT ${SUMS} FROM (${listings.sql}) GROUP BY venue, state, currency`,
    params: listings.params,
  });
  const asked = sums.filter(
    (sum) => sum.venue === (venue ?? sum.venue) && sum.state === (state ?? sum.state),
  );
  return {
    accountIds: accounts,
    money: rowsOf(record, { sql: MONEY, params: [JSON.stringify(asked)] }),
    states: rowsOf(record, { sql: STATES, params: [JSON.stringify(sums)] }),
    coverage: venueCoverage(record, accounts, 'csfloat-stall'),
  };
}
