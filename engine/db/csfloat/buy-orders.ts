import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { liveOrderSql, type VenueOrderRow } from '#engine/db/orders/orders.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import {
  type OrderConfidence,
  type OrderState,
  openStepStatesSql,
} from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { CSFLOAT_CURRENCY } from '#shared/money/currencies.ts';
import type { CsfloatBuyOrder } from '#shared/venues/csfloat.ts';
import { cancelAttempted } from './our-cancels.ts';
import { tradeHistorySurface } from './sales.ts';
import { csfloatUntoldOrderSql } from './words.ts';

export interface CsfloatBuyOrderRow {
  account_id: string;
  order_id: string;
  hash_name: string | null;
  /** The most paid for one unit. */
  price_cents: number;
  quantity: number;
  bought: number | null;
  properties_json: string | null;
  created_at: string | null;
  first_seen_obs: number;
  last_seen_obs: number;
}

const LIVE = sql`o.venue = 'csfloat' AND o.side = 'BUY' AND ${liveOrderSql(sql`o`)}`;

const ORDERS = sql`
  SELECT o.account_id, o.order_id, o.hash_name, o.price_cents, o.quantity, o.filled AS bought,
    told.properties_json, told.created_at, o.first_seen_obs, o.last_seen_obs
  FROM venue_order AS o
  JOIN csfloat_order AS told ON told.account_id = o.account_id AND told.order_id = o.order_id
  JOIN observation AS seen ON seen.id = o.last_seen_obs
  WHERE ${LIVE}
`;

const BUY_ORDER = sql`${ORDERS} AND o.account_id = ? AND o.order_id = ?`;

/** The order, while CSFloat still shows it. */
export function buyOrder(
  record: RecordConnection,
  accountId: string,
  orderId: string,
): CsfloatBuyOrderRow | undefined {
  return record.statement<[string, string], CsfloatBuyOrderRow>(BUY_ORDER).get(accountId, orderId);
}

/** The error of an edit after which CSFloat showed the order without one of its filters. */
export const filtersLostError = 'filters-lost';

const UNFILTERED = sql`
  ${ORDERS} AND o.account_id = @accountId AND o.order_id IN (
    -- Few orders were ever edited, of the many that there were.
    SELECT target_id FROM work_step INDEXED BY work_step_target
    WHERE account_id = @accountId AND kind = 'CSFLOAT_BUY_ORDER_EDIT'
  ) AND @error = (
    SELECT action.error FROM work_step AS edit INDEXED BY work_step_target
    JOIN action ON action.id = edit.action_id
    WHERE edit.account_id = o.account_id AND edit.kind = 'CSFLOAT_BUY_ORDER_EDIT'
      AND edit.target_id = o.order_id
    ORDER BY edit.created_at DESC, edit.id DESC LIMIT 1
  ) AND NOT EXISTS (
    SELECT 1 FROM work_step AS cancel INDEXED BY work_step_target
    WHERE cancel.account_id = o.account_id AND cancel.kind = 'CSFLOAT_BUY_ORDER_CANCEL'
      AND cancel.target_id = o.order_id
      AND (cancel.state IN ${openStepStatesSql} OR cancel.updated_at >= seen.started_at)
  )
`;

/** Orders that stand without a filter that an edit of ours lost, and that nothing cancels yet. */
export function unfilteredOrders(
  record: RecordConnection,
  accountId: string,
): CsfloatBuyOrderRow[] {
  return record
    .statement<[object], CsfloatBuyOrderRow>(UNFILTERED)
    .all({ accountId, error: filtersLostError });
}

const LINK = sql`
  UPDATE venue_order SET action_id = ?
  WHERE account_id = ? AND order_id = ? AND venue = 'csfloat' AND side = 'BUY'
    AND action_id IS NULL
`;

