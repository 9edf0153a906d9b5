import { isConfirmedByEmailSql } from '#engine/db/confirmations/way.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { sqlList } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type {
  TradeEntry,
  TradeFlow,
  TradeOriginClass,
  TradePhase,
  TradeStage,
} from '#shared/answers/trades.ts';
import { allOf, type Query, rowsOf } from '../query.ts';
import { isOfferTakenBackSql, sendingHopSql } from '../sent-offers.ts';
import {
  CURRENT_STAGES,
  FLOW,
  GIVES,
  originClassSql,
  phaseOf,
  RECEIVES,
  STAGE,
  TRANSFER_STATE,
  WITH_PEER,
} from './words.ts';

export interface TradeFilter {
  phase?: TradePhase | undefined;
  stage?: TradeStage | undefined;
  origin?: TradeOriginClass | undefined;
  flow?: TradeFlow | undefined;
}

const OWNERS = sql`
  SELECT account.id, account.steam_id64, ? AS now,
    (
      SELECT id FROM observation INDEXED BY observation_account_surface
      WHERE account_id = account.id AND surface = 'steam-trade-offers'
        AND complete = 1 AND error IS NULL
      ORDER BY id DESC LIMIT 1
    ) AS last_walk,
    EXISTS (SELECT 1 FROM csfloat_trade WHERE account_id = account.id) AS on_csfloat
  FROM account
`;

// Steam leaves the other party out of some trades; the text is empty then.
const COUNTERPARTY = sql`
  COALESCE(NULLIF(trade.counterparty_steam_id64, ''), offer.counterparty_steam_id64)
`;

// The account whose entries are asked for, all that are in view with it, and its suspects.
const ACCOUNTS = sql`
  mine AS MATERIALIZED (${OWNERS} WHERE account.id = ?),
  scope AS NOT MATERIALIZED (SELECT value FROM json_each(?)),
  suspect AS NOT MATERIALIZED (SELECT value FROM json_each(?))
`;

const ORIGIN_CLASS = originClassSql(sql`COALESCE(entry.offerId, entry.tradeId) IN suspect`);

const offersIn = (from: Sql): Sql => sql`
  SELECT mine.id AS accountId, 'offer:' || offer.offer_id AS entryKey,
    offer.offer_id AS offerId, offer.trade_id AS tradeId, offer.direction,
    offer.status AS offerStatus, trade.status AS tradeStatus,
    ${COUNTERPARTY} AS counterpartySteamId64,
    mine.last_walk IS NULL OR offer.last_seen_obs >= mine.last_walk AS listed,
    MAX(offer.updated_at, COALESCE(trade.initiated_at, ''), COALESCE(trade.updated_at, ''))
      AS sortAt,
    offer.created_at AS createdAt,
    COALESCE(trade.initiated_at, IIF(offer.status = 'ACCEPTED', offer.updated_at, NULL))
      AS acceptedAt,
    COALESCE(offer.settlement_date, trade.settled_at) AS settlesAt,
    trade.reverses_trade_id AS reversesTradeId,
    offer.message, IIF(offer.direction = 'SENT', 0, 1) AS canon,
    mine.now, mine.steam_id64 AS ownSteamId64, mine.on_csfloat, peer.id AS peerAccountId
  FROM ${from}
  LEFT JOIN executed_trade AS trade
    ON trade.account_id = offer.account_id AND trade.trade_id = offer.trade_id
  LEFT JOIN account AS peer
    ON peer.id <> offer.account_id AND peer.steam_id64 = ${COUNTERPARTY}
`;

const bareTradesIn = (from: Sql): Sql => sql`
  SELECT mine.id AS accountId, 'trade:' || trade.trade_id AS entryKey, NULL AS offerId,
    trade.trade_id AS tradeId, NULL AS direction, NULL AS offerStatus,
    trade.status AS tradeStatus, trade.counterparty_steam_id64 AS counterpartySteamId64,
    1 AS listed, MAX(trade.initiated_at, COALESCE(trade.updated_at, '')) AS sortAt,
    trade.initiated_at AS createdAt, trade.initiated_at AS acceptedAt,
    trade.settled_at AS settlesAt, trade.reverses_trade_id AS reversesTradeId, NULL AS message,
    2 AS canon, mine.now, mine.steam_id64 AS ownSteamId64, mine.on_csfloat,
    peer.id AS peerAccountId
  FROM ${from}
  LEFT JOIN trade_offer AS carrier
    ON carrier.account_id = trade.account_id AND carrier.trade_id = trade.trade_id
  LEFT JOIN account AS peer
    ON peer.id <> trade.account_id AND peer.steam_id64 = trade.counterparty_steam_id64
  WHERE carrier.trade_id IS NULL
`;

