import type { RecordConnection } from '#engine/db/connection.ts';
import { openStepStatesSql, sqlList } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type {
  TradeEntry,
  TradeFlow,
  TradeOriginClass,
  TradePhase,
  TradeStage,
} from '#shared/answers/trades.ts';
import { allOf, type Query, rowsOf } from '../query.ts';
import { saleSays } from './lines.ts';

const CURRENT_STAGES: readonly TradeStage[] = ['to-be-confirmed', 'reversal-period'];

export function phaseOf(stage: TradeStage): TradePhase {
  return CURRENT_STAGES.includes(stage) ? 'current' : 'past';
}

export interface TradeFilter {
  phase?: TradePhase | undefined;
  stage?: TradeStage | undefined;
  origin?: TradeOriginClass | undefined;
  flow?: TradeFlow | undefined;
}

const SCOPE = sql`
  SELECT account.id, account.steam_id64, ? AS now,
    (
      SELECT id FROM observation INDEXED BY observation_account_surface
      WHERE account_id = account.id AND surface = 'steam-trade-offers'
        AND complete = 1 AND error IS NULL
      ORDER BY id DESC LIMIT 1
    ) AS last_walk,
    EXISTS (SELECT 1 FROM csfloat_trade WHERE account_id = account.id) AS on_csfloat
  FROM account WHERE account.id IN (SELECT value FROM json_each(?))
`;

// Steam leaves the other party out of some trades; the text is empty then.
const COUNTERPARTY = sql`
  COALESCE(NULLIF(trade.counterparty_steam_id64, ''), offer.counterparty_steam_id64)
`;

// The account whose entries are asked for, and all that are in view with it.
const ACCOUNTS = sql`
  scope AS MATERIALIZED (${SCOPE}), mine AS MATERIALIZED (SELECT * FROM scope WHERE id = ?)
`;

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

// The other side of a transfer is always an account of the record: it is found by that account, and
// no hop is looked for behind the many trades with strangers.
const WITH_PEER = sql`entry.peerAccountId IS NOT NULL`;

const TRANSFER_STATE = sql`
  COALESCE((
    SELECT send.state FROM work_step AS send
    WHERE send.account_id = entry.accountId AND send.offer_id = entry.offerId
      AND send.kind = 'SEND'
  ), IIF(${WITH_PEER}, (
    SELECT send.state FROM work_step AS send
    JOIN transfer_detail AS detail ON detail.step_id = send.id
    WHERE send.account_id = entry.peerAccountId AND send.offer_id = entry.offerId
      AND detail.destination_account_id = entry.accountId
  ), NULL))
`;

const STAGE = sql`
  CASE
    WHEN entry.tradeStatus IN ('ROLLED_BACK', 'REVERSED') THEN 'reversed'
    WHEN (entry.tradeStatus = 'COMPLETE' OR entry.offerStatus = 'ACCEPTED')
      AND entry.settlesAt > entry.now THEN 'reversal-period'
    WHEN ${WITH_PEER} AND ${TRANSFER_STATE} IN ${openStepStatesSql} THEN 'to-be-confirmed'
    WHEN entry.tradeStatus = 'COMPLETE' THEN 'finalized'
    WHEN entry.tradeStatus = 'FAILED' THEN 'ended'
    WHEN entry.tradeStatus IS NOT NULL OR entry.offerStatus = 'ACCEPTED' THEN 'to-be-confirmed'
    WHEN entry.listed
      AND entry.offerStatus IN ('ACTIVE', 'PENDING_CONFIRMATION', 'ESCROW', 'UNKNOWN')
      THEN 'to-be-confirmed'
    ELSE 'ended'
  END
`;

// The lines of an entry are those of its trade, and those of its offer that no trade has taken over.
const OF_TRADE = sql`line.account_id = entry.accountId AND line.trade_id = entry.tradeId`;
const OF_OFFER = sql`
  line.account_id = entry.accountId AND line.offer_id = entry.offerId AND +line.trade_id IS NULL
`;