/** Says which action placed the order, unless that is known. */
export function linkBuyOrder(
  record: RecordConnection,
  accountId: string,
  orderId: string,
  actionId: string,
): boolean {
  return record.transaction(() => {
    const linked = record.statement(LINK).run(actionId, accountId, orderId).changes === 1;
    touch(record, accountId, 'venue_order');
    return linked;
  });
}

const UNCLAIMED = sql`
  SELECT * FROM venue_order
  WHERE account_id = @accountId AND venue = 'csfloat' AND side = 'BUY' AND action_id IS NULL
    AND hash_name = @hashName AND price_cents = @maxPriceCents AND quantity = @quantity
    AND first_seen_obs > @watermark
  ORDER BY first_seen_obs, order_id LIMIT 1
`;

/** The first order with these terms that showed after an observation, and that no action placed. */
export function unclaimedBuyOrder(
  record: RecordConnection,
  accountId: string,
  terms: { hashName: string | null; maxPriceCents: number | null; quantity: number | null },
  watermark: number,
): VenueOrderRow | undefined {
  return record
    .statement<[object], VenueOrderRow>(UNCLAIMED)
    .get({ accountId, ...terms, watermark });
}

// What it bought last, no book tells: the last unit takes an order out of it.
const END = sql`
  UPDATE venue_order AS o SET
    gone_obs = @observationId, end_evidence = @observationId, ended_at = @now,
    state = 'ENDED_CANCELLED_EXTERNALLY', confidence = 'unknown',
    end_reason = 'Gone from the book; the purchases since then are still to be read'
  WHERE account_id = @accountId AND ${LIVE} AND order_id NOT IN (SELECT value FROM json_each(@shown))
`;

const ENDED_UNTOLD = sql`
  SELECT order_id, hash_name, price_cents, quantity, filled, opened_at, ended_at, last_seen_obs,
    looked.started_at AS last_seen_at, gone.finished_at AS gone_at
  FROM venue_order INDEXED BY order_end_untold
  JOIN observation AS looked ON looked.id = last_seen_obs
  JOIN observation AS gone ON gone.id = gone_obs
  WHERE venue_order.account_id = ? AND ${csfloatUntoldOrderSql}
`;

interface EndedOrder {
  order_id: string;
  /** Null where the order names its items by an expression. */
  hash_name: string | null;
  price_cents: number;
  quantity: number;
  filled: number | null;
  opened_at: string;
  ended_at: string;
  last_seen_obs: number;
  last_seen_at: string;
  gone_at: string;
}

/** Since when orders have left the book of which no read of the purchases has told how they ended. */
export function buyOrderLeftAt(record: RecordConnection, accountId: string): string | null {
  const ended = record.statement<[string], EndedOrder>(ENDED_UNTOLD).all(accountId);
  const left = ended.map(({ gone_at }) => gone_at).toSorted();
  return left.at(-1) ?? null;
}

const RAISED_TO = sql`
  SELECT MAX(edit.params_json ->> '$.maxPriceCents')
  FROM work_step AS edit INDEXED BY work_step_target
  JOIN attempt ON attempt.action_id = edit.action_id
  WHERE edit.account_id = @accountId AND edit.kind = 'CSFLOAT_BUY_ORDER_EDIT'
    AND edit.target_id = @order_id AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED'
    AND COALESCE(attempt.finished_at, attempt.started_at) >= @last_seen_at
`;

const SET_BACK_TO = sql`
  SELECT MIN(finished_at) FROM observation
  WHERE account_id = @accountId AND id > @last_seen_obs AND finished_at < @last_seen_at
`;

/** The book is looked at so often at least, and the time in between does not show in the dates. */
const UNSEEN_FOR_MS = 20 * 60_000;

interface JudgedOrder extends EndedOrder {
  /** The clock was set back since the order was last seen, so that no date tells what came after. */
  isRedated: boolean;
}