// A trade between two accounts in scope has an entry on both. The sent offer tells it best, then
// the received one, then the bare trade.
const TOLD_BY_ITS_TWIN = sql`(
  ${WITH_PEER} AND entry.peerAccountId IN scope AND (
    EXISTS (
      SELECT 1 FROM trade_offer AS twin
      WHERE twin.account_id = entry.peerAccountId
        AND (twin.offer_id = entry.offerId OR twin.trade_id = entry.tradeId)
        AND (IIF(twin.direction = 'SENT', 0, 1), twin.account_id) < (entry.canon, entry.accountId)
    ) OR (
      entry.canon = 2 AND entry.peerAccountId < entry.accountId AND EXISTS (
        SELECT 1 FROM executed_trade AS twin
        WHERE twin.account_id = entry.peerAccountId AND twin.trade_id = entry.tradeId
      )
    )
  )
)`;

/** Which offers and which bare trades a query looks at, before anything is made of them. */
interface Reach {
  offers: Sql;
  trades: Sql;
}

const ALL_OFFERS = offersIn(
  sql`mine CROSS JOIN trade_offer AS offer ON offer.account_id = mine.id`,
);
// The bound that every id meets makes SQLite walk the trades by id, as it looks up their offers.
const ALL_TRADES = bareTradesIn(
  sql`mine CROSS JOIN executed_trade AS trade ON trade.account_id = mine.id AND trade.trade_id >= ''`,
);

const EVERYTHING: Reach = { offers: ALL_OFFERS, trades: ALL_TRADES };

// An entry is as new as the latest of these times.
const TOUCHED_SINCE: Reach = {
  offers: sql`
    ${ALL_OFFERS}
    WHERE offer.updated_at >= ? OR offer.trade_id IN (
      SELECT trade_id FROM executed_trade
      WHERE account_id = (SELECT id FROM mine) AND (initiated_at >= ? OR updated_at >= ?)
    )
  `,
  trades: sql`${ALL_TRADES} AND (trade.initiated_at >= ? OR trade.updated_at >= ?)`,
};

// Those of a bound list, each by its account and its id.
const NAMED: Reach = {
  offers: offersIn(sql`
    json_each(?) AS named CROSS JOIN mine ON mine.id = named.value ->> 0
    CROSS JOIN trade_offer AS offer
      ON offer.account_id = mine.id AND offer.offer_id = named.value ->> 1
  `),
  trades: bareTradesIn(sql`
    json_each(?) AS named CROSS JOIN mine ON mine.id = named.value ->> 0
    CROSS JOIN executed_trade AS trade
      ON trade.account_id = mine.id AND trade.trade_id = named.value ->> 1
  `),
};

/** `columns` and `where` take from `entry` what they need, and what is not asked for costs nothing. */
function tradeActivitySql(columns: Sql, where: Sql, { offers, trades }: Reach): Sql {
  // Each half stands for itself, so that SQLite computes only what the columns and conditions use.
  return sql`
    SELECT ${columns} FROM (${offers}) AS entry WHERE ${where}
    UNION ALL
    SELECT ${columns} FROM (${trades}) AS entry WHERE ${where}
  `;
}

/** Whose trades are asked for, among which accounts, and when. */
export interface Asked {
  accountId: string;
  accounts: readonly string[];
  now: string;
  /** Its `csfloatSuspects`, where the origin of its trades is asked for. */
  suspects?: string | undefined;
}

function tradeActivityQuery(
  { accountId, accounts, now, suspects = '[]' }: Asked,
  columns: Sql,
  conditions: readonly Query[],
  since?: string,
): Query {
  const where = allOf(conditions);
  const reach = since === undefined ? EVERYTHING : TOUCHED_SINCE;
  const times = (count: number) => (since === undefined ? [] : new Array(count).fill(since));
  return {
    sql: sql`WITH ${ACCOUNTS} ${tradeActivitySql(columns, where.sql, reach)}`,
    params: [
      now,
      accountId,
      JSON.stringify(accounts),
      suspects,
      ...times(3),
      ...where.params,
      ...times(2),
      ...where.params,
    ],
  };
}

const ONCE: Query = { sql: sql`NOT ${TOLD_BY_ITS_TWIN}`, params: [] };

/**
 * The keys of an account's entries that a list shows, in no order, with the instant they were chosen
 * at. A trade that a twin tells is not among them. With `since`, only those that were touched later.
 */
