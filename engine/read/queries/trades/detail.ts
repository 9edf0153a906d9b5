/*
 * Answers what is known of one trade, either as a whole entry with its offer, executed trade,
 * timeline and item groups, or as pages of the lines on one side. Both ways check the account,
 * then resolve the entry key, then find the scope of its lines. The line queries wrap the SQL that
 * `scope.source` picks from `tradeLineIdentitiesSql`, so the values of `linesOf` must be bound
 * ahead of any others. Without a scope there are no groups and no lines.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { observation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import { executedTrade } from '#engine/db/trades/executed.ts';
import type { TradeSide } from '#engine/db/trades/lines.ts';
import { tradeOffer } from '#engine/db/trades/offers.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type {
  TradeEntry,
  TradeEntryDetail,
  TradeItemGroup,
  TradeLineIdentity,
  TradeTimelineEvent,
} from '#shared/answers/trades.ts';
import { readOutcome } from '../coverage.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import type { Query } from '../query.ts';
import { boundResponse, distinctScopeAccounts } from '../scope.ts';
import { resolveTradeEntry } from './entries.ts';
import { linesOf, type TradeLineScope, tradeLineIdentitiesSql, tradeLineScope } from './lines.ts';
import { tradeEntryRow } from './rows.ts';

const tradeTimelineLimit = 100;
/**
 * `itemGroups` reads one more than this, so 501 groups found means 500 shown and `groupsTruncated`
 * set.
 */
const tradeGroupLimit = 500;
const tradeCoverageSurfaces = [
  'steam-trade-offers',
  'steam-trade-history',
  'csfloat-trades',
] as const;

/** Everything the record knows of one trade; null when it knows no such trade. */
export function readTradeEntry(
  record: RecordConnection,
  request: { accountId: string; entryKey: string },
  now: string,
): TradeEntryDetail | null {
  const { accountId, entryKey } = request;
  // Called for its check alone: it throws when the account is not known.
  distinctScopeAccounts(record, [accountId]);
  const entry = resolveTradeEntry(record, accountId, entryKey, now);
  if (!entry) return null;
  const { row, scope, origin } = tradeEntryRow(record, entry);
  // An entry may lack an offer id or a trade id. The missing side stays null, and so do the fields
  // taken from it.
  const offer = entry.offerId === null ? null : tradeOffer(record, accountId, entry.offerId);
  const trade = entry.tradeId === null ? null : executedTrade(record, accountId, entry.tradeId);
  // The offer's first sighting is taken whenever there is an offer, while the last sighting is the
  // higher id of the two. With an offer seen in 40 to 45 and a trade in 50 to 55, these are 40 and
  // 55.
  const firstSeen = offer?.first_seen_obs ?? trade?.first_seen_obs;
  const lastSeen = Math.max(offer?.last_seen_obs ?? 0, trade?.last_seen_obs ?? 0);
  const groups = scope ? itemGroups(record, scope) : [];
  // Throws when the answer's JSON is over 1 MiB. The groups are already cut by then, so those left
  // out don't count towards it.
  return boundResponse({
    ...row,
    canonicalKey: entry.entryKey,
    message: offer?.message ?? null,
    rawOfferState: offer?.state_code ?? null,
    confirmationMethod: offer?.confirmation_method ?? null,
    expiresAt: offer?.expires_at ?? null,
    escrowUntil: offer?.escrow_until ?? null,
    offerUpdatedAt: offer?.updated_at ?? null,
    rawTradeStatus: trade?.status_code ?? null,
    initiatedAt: trade?.initiated_at ?? null,
    tradeUpdatedAt: trade?.updated_at ?? null,
    settledAt: trade?.settled_at ?? null,
    reversedByTradeId: entry.tradeStatus === 'REVERSED' ? reversalOf(record, entry) : null,
    firstSeenAt: observation(record, accountId, firstSeen)?.finished_at ?? null,
    lastSeenAt: observation(record, accountId, lastSeen)?.finished_at ?? null,
    lineSource: scope?.source ?? null,
    tradeProtectedUntil: scope ? protectedUntil(record, scope) : null,
    transfer: origin.transfer,
    csfloat: origin.csfloat,
    coverage: tradeCoverageSurfaces.map((surface) => readOutcome(record, accountId, surface)),
    timeline: timelineOf(record, entry),
    groups: groups.slice(0, tradeGroupLimit),
    groupsTruncated: groups.length > tradeGroupLimit,
  });
}

/**
 * The link is held by the later trade, which names the one it reverses. Of several, the one
 * initiated first is taken.
 */
const REVERSAL = sql`
  SELECT trade_id FROM executed_trade
  WHERE account_id = ? AND reverses_trade_id = ? ORDER BY initiated_at LIMIT 1
`;