/** The order with all that it may have bought for: a higher price often fills it before the next look. */
function asJudged(record: RecordConnection, accountId: string, order: EndedOrder): JudgedOrder {
  const { price_cents, opened_at, last_seen_at, gone_at } = order;
  const about = { accountId, ...order };
  const raisedTo = record.statement<[object], number | null>(RAISED_TO).pluck().get(about);
  const setBackTo = record.statement<[object], string | null>(SET_BACK_TO).pluck().get(about);
  const setBackMs = setBackTo
    ? Date.parse(last_seen_at) - Date.parse(setBackTo) + UNSEEN_FOR_MS
    : 0;
  return {
    ...order,
    price_cents: Math.max(price_cents, raisedTo ?? 0),
    // What it bought before may be dated by either clock.
    opened_at: later(opened_at, -setBackMs),
    gone_at: later(gone_at, setBackMs),
    isRedated: setBackMs > 0,
  };
}

const PURCHASES = sql`
  SELECT trade_id AS id, data_json ->> '$.listing.item.marketHashName' AS hashName,
    data_json ->> '$.listing.priceCents' AS cents, data_json ->> '$.createdAt' AS at
  FROM csfloat_trade
  WHERE account_id = @accountId
    AND seller_steam_id <> (SELECT steam_id64 FROM account WHERE id = @accountId)
    AND data_json ->> '$.createdAt' >= @since
  ORDER BY at
`;

interface Purchase {
  id: string;
  hashName: string;
  cents: number;
  at: string;
}

const STOOD_SINCE = sql`
  SELECT order_id, hash_name, price_cents, opened_at, ended_at FROM venue_order
  WHERE account_id = @accountId AND venue = 'csfloat' AND venue_order_id IS NOT NULL
    AND side = 'BUY' AND (ended_at IS NULL OR ended_at >= @since)
`;

type StandingOrder = Pick<EndedOrder, 'order_id' | 'hash_name' | 'price_cents' | 'opened_at'> & {
  ended_at: string | null;
};

const FILLS_NOTED = sql`
  SELECT payload_json ->> '$.orderId' AS orderId, payload_json ->> '$.delta' AS delta FROM event
  WHERE account_id = ? AND kind = 'csfloat-order-fill' AND at = ?
`;

/** For so long at least a purchase stays among the open trades. */
const OPEN_FOR_MS = 7 * 24 * 3_600_000;
/** By so much CSFloat's clock and ours may differ. */
const CLOCK_SLACK_MS = 60_000;

/** The account's purchases, each of which one order has made. */
class Purchases {
  private readonly unclaimed: Purchase[];
  private readonly orders: StandingOrder[];

  constructor(
    private readonly record: RecordConnection,
    private readonly accountId: string,
    openedAt: string,
  ) {
    const since = later(openedAt, -CLOCK_SLACK_MS);
    this.unclaimed = record.statement<[object], Purchase>(PURCHASES).all({ accountId, since });
    this.orders = record.statement<[object], StandingOrder>(STOOD_SINCE).all({ accountId, since });
  }

  /** How many units an order has bought in all that has left the book. The next order finds the rest. */
  claim(order: JudgedOrder): number {
    const known = order.filled ?? 0;
    const purchases = this.unclaimed.filter((bought) => this.isOf(order, bought));
    const isBefore = ({ at }: Purchase) =>
      !order.isRedated && at < later(order.last_seen_at, -CLOCK_SLACK_MS);
    const isAfter = ({ at }: Purchase) =>
      !order.isRedated && at > later(order.last_seen_at, CLOCK_SLACK_MS);
    const before = order.filled === null ? 0 : purchases.filter(isBefore).length;
    const after = purchases.filter(isAfter).length;
    // Of those in the minutes around the last look, that look has counted some.
    const around = purchases.length - before - after;
    const latest = after + Math.max(0, around - Math.max(0, known - before)) - this.byOthers(order);
    const filled = Math.min(order.quantity, known + Math.max(0, latest));
    // What the book had counted came first.
    const counted = purchases.slice(0, Math.min(known, purchases.length - after));
    const others = purchases.slice(counted.length);
    for (const bought of [...counted, ...others.slice(others.length - (filled - known))]) {
      this.unclaimed.splice(this.unclaimed.indexOf(bought), 1);
    }
    return filled;
  }

