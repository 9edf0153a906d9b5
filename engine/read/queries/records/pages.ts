import type { RecordConnection } from '#engine/db/connection.ts';
import { PURCHASE_UNDONE } from '#engine/db/csfloat/undone-purchases.ts';
import { walletCurrencySql } from '#engine/db/ledger/wallet-terms.ts';
import { SALE_REVERSED } from '#engine/db/orders/endings.ts';
import { sqlList } from '#engine/db/schema/alphabets.ts';
import { placeholders, type Sql, sql } from '#engine/db/sql.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type {
  ActivityRow,
  HistoryRow,
  LedgerPageRow,
  OrderRow,
  TradeRecordRow,
} from '#shared/answers/records.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { allOf, type Query } from '../query.ts';
import { distinctScopeAccounts } from '../scope.ts';

interface RecordsRequest
  extends Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor' | 'direction'> {
  filter?:
    | { search?: string | undefined; state?: string | undefined; eventType?: number | undefined }
    | undefined;
}

/** One account follows another, unless the newest rows are wanted first: those of all together. */
function orderOf({ direction }: RecordsRequest, time: string, id: string): string[] {
  return direction === 'desc' ? [time, 'accountId', id] : ['accountId', time, id];
}

/** The rows of the accounts that hold every value asked for. An empty text asks for nothing. */
function rowsWith(
  record: RecordConnection,
  request: RecordsRequest,
  select: Sql,
  asked: [value: string | number | undefined, ...columns: Sql[]][] = [],
): Query {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const conditions = asked
    .filter(([value]) => value !== undefined && value !== '')
    .map(([value, ...columns]) => ({
      sql: columns.map((column) => sql`${column} = ?`).reduce((any, one) => sql`${any} OR ${one}`),
      params: columns.map(() => value),
    }));
  const mine = { sql: sql`account_id IN (${placeholders(accounts.length)})`, params: accounts };
  const where = allOf([mine, ...conditions]);
  return { sql: sql`${select} WHERE ${where.sql}`, params: where.params };
}

/** What the history says of the sale of a listing; null for any other order. */
const ofSale = (column: Sql) => sql`
  IIF(venue = 'steam' AND side = 'SELL' AND state = 'ENDED_FILLED', (
    SELECT ${column} FROM economic_event AS sale
    WHERE sale.account_id = venue_order.account_id
      AND sale.source_key > 'market-history:' || venue_order.venue_order_id || ':'
      AND sale.source_key < 'market-history:' || venue_order.venue_order_id || ';'
      AND sale.kind = 'MARKET_SALE' AND sale.amount_basis = 'EVIDENCED'
  ), NULL)
`;

/**
 * A listing may have sold at a new price before a walk showed that price, and the order keeps the one
 * that was last seen.
 */
export const ORDER_PRICE = sql`COALESCE(${ofSale(sql`sale.amount_cents`)}, price_cents)`;

/** An order from before its currency was kept has that of the account's wallet. */
export const ORDER_CURRENCY = sql`
  COALESCE(${ofSale(sql`sale.currency`)}, currency,
    IIF(venue = 'steam', ${walletCurrencySql(sql`venue_order`)}, NULL))
`;

/**
 * The record keeps a sale that Steam has reversed among the sales, and a buy order whose purchase came to
 * nothing among those that were filled. Of a CSFloat buy order that has just left the book, only the purchases
 * tell whether it was filled or cancelled.
 */
export const ORDER_STATE = sql`
  CASE
    WHEN state = 'ENDED_FILLED' AND end_reason IN (${sqlList([SALE_REVERSED, PURCHASE_UNDONE])})
    THEN 'ENDED_VOIDED_BY_VENUE'
    WHEN state = 'ENDED_CANCELLED_EXTERNALLY' AND venue = 'csfloat' AND confidence = 'unknown'
    THEN 'ENDED'
    ELSE state
  END
`;

const ORDERS = sql`
  SELECT account_id AS accountId, order_id AS orderId, venue_order_id AS venueOrderId, venue,
    ${ORDER_STATE} AS state, side, hash_name AS hashName,
    opened_at AS openedAt, ${ORDER_PRICE} AS priceCents, ${ORDER_CURRENCY} AS currency
  FROM venue_order
`;

export function pageOrders(
  record: RecordConnection,
  request: RecordsRequest,
): Page<OrderRow> | StalePage {
  const { search, state } = request.filter ?? {};
  return keysetPage<OrderRow>(record, request, {
    domain: 'orders',
    query: rowsWith(record, request, ORDERS, [
      [state, ORDER_STATE],
      [search, sql`order_id`, sql`venue_order_id`],
    ]),
    sortKeys: orderOf(request, 'openedAt', 'orderId'),
  });
}

export const LEDGER_ROW = sql`
  account_id AS accountId, source_key AS sourceKey, kind, occurred_at AS occurredAt, quantity,
  amount_cents AS amountCents, fee_cents AS feeCents, currency, amount_basis AS amountBasis,
  order_id AS orderId, trade_id AS tradeId, listing_id AS listingId,
  corrects_source_key AS correctsSourceKey
`;