const tradeHas = (condition: Sql, joined = sql``): Sql => sql`
  entry.tradeId IS NOT NULL
  AND EXISTS (SELECT 1 FROM trade_line AS line ${joined} WHERE ${OF_TRADE} AND ${condition})
`;
const offerHas = (condition: Sql, joined = sql``): Sql => sql`
  entry.offerId IS NOT NULL
  AND EXISTS (SELECT 1 FROM trade_line AS line ${joined} WHERE ${OF_OFFER} AND ${condition})
`;

function anyLine(condition: Sql, joined = sql``): Sql {
  return sql`(${tradeHas(condition, joined)} OR ${offerHas(condition, joined)})`;
}

const GIVE = sql`line.side = 'GIVE'`;
const RECEIVE = sql`line.side = 'RECEIVE'`;

// One look at the trade's lines tells most; the offer's are asked only for a side that is missing.
const FLOW = sql`
  CASE IIF(entry.tradeId IS NULL, NULL, (
    SELECT 2 * MAX(${GIVE}) + MAX(${RECEIVE}) FROM trade_line AS line WHERE ${OF_TRADE}
  ))
    WHEN 3 THEN 'both'
    WHEN 2 THEN IIF(${offerHas(RECEIVE)}, 'both', 'out')
    WHEN 1 THEN IIF(${offerHas(GIVE)}, 'both', 'in')
    ELSE IIF(
      ${offerHas(GIVE)}, IIF(${offerHas(RECEIVE)}, 'both', 'out'),
      IIF(${offerHas(RECEIVE)}, 'in', 'none')
    )
  END
`;

function transferSend(condition: Sql): Sql {
  return sql`EXISTS (
    SELECT 1 FROM work_step AS send JOIN transfer_detail AS detail ON detail.step_id = send.id
    WHERE ${condition} AND entry.accountId IN (detail.account_id, detail.destination_account_id)
  )`;
}

// An offer of ours carries the transfer's command in its message until its hop knows the offer.
const IS_TRANSFER = sql`(
  ${WITH_PEER} AND ${transferSend(sql`
    send.account_id IN (entry.accountId, entry.peerAccountId) AND send.offer_id = entry.offerId
  `)}
  OR entry.message LIKE 'Kestrova transfer %'
    AND ${transferSend(sql`send.command_id = substr(entry.message, 19) AND send.offer_id IS NULL`)}
)`;

// The offers that CSFloat names for its trades, and those that the desk sent for them.
const CSFLOAT_OFFERS = sql`
  SELECT account_id, offer_id FROM csfloat_trade
  UNION ALL
  SELECT send.account_id, send.offer_id FROM work_step AS send INDEXED BY work_step_offer
  CROSS JOIN csfloat_trade AS sale
    ON sale.account_id = send.account_id AND sale.trade_id = send.target_id
  WHERE send.offer_id IS NOT NULL AND send.kind = 'CSFLOAT_SEND'
`;

/** The buyer of a `sale` of the account with that Steam id, the seller of a purchase. */
const otherParty = (own: Sql): Sql =>
  sql`IIF(sale.seller_steam_id = ${own}, ${saleSays(sql`buyerSteamId`)}, sale.seller_steam_id)`;

// Of a sale of ours the item went to the buyer, of a purchase it came from the seller.
const MOVED_CSFLOAT_ITEM = anyLine(
  sql`
    (${GIVE}) = (sale.seller_steam_id = entry.ownSteamId64)
    AND ${otherParty(sql`entry.ownSteamId64`)} = entry.counterpartySteamId64
  `,
  sql`
    CROSS JOIN csfloat_trade AS sale
      ON sale.account_id = line.account_id AND sale.asset_id = line.asset_id
  `,
);