function reversalOf(record: RecordConnection, entry: TradeEntry): string | null {
  return (
    record
      .statement<[string, string | null], string>(REVERSAL)
      .pluck()
      .get(entry.accountId, entry.tradeId) ?? null
  );
}

function itemGroups(record: RecordConnection, scope: TradeLineScope): TradeItemGroup[] {
  const lines = tradeLineIdentitiesSql[scope.source];
  return record
    .statement<unknown[], TradeItemGroup>(sql`
      SELECT accountId, side, groupKey, SUM(quantity) AS quantity, COUNT(*) AS lines,
        MIN(paintWear) AS minWear, MAX(paintWear) AS maxWear, MAX(missing) AS missing,
        MIN(identitySource) AS identitySource, MAX(matchKey) AS matchKey,
        MAX(defIndex) AS defIndex, MAX(paintIndex) AS paintIndex, MAX(quality) AS quality,
        MAX(hashName) AS hashName
      FROM (${lines})
      GROUP BY side, groupKey ORDER BY side, groupKey LIMIT ?
    `)
    .all(...linesOf(scope), tradeGroupLimit + 1);
}

/**
 * The latest protection end among the received lines. MAX over no rows or only nulls is null, so
 * the answer is null then too.
 */
function protectedUntil(record: RecordConnection, scope: TradeLineScope): string | null {
  const lines = tradeLineIdentitiesSql[scope.source];
  return (
    record
      .statement<unknown[], string | null>(sql`
        SELECT MAX(tradeProtectedUntil) FROM (${lines}) WHERE side = 'RECEIVE'
      `)
      .pluck()
      .get(...linesOf(scope)) ?? null
  );
}

/**
 * A null offer or trade id matches nothing, so the other id alone selects the events. The limit
 * keeps the earliest events, and `event_key` settles the order of those at the same time. A key
 * such as offer:12 counts as the offer's, any other as the trade's.
 */
const TIMELINE = sql`
  SELECT occurred_at AS at, IIF(event_key GLOB 'offer:*', 'offer', 'trade') AS source,
    state_code AS raw, status
  FROM trade_status_event
  WHERE account_id = ? AND (offer_id = ? OR trade_id = ?)
  ORDER BY occurred_at, event_key LIMIT ?
`;

function timelineOf(record: RecordConnection, entry: TradeEntry): TradeTimelineEvent[] {
  return record
    .statement<unknown[], TradeTimelineEvent>(TIMELINE)
    .all(entry.accountId, entry.offerId, entry.tradeId, tradeTimelineLimit);
}

/** The lines of one side of a trade, or of one group of its items. */
export function pageTradeItems(
  record: RecordConnection,
  request: {
    accountId: string;
    entryKey: string;
    side: TradeSide;
    groupKey?: string | undefined;
  } & Pick<PageRequest, 'pageSize' | 'cursor'>,
  now: string,
): Page<TradeLineIdentity> | StalePage {
  const { accountId, side, pageSize, cursor } = request;
  distinctScopeAccounts(record, [accountId]);
  const entry = resolveTradeEntry(record, accountId, request.entryKey, now);
  // `readTradeEntry` answers null for an entry it can't resolve, but here it is an error, since an
  // empty page would read as a trade without items.
  if (!entry) throw new Error('That trade is no longer recorded');
  const groupKey = request.groupKey ?? null;
  const scope = tradeLineScope(record, entry);
  // The filter carries the resolved key, not the requested one, so different keys for the same
  // entry ask the same question. An omitted group is written as null there.
  return keysetPage<TradeLineIdentity>(
    record,
    {
      accountIds: [accountId],
      pageSize,
      cursor,
      filter: { entryKey: entry.entryKey, side, groupKey },
    },
    {
      domain: 'trade-items',
      query: scope ? itemsQuery(scope, side, groupKey) : NO_ITEMS,
      sortKeys: ['lineKey'],
    },
  );
}

/**
 * Still names `lineKey`, because the page is sorted by that column even when it has no rows.
 */
const NO_ITEMS: Query = { sql: sql`SELECT NULL AS lineKey WHERE FALSE`, params: [] };

function itemsQuery(scope: TradeLineScope, side: TradeSide, groupKey: string | null): Query {
  const lines = tradeLineIdentitiesSql[scope.source];
  // The placeholder and its value have to come and go together. With group g1 the parameters end
  // in side, g1; without a group they end in side, and all lines of that side are read.
  const ofGroup = groupKey === null ? sql`` : sql`AND groupKey = ?`;
  return {
    sql: sql`SELECT * FROM (${lines}) WHERE side = ? ${ofGroup}`,
    params: [...linesOf(scope), side, ...(groupKey === null ? [] : [groupKey])],
  };
}