  /** A purchase belongs to the order with the lowest price that allowed it, if one names its item. */
  private isOf(order: EndedOrder, { hashName, cents, at }: Purchase): boolean {
    const {
      hash_name: named,
      price_cents: priceCents,
      opened_at: openedAt,
      gone_at: goneAt,
    } = order;
    const isAllowed =
      (named ?? hashName) === hashName &&
      cents <= priceCents &&
      at >= later(openedAt, -CLOCK_SLACK_MS) &&
      at <= later(goneAt, CLOCK_SLACK_MS);
    return (
      isAllowed &&
      !this.orders.some(
        (other) =>
          other.order_id !== order.order_id &&
          other.hash_name === hashName &&
          other.price_cents >= cents &&
          (other.price_cents < priceCents || named === null) &&
          other.opened_at <= at &&
          (other.ended_at ?? at) >= at,
      )
    );
  }

  /** What the book that lacked this order first told of others for the same item at the same price. */
  private byOthers(order: EndedOrder): number {
    const noted = this.record
      .statement<[string, string], { orderId: string; delta: number }>(FILLS_NOTED)
      .all(this.accountId, order.ended_at);
    const isLike = (orderId: string) =>
      this.orders.some(
        (other) =>
          other.order_id === orderId &&
          other.hash_name === order.hash_name &&
          other.price_cents === order.price_cents,
      );
    return noted.reduce((sum, { orderId, delta }) => sum + (isLike(orderId) ? delta : 0), 0);
  }
}

const TELL_END = sql`
  UPDATE venue_order SET filled = @filled, state = @state, confidence = @confidence,
    end_reason = @reason
  WHERE account_id = @accountId AND order_id = @orderId
`;

/**
 * Says how the orders ended that have left the book, once the purchases were read: before anybody asks
 * who cancelled an order, it may have bought everything.
 */
export function judgeEndedBuyOrders(
  record: RecordConnection,
  accountId: string,
  purchasesReadFrom: string,
  now: string,
): void {
  const ended = record.statement<[string], EndedOrder>(ENDED_UNTOLD).all(accountId);
  // After a week, a purchase may have left the open trades for those of the past.
  const past = latestCompleteObservation(record, accountId, tradeHistorySurface)?.started_at ?? '';
  const told = ended
    .filter(({ gone_at, last_seen_at }) => {
      const wasSeenLately = last_seen_at >= later(purchasesReadFrom, -OPEN_FOR_MS);
      return gone_at <= purchasesReadFrom && (wasSeenLately || gone_at <= past);
    })
    .map((order) => ({
      ...asJudged(record, accountId, order),
      isOurs: cancelAttempted(record, accountId, 'CSFLOAT_BUY_ORDER_CANCEL', order.order_id),
    }))
    // An order that nobody cancelled has rather left because it bought.
    .toSorted((one, other) => Number(one.isOurs) - Number(other.isOurs));
  const [firstOpenedAt] = told.map(({ opened_at }) => opened_at).toSorted();
  if (firstOpenedAt === undefined) return;
  record.transaction(() => {
    const purchases = new Purchases(record, accountId, firstOpenedAt);
    const counted = told.map((order) => ({ order, filled: purchases.claim(order) }));
    for (const { order, filled } of counted) {
      const { order_id: orderId, isOurs } = order;
      const ending = endingOf({ ...order, filled }, isOurs);
      record.statement(TELL_END).run({ accountId, orderId, filled, ...ending });
      noteFill(record, accountId, order, filled, now);
    }
    touch(record, accountId, 'venue_order');
  });
}