const IS_MARKETPLACE = sql`
  EXISTS (
    SELECT 1 FROM (${CSFLOAT_OFFERS})
    WHERE account_id = entry.accountId AND offer_id = entry.offerId
  ) OR ${MOVED_CSFLOAT_ITEM}
`;

// The same for all entries of an account. Its offers and parties on CSFloat are gathered once, and
// only what went to or came from such a party has its lines looked at.
const AMONG_MARKETPLACE = sql`
  entry.offerId IN (
    SELECT offer_id FROM (${CSFLOAT_OFFERS}) WHERE account_id = (SELECT id FROM mine)
  ) OR entry.counterpartySteamId64 IN (
    SELECT ${otherParty(sql`mine.steam_id64`)}
    FROM mine CROSS JOIN csfloat_trade AS sale ON sale.account_id = mine.id
  ) AND ${MOVED_CSFLOAT_ITEM}
`;

function originClassSql(isMarketplace: Sql): Sql {
  return sql`
    CASE
      WHEN ${IS_TRANSFER} THEN 'transfers'
      WHEN entry.on_csfloat AND (${isMarketplace}) THEN 'marketplace'
      WHEN ${WITH_PEER} THEN 'transfers'
      ELSE 'other'
    END
  `;
}

const ORIGIN_CLASS = originClassSql(AMONG_MARKETPLACE);

// A trade between two accounts in scope has an entry on both. The sent offer tells it best, then
// the received one, then the bare trade.
const TOLD_BY_ITS_TWIN = sql`(
  ${WITH_PEER} AND entry.peerAccountId IN (SELECT id FROM scope) AND (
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
}

function tradeActivityQuery(
  { accountId, accounts, now }: Asked,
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
      JSON.stringify(accounts),
      accountId,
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
  if (flow === 'out') where.push({ sql: anyLine(GIVE), params: [] });
  else if (flow === 'in') where.push({ sql: anyLine(RECEIVE), params: [] });
  else if (flow) where.push({ sql: sql`${FLOW} IN (?, 'both')`, params: [flow] });
  const columns = sql`entry.sortAt, entry.accountId, entry.entryKey, entry.now`;
  return tradeActivityQuery(asked, columns, where, since);
}

/** The words of every entry of an account that no twin tells. */
export function tradeWordsQuery(asked: Asked): Query {
  const columns = sql`${STAGE} AS stage, ${ORIGIN_CLASS} AS origin, ${FLOW} AS flow`;
  return tradeActivityQuery(asked, columns, [ONCE]);
}

const WHOLE_ENTRY = sql`
  entry.accountId, entry.entryKey, entry.offerId, entry.tradeId, entry.direction,
  entry.offerStatus, entry.tradeStatus, entry.counterpartySteamId64, entry.peerAccountId,
  NULL AS phase, ${STAGE} AS stage, ${originClassSql(IS_MARKETPLACE)} AS originClass, ${FLOW} AS flow,
  entry.listed, entry.sortAt, entry.createdAt, entry.acceptedAt, entry.settlesAt, entry.reversesTradeId,
  ${TRANSFER_STATE} AS transferState
`;

const NAMED_ENTRIES = sql`
  WITH mine AS MATERIALIZED (${SCOPE}) ${tradeActivitySql(WHOLE_ENTRY, sql`TRUE`, NAMED)}
`;

export type EntryKey = Pick<TradeEntry, 'accountId' | 'entryKey'>;

/** The entries with those keys, in their order. */
export function tradeEntries(
  record: RecordConnection,
  keys: readonly EntryKey[],
  now: string,
): TradeEntry[] {
  const accounts = JSON.stringify([...new Set(keys.map(({ accountId }) => accountId))]);
  const ids = (prefix: string) =>
    JSON.stringify(
      keys
        .filter(({ entryKey }) => entryKey.startsWith(prefix))
        .map(({ accountId, entryKey }) => [accountId, entryKey.slice(prefix.length)]),
    );
  const params = [now, accounts, ids('offer:'), ids('trade:')];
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
