/*
 * Pages the listing times that walks recorded or put in doubt after a given instant, and sets each
 * one beside the market history of the same listing and event type. The instant becomes one
 * observation id for each account, and these ids enter the query as a JSON object that `json_each`
 * opens into a row per account. `keysetPage` cuts the page, then its `rows` hook runs one more
 * query for each row found.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { HistoryTimeRow } from '#shared/answers/records.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { distinctScopeAccounts } from '../scope.ts';

// What later walks than the one named wrote or put in doubt, for each account by its own walk.
const TIMES = sql`
  SELECT told.account_id AS accountId, told.listing_id || ':' || told.event_type AS sourceKey,
    told.listing_id AS listingId, told.event_type AS eventType, told.occurred_at AS occurredAt,
    told.listed_at AS listedAt, told.hash_name AS hashName, told.amount_cents AS amountCents,
    told.currency, told.observation_id AS observationId,
    told.conflict_obs AS conflictObservationId,
    told.conflict_occurred_at AS conflictOccurredAt, told.conflict_listed_at AS conflictListedAt
  FROM json_each(?) AS known
  JOIN market_history_time AS told ON told.account_id = known.key
  WHERE told.observation_id > known.value OR told.conflict_obs > known.value
`;

/**
 * The id is 0 for an account with no such walk, so its rows with any positive observation id pass.
 * A walk that has no finish time, or that finished exactly at the instant, does not count as
 * before it.
 */
const LAST_WALK_BEFORE = sql`
  SELECT COALESCE(MAX(id), 0) FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ? AND surface = 'steam-market-listing-times' AND finished_at < ?
`;

// The plus keeps SQLite to the few events of the listing, away from the many of the type.
const SAME_EVENTS = sql`
  SELECT COUNT(*) AS known, COUNT(*) FILTER (WHERE occurred_at = @occurredAt) AS agreeing
  FROM market_history
  WHERE account_id = @accountId AND listing_id = @listingId AND +event_type = @eventType
`;

type Told = Omit<HistoryTimeRow, 'historyTime' | 'quarantined'>;

/** When listings went live, with what the market history says of the same events. */
export function pageHistoryTimes(
  record: RecordConnection,
  request: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'> & {
    filter?: { since?: string | undefined } | undefined;
  },
): Page<HistoryTimeRow> | StalePage {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const since = instantOf(request.filter?.since);
  const lastWalk = (accountId: string) =>
    since === null
      ? 0
      : record.statement<[string, string], number>(LAST_WALK_BEFORE).pluck().get(accountId, since);
  // With {"a":120,"b":0}, a row of a told by walk 121 passes. One told by walk 120 passes only if
  // its conflict came from a later walk.
  const known = Object.fromEntries(accounts.map((accountId) => [accountId, lastWalk(accountId)]));
  return keysetPage<HistoryTimeRow>(record, request, {
    domain: 'history.times',
    query: { sql: TIMES, params: [JSON.stringify(known)] },
    sortKeys: ['accountId', 'observationId', 'sourceKey'],
    rows: (found) => (found as unknown as Told[]).map((told) => compared(record, told)),
  });
}

/**
 * Times are compared as text in the query, so an offset has to be turned into UTC first:
 * 2024-05-01T02:00:00+02:00 becomes 2024-05-01T00:00:00.000Z.
 */
function instantOf(since: string | undefined): string | null {
  if (since === undefined) return null;
  const at = new Date(since);
  if (Number.isNaN(at.getTime())) throw new Error('filter.since must be an ISO-8601 time');
  return at.toISOString();
}

function compared(record: RecordConnection, told: Told): HistoryTimeRow {
  // A count without GROUP BY gives one row even when nothing matches, so the cast holds. The row
  // itself supplies the named parameters.
  const { known, agreeing } = record
    .statement<[object], { known: number; agreeing: number }>(SAME_EVENTS)
    .get(told) as { known: number; agreeing: number };
  // One agreeing event is enough: 3 known with 1 agreeing is 'agrees', 2 known with 0 agreeing is
  // 'differs', 0 known is 'absent'. Absence alone does not quarantine a row.
  const otherwise = known === 0 ? 'absent' : 'differs';
  const historyTime = agreeing > 0 ? 'agrees' : otherwise;
  const inDoubt = told.conflictObservationId !== null || historyTime === 'differs';
  return { ...told, historyTime, quarantined: inDoubt ? 1 : 0 };
}