/** What an order has bought since it was last seen is worth a notice. */
function noteFill(
  record: RecordConnection,
  accountId: string,
  before: { order_id: string; hash_name: string | null; filled: number | null },
  filled: number | null,
  now: string,
): void {
  const delta = (filled ?? 0) - (before.filled ?? 0);
  if (delta <= 0) return;
  const payload = { orderId: before.order_id, hashName: before.hash_name, delta };
  addEvent(record, accountId, 'csfloat-order-fill', payload, now);
}

const PUT_ORDER = sql`
  INSERT INTO venue_order (
    account_id, order_id, venue, side, hash_name, venue_order_id, price_cents, currency, quantity,
    filled, state, confidence, opened_at, first_seen_obs, last_seen_obs
  ) VALUES (
    @accountId, @orderId, 'csfloat', 'BUY', @hashName, @orderId, @priceCents, @currency, @quantity,
    @bought, 'OPEN', 'proven', @openedAt, @observationId, @observationId
  )
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    hash_name = excluded.hash_name,
    price_cents = excluded.price_cents,
    quantity = excluded.quantity,
    filled = excluded.filled,
    state = excluded.state,
    confidence = excluded.confidence,
    first_seen_obs = COALESCE(first_seen_obs, excluded.first_seen_obs),
    last_seen_obs = excluded.last_seen_obs,
    gone_obs = NULL,
    ended_at = NULL,
    end_reason = NULL,
    end_evidence = NULL
`;

const PUT_PROPERTIES = sql`
  INSERT INTO csfloat_order (account_id, order_id, properties_json, created_at, observation_id)
  VALUES (@accountId, @orderId, @properties, NULLIF(@createdAt, ''), @observationId)
  ON CONFLICT (account_id, order_id) DO UPDATE SET
    properties_json = excluded.properties_json,
    created_at = excluded.created_at,
    observation_id = excluded.observation_id
`;

/** Applies a complete read of the account's buy orders: what it lacks has ended. */
export function observeBuyOrders(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  orders: readonly CsfloatBuyOrder[],
  now: string,
): void {
  record.transaction(() => {
    const shown = JSON.stringify(orders.map((order) => order.orderId));
    record.statement(END).run({ accountId, observationId, now, shown });
    for (const order of orders) {
      const { orderId, createdAt, bought } = order;
      const before = buyOrder(record, accountId, orderId);
      if (before) noteFill(record, accountId, { ...before, filled: before.bought }, bought, now);
      record.statement(PUT_ORDER).run({
        accountId,
        orderId,
        hashName: order.marketHashName,
        priceCents: order.priceCents,
        currency: CSFLOAT_CURRENCY,
        quantity: order.quantity,
        bought,
        openedAt: createdAt || now,
        observationId,
      });
      const properties = order.properties && JSON.stringify(order.properties);
      record
        .statement(PUT_PROPERTIES)
        .run({ accountId, orderId, properties, createdAt, observationId });
    }
    touch(record, accountId, 'venue_order');
  });
}

function endingOf(
  {
    filled,
    quantity,
    hash_name: hashName,
  }: Pick<EndedOrder, 'quantity' | 'hash_name'> & {
    filled: number;
  },
  isOurs: boolean,
): { state: OrderState; confidence: OrderConfidence; reason: string } {
  if (filled >= quantity) {
    const reason = 'CSFloat shows a purchase for every unit';
    // Whether an expression means the very items that were bought, only CSFloat could tell.
    return { state: 'ENDED_FILLED', confidence: hashName ? 'proven' : 'probable', reason };
  }
  const bought = filled > 0 ? `; it had bought ${filled} of ${quantity}` : '';
  if (isOurs) {
    const reason = `Gone from the book after a cancel of ours${bought}`;
    return { state: 'ENDED_CANCELLED_BY_US', confidence: 'proven', reason };
  }
  const reason = `Gone from the book with units left to buy${bought}`;
  return { state: 'ENDED_CANCELLED_EXTERNALLY', confidence: 'probable', reason };
}
