import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ListingFilter } from '#shared/commands/types.ts';
import { appliedAccessoryClauses } from '../applied.ts';
import { allOf, type Query } from '../query.ts';
import { standingListings, venueListingsQuery } from './standing.ts';

// Materialised lists are indexed by SQLite when it looks up in them, so they may be long.
const LISTS = sql`
  band AS MATERIALIZED (
    SELECT value ->> 0 AS match_key, value ->> 1 AS low, value ->> 2 AS high FROM json_each(?)
  ),
  holding AS MATERIALIZED (
    SELECT value ->> 0 AS account_id, value ->> 1 AS local_id, value ->> 2 AS asset_id
    FROM json_each(?)
  )
`;

/** The conditions on the columns of a listing, and the named lists that they look up in. */
function listingsFilter(filter: ListingFilter): { lists: Query; where: Query } {
  const conditions: Query[] = [];
  const where = (text: Sql, ...params: unknown[]) => conditions.push({ sql: text, params });

  const terms = (filter.search ?? []).map((term) => term.trim()).filter(Boolean);
  if (terms.length > 0) {
    const found = sql`is_named(hashName, ?) OR listingId = ?`;
    where(
      terms.map(() => found).reduce((any, one) => sql`${any} OR ${one}`),
      ...terms.flatMap((term) => [term, term]),
    );
  }
  if (filter.matchKeys !== undefined) {
    const wanted = JSON.stringify(filter.matchKeys);
    // What only the market has shown goes by its name.
    where(
      sql`
        matchKey IN (SELECT value FROM json_each(?))
        OR (matchKey = '' AND hashName IN (SELECT value FROM json_each(?)))
      `,
      wanted,
      wanted,
    );
  }
  if (filter.minWear !== undefined) where(sql`paintWear >= ?`, filter.minWear);
  if (filter.maxWear !== undefined) where(sql`paintWear <= ?`, filter.maxWear);
  if (filter.paintSeed !== undefined) where(sql`paintSeed = ?`, filter.paintSeed);
  if (filter.holdings !== undefined) {
    where(sql`
      (accountId, localId) IN (SELECT account_id, local_id FROM holding)
      OR (accountId, assetId) IN (SELECT account_id, asset_id FROM holding)
    `);
  }
  if (filter.wearBands !== undefined) {
    where(sql`EXISTS (
      SELECT 1 FROM band WHERE band.match_key = matchKey AND paintWear BETWEEN band.low AND band.high
    )`);
  }
  const unit = { accountId: sql`accountId`, localId: sql`localId` };
  conditions.push(...appliedAccessoryClauses(filter.applied ?? [], unit));

  const bands = (filter.wearBands ?? []).flatMap(({ matchKeys, minWear, maxWear }) =>
    matchKeys.map((key) => [key, minWear, maxWear]),
  );
  const holdings = (filter.holdings ?? []).map(({ accountId, localId, assetId }) => [
    accountId,
    localId,
    assetId ?? null,
  ]);
  return {
    lists: { sql: LISTS, params: [JSON.stringify(bands), JSON.stringify(holdings)] },
    where: allOf(conditions),
  };
}

/** The listings of those accounts that the filter lets through, on both venues. */
export function listingsQuery(
  record: RecordConnection,
  accounts: readonly string[],
  filter: ListingFilter,
): Query {
  const venues = (['STEAM', 'CSFLOAT'] as const)
    .filter((venue) => filter.venue === undefined || filter.venue === venue)
    .map((venue) => {
      const numbers = standingListings(record, accounts, venue);
      return venueListingsQuery(venue, numbers, sql`listing.rowid AS number`, filter.state);
    });
  const { lists, where } = listingsFilter(filter);
  return {
    sql: sql`
      WITH ${lists.sql}
      SELECT * FROM (${venues.map((one) => one.sql).join(' UNION ALL ') as Sql})
      WHERE ${where.sql}
    `,
    params: [...lists.params, ...venues.flatMap(({ params }) => params), ...where.params],
  };
}