export function pageLedger(
  record: RecordConnection,
  request: RecordsRequest,
): Page<LedgerPageRow> | StalePage {
  const { search, state } = request.filter ?? {};
  return keysetPage<LedgerPageRow>(record, request, {
    domain: 'ledger',
    query: rowsWith(record, request, sql`SELECT ${LEDGER_ROW} FROM economic_event`, [
      [state, sql`kind`],
      [search, sql`source_key`, sql`order_id`, sql`trade_id`, sql`listing_id`],
    ]),
    sortKeys: orderOf(request, 'occurredAt', 'sourceKey'),
  });
}

const ACTIVITY = sql`SELECT account_id AS accountId, id, kind, at FROM event`;

export function pageActivity(
  record: RecordConnection,
  request: RecordsRequest,
): Page<ActivityRow> | StalePage {
  return keysetPage<ActivityRow>(record, request, {
    domain: 'activity',
    query: rowsWith(record, request, ACTIVITY),
    sortKeys: ['accountId', 'at', 'id'],
  });
}

type HistoryMoney = Pick<HistoryRow, 'amountCents' | 'currency'>;
type HistoryEvent = Omit<HistoryRow, keyof HistoryMoney>;

const HISTORY = sql`
  SELECT account_id AS accountId, event_id AS sourceKey, listing_id AS listingId,
    occurred_at AS occurredAt, event_type AS eventType, hash_name AS hashName
  FROM market_history
`;

/** Of a purchase, the fee was paid as well; of a sale, it never reached the seller. */
const PAID = sql`amount_cents + IIF(kind = 'EXTERNAL_PURCHASE', COALESCE(fee_cents, 0), 0)`;

// What the event left out, from the order it concerns and from the ledger. An amount that no
// evidence gave is no amount, though its currency may be known.
const HISTORY_REST = sql`
  SELECT (
    SELECT hash_name FROM venue_order
    WHERE account_id = @accountId AND venue = 'steam' AND venue_order_id = @listingId
  ) AS orderName, posting.amountCents, posting.currency
  FROM (SELECT 1) LEFT JOIN (
    SELECT IIF(amount_basis = 'EVIDENCED', ${PAID}, NULL) AS amountCents, currency
    FROM economic_event
    WHERE account_id = @accountId AND source_key = 'market-history:' || @sourceKey
  ) AS posting
`;

export function pageHistory(
  record: RecordConnection,
  request: RecordsRequest,
): Page<HistoryRow> | StalePage {
  const { search, eventType } = request.filter ?? {};
  return keysetPage<HistoryRow>(record, request, {
    domain: 'history',
    query: rowsWith(record, request, HISTORY, [
      [eventType, sql`event_type`],
      [search, sql`event_id`, sql`listing_id`],
    ]),
    sortKeys: orderOf(request, 'occurredAt', 'sourceKey'),
    rows: (found) =>
      (found as unknown as HistoryEvent[]).map((event) => {
        const { orderName, ...money } = record
          .statement<[object], HistoryMoney & { orderName: string | null }>(HISTORY_REST)
          .get(event) as HistoryMoney & { orderName: string | null };
        return { ...event, hashName: event.hashName ?? orderName, ...money };
      }),
  });
}

const EXECUTED_TRADES = sql`
  SELECT account_id AS accountId, 'trade' AS kind, trade_id AS rowId, offer_id AS offerId,
    counterparty_steam_id64 AS counterparty, status, initiated_at AS occurredAt,
    settled_at AS settledAt
  FROM executed_trade
`;

const TRADE_OFFERS = sql`
  SELECT account_id, 'offer', offer_id, offer_id, counterparty_steam_id64, status, updated_at, NULL
  FROM trade_offer
`;

// Both an offer and the trade that came of it have a line for each item.
const LINE_COUNT = sql`
  SELECT COUNT(DISTINCT side || asset_id) FROM trade_line
  WHERE account_id = @accountId
    AND ((@kind = 'trade' AND trade_id = @rowId) OR (@kind = 'offer' AND offer_id = @rowId))
`;

export function pageTrades(
  record: RecordConnection,
  request: RecordsRequest,
): Page<TradeRecordRow> | StalePage {
  const { search, state } = request.filter ?? {};
  const halves = [
    rowsWith(record, request, EXECUTED_TRADES, [
      [state, sql`status`],
      [search, sql`trade_id`, sql`counterparty_steam_id64`],
    ]),
    rowsWith(record, request, TRADE_OFFERS, [
      [state, sql`status`],
      [search, sql`offer_id`, sql`counterparty_steam_id64`],
    ]),
  ] as const;
  return keysetPage<TradeRecordRow>(record, request, {
    domain: 'trades',
    query: {
      sql: sql`${halves[0].sql} UNION ALL ${halves[1].sql}`,
      params: halves.flatMap((half) => half.params),
    },
    sortKeys: orderOf(request, 'occurredAt', 'rowId'),
    rows: (found) =>
      (found as unknown as Omit<TradeRecordRow, 'lines'>[]).map((row) => ({
        ...row,
        lines: record.statement<[object], number>(LINE_COUNT).pluck().get(row) ?? 0,
      })),
  });
}