export function tradeKeysQuery(asked: Asked, filter: TradeFilter, since?: string): Query {
  const where = [ONCE];
  const { phase, stage, origin, flow } = filter;
  if (stage) where.push({ sql: sql`${STAGE} = ?`, params: [stage] });
  if (phase) {
    const current = sql`(${sqlList(CURRENT_STAGES)})`;
    const inPhase = phase === 'current' ? sql`IN ${current}` : sql`NOT IN ${current}`;
    where.push({ sql: sql`${STAGE} ${inPhase}`, params: [] });
  }
  if (origin) where.push({ sql: sql`${ORIGIN_CLASS} = ?`, params: [origin] });
  if (flow === 'out') where.push({ sql: GIVES, params: [] });
  else if (flow === 'in') where.push({ sql: RECEIVES, params: [] });
  else if (flow) where.push({ sql: sql`${FLOW} IN (?, 'both')`, params: [flow] });
  const columns = sql`entry.sortAt, entry.accountId, entry.entryKey, entry.now`;
  return tradeActivityQuery(asked, columns, where, since);
}

/** The words of every entry of an account that no twin tells. */
export function tradeWordsQuery(asked: Asked): Query {
  const columns = sql`${STAGE} AS stage, ${ORIGIN_CLASS} AS origin, ${FLOW} AS flow`;
  return tradeActivityQuery(asked, columns, [ONCE]);
}

const SENDING_ACTION = sql`(${sendingHopSql(sql`hop.action_id`)})`;

const TO_CONFIRM = sql`(
  SELECT CASE ${isConfirmedByEmailSql(SENDING_ACTION, sql`offer.account_id`)}
    WHEN 1 THEN IIF(${isOfferTakenBackSql}, 'TO_IGNORE_BY_EMAIL', 'CONFIRM_BY_EMAIL')
    ELSE IIF(${isOfferTakenBackSql}, 'TO_DECLINE', 'PENDING_CONFIRMATION')
  END
  FROM trade_offer AS offer
  WHERE entry.offerStatus = 'PENDING_CONFIRMATION' AND entry.direction = 'SENT'
    AND offer.account_id = entry.accountId AND offer.offer_id = entry.offerId
)`;

const IS_BEING_CANCELLED = sql`EXISTS (
  SELECT 1 FROM trade_offer AS offer
  WHERE entry.offerStatus = 'ACTIVE' AND entry.direction = 'SENT'
    AND offer.account_id = entry.accountId AND offer.offer_id = entry.offerId
    AND ${isOfferTakenBackSql}
)`;

const WHOLE_ENTRY = sql`
  entry.accountId, entry.entryKey, entry.offerId, entry.tradeId, entry.direction,
  entry.offerStatus, entry.tradeStatus, entry.counterpartySteamId64, entry.peerAccountId,
  NULL AS phase, ${STAGE} AS stage, ${originClassSql(sql`entry.on_csfloat`)} AS originClass, ${FLOW} AS flow,
  entry.listed, entry.sortAt, entry.createdAt, entry.acceptedAt, entry.settlesAt, entry.reversesTradeId,
  ${TRANSFER_STATE} AS transferState, ${TO_CONFIRM} AS toConfirm,
  ${IS_BEING_CANCELLED} AS isBeingCancelled
`;

const NAMED_ENTRIES = sql`
  WITH mine AS MATERIALIZED (${OWNERS})
  ${tradeActivitySql(WHOLE_ENTRY, sql`TRUE`, NAMED)}
`;

export type EntryKey = Pick<TradeEntry, 'accountId' | 'entryKey'>;

/** The entries with those keys, in their order. */
export function tradeEntries(
  record: RecordConnection,
  keys: readonly EntryKey[],
  now: string,
): TradeEntry[] {
  const ids = (prefix: string) =>
    JSON.stringify(
      keys
        .filter(({ entryKey }) => entryKey.startsWith(prefix))
        .map(({ accountId, entryKey }) => [accountId, entryKey.slice(prefix.length)]),
    );
  const params = [now, ids('offer:'), ids('trade:')];
  const nameOf = ({ accountId, entryKey }: EntryKey) => `${accountId} ${entryKey}`;
  const entries = new Map<string, TradeEntry>();
  for (const entry of rowsOf<TradeEntry>(record, { sql: NAMED_ENTRIES, params })) {
    entry.phase = phaseOf(entry.stage);
    entries.set(nameOf(entry), entry);
  }
  return keys.flatMap((key) => entries.get(nameOf(key)) ?? []);
}

const CARRYING_OFFER = sql`
  SELECT 'offer:' || MIN(offer_id) FROM trade_offer WHERE account_id = ? AND trade_id = ?
`;

/** The entry of a key. A trade that an offer carried is told by that offer. */
export function resolveTradeEntry(
  record: RecordConnection,
  accountId: string,
  entryKey: string,
  now: string,
): TradeEntry | null {
  const [kind, id = ''] = entryKey.split(':', 2);
  const carrying = record.statement<[string, string], string | null>(CARRYING_OFFER).pluck();
  const carrier = kind === 'trade' ? carrying.get(accountId, id) : null;
  return tradeEntries(record, [{ accountId, entryKey: carrier ?? entryKey }], now)[0] ?? null;
}
