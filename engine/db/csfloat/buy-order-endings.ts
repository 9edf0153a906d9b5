import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { latestCompleteObservation, type ObservationRow } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderConfidence, OrderState } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { beganAfterSetBack } from '#engine/db/work/evidence.ts';
import { isTimeYet } from '#shared/instants.ts';
import { noteFill } from './buy-orders.ts';
import { cancelAttempted } from './our-cancels.ts';
import { csfloatUntoldOrderSql } from './words.ts';

/** For so long at least a purchase stays among the open trades. */
const OPEN_FOR_MS = 7 * 24 * 3_600_000;
/** By so much CSFloat's clock and ours may differ. */
const CLOCK_SLACK_MS = 60_000;
/** CSFloat's list may leave out an order that still stands: only a look this much later is believed. */
const BELIEVED_AFTER_MS = 3 * 60_000;
/** For so long an order may go on buying that no list shows. */
const LEFT_OUT_FOR_MS = 6 * 3_600_000;

const ENDED_UNTOLD = sql`
  SELECT order_id, hash_name, price_cents, quantity, filled, opened_at, ended_at, last_seen_obs,
    looked.started_at AS last_seen_at, gone_obs, gone.started_at AS missed_at,
    gone.finished_at AS gone_at
  FROM venue_order INDEXED BY order_end_untold
  JOIN observation AS looked ON looked.id = last_seen_obs
  JOIN observation AS gone ON gone.id = gone_obs
  WHERE venue_order.account_id = ? AND ${csfloatUntoldOrderSql}
  ORDER BY gone_obs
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
  /** The first read of the book that lacked it. */
  gone_obs: number;
  missed_at: string;
  gone_at: string;
}

const endedUntold = (record: RecordConnection, accountId: string): EndedOrder[] =>
  record.statement<[string], EndedOrder>(ENDED_UNTOLD).all(accountId);

/** The order of the record tells it too where the clock was set back in between. */
const isReadAfter = (
  read: ObservationRow,
  earlier: { id: number; started_at: string; finished_at: string },
): boolean =>
  read.id > earlier.id &&
  (read.started_at >= earlier.finished_at || beganAfterSetBack(read, earlier));

const missOf = ({ gone_obs: id, missed_at: started_at, gone_at: finished_at }: EndedOrder) => ({
  id,
  started_at,
  finished_at,
});

const isMissedAgain = (book: ObservationRow | undefined, { gone_obs, gone_at }: EndedOrder) =>
  book !== undefined &&
  book.id > gone_obs &&
  isTimeYet(gone_at, BELIEVED_AFTER_MS, book.started_at);

const bookOf = (record: RecordConnection, accountId: string) =>
  latestCompleteObservation(record, accountId, 'csfloat-buy-orders');
const purchasesOf = (record: RecordConnection, accountId: string) =>
  latestCompleteObservation(record, accountId, 'csfloat-trades');

/** The next read that is to tell how orders ended, and what it must begin after. Null for none just now. */
export function lookForEndedOrders(
  record: RecordConnection,
  accountId: string,
  now: string,
): { surface: 'csfloat-buy-orders' | 'csfloat-trades'; startedAfter: string } | null {
  const last = endedUntold(record, accountId).at(-1);
  if (last === undefined) return null;
  // Once the clock was set back, any read that begins now will do.
  const after = (at: string) => (at < now ? at : now);
  const purchases = purchasesOf(record, accountId);
  if (!purchases || !isReadAfter(purchases, missOf(last)))
    return { surface: 'csfloat-trades', startedAfter: after(last.gone_at) };
  const book = bookOf(record, accountId);
  if (!book || !isMissedAgain(book, last)) {
    if (!isTimeYet(last.gone_at, BELIEVED_AFTER_MS, now)) return null;
    const startedAfter = after(later(last.gone_at, BELIEVED_AFTER_MS));
    return { surface: 'csfloat-buy-orders', startedAfter };
  }
  if (isReadAfter(purchases, book)) return null;
  return { surface: 'csfloat-trades', startedAfter: after(book.finished_at) };
}

/** An order for this item that a single list has left out, so that it may well still stand. */
export function perhapsLeftOutOrder(
  record: RecordConnection,
  accountId: string,
  hashName: string,
): string | undefined {
  const book = bookOf(record, accountId);
  return endedUntold(record, accountId).find(
    (order) =>
      order.hash_name === hashName &&
      !isMissedAgain(book, order) &&
      !isCancelledByUs(record, accountId, order),
  )?.order_id;
}

const isCancelledByUs = (record: RecordConnection, accountId: string, order: EndedOrder) =>
  cancelAttempted(record, accountId, 'CSFLOAT_BUY_ORDER_CANCEL', order.order_id);

const EDITS = sql`
  SELECT edit.params_json ->> '$.maxPriceCents' AS priceCents,
    edit.params_json ->> '$.quantity' AS quantity, attempt.outcome
  FROM work_step AS edit INDEXED BY work_step_target
  JOIN attempt ON attempt.action_id = edit.action_id
  WHERE edit.account_id = @accountId AND edit.kind = 'CSFLOAT_BUY_ORDER_EDIT'
    AND edit.target_id = @order_id AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED'
    AND (
      COALESCE(attempt.finished_at, attempt.started_at) >= @last_seen_at
      OR attempt.request_ref ->> '$.observationWatermark' >= @last_seen_obs
    )
  ORDER BY edit.created_at, edit.id
`;

interface SentEdit {
  priceCents: number;
  quantity: number;
  outcome: string | null;
}

const SET_BACK_TO = sql`
  SELECT MIN(finished_at) FROM observation
  WHERE account_id = @accountId AND id > @last_seen_obs AND finished_at < @last_seen_at
`;

/** The book is looked at so often at least, and the time in between does not show in the dates. */
const UNSEEN_FOR_MS = 20 * 60_000;

interface JudgedOrder extends EndedOrder {
  /** The clock was set back since the order was last seen, so that no date tells what came after. */
  isRedated: boolean;
  /** How many it may have been for when it left: the answer to an edit may have been lost. */
  quantities: number[];
  isOurs: boolean;
}

/** The order with all that it may have bought for: an edit often fills it before the next look. */
function asJudged(record: RecordConnection, accountId: string, order: EndedOrder): JudgedOrder {
  const { opened_at, last_seen_at, gone_at } = order;
  const about = { accountId, ...order };
  const edits = record.statement<[object], SentEdit>(EDITS).all(about);
  const lastTaken = edits.findLastIndex(({ outcome }) => outcome === 'SUBMITTED');
  const setBackTo = record.statement<[object], string | null>(SET_BACK_TO).pluck().get(about);
  const setBackMs = setBackTo
    ? Date.parse(last_seen_at) - Date.parse(setBackTo) + UNSEEN_FOR_MS
    : 0;
  return {
    ...order,
    price_cents: Math.max(order.price_cents, ...edits.map(({ priceCents }) => priceCents)),
    quantities: [order.quantity, ...edits.map(({ quantity }) => quantity)].slice(lastTaken + 1),
    // What it bought before may be dated by either clock.
    opened_at: later(opened_at, -setBackMs),
    gone_at: later(gone_at, setBackMs),
    isRedated: setBackMs > 0,
    isOurs: isCancelledByUs(record, accountId, order),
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
    AND payload_json ->> '$.tradeIds' IS NULL
`;

const CLAIMED = sql`
  SELECT payload_json ->> '$.orderId' AS orderId, claimed.value AS tradeId
  FROM event INDEXED BY event_kind, json_each(payload_json, '$.tradeIds') AS claimed
  WHERE account_id = @accountId AND kind = 'csfloat-order-fill' AND at >= @since
`;

interface Claim {
  orderId: string;
  tradeId: string;
}

/** The account's purchases, each of which one order has made. */
class Purchases {
  private readonly unclaimed: Purchase[];
  private readonly claimed: Claim[];
  private readonly orders: StandingOrder[];

  constructor(
    private readonly record: RecordConnection,
    private readonly accountId: string,
    openedAt: string,
  ) {
    const since = later(openedAt, -CLOCK_SLACK_MS);
    this.claimed = record.statement<[object], Claim>(CLAIMED).all({ accountId, since });
    const claimedIds = new Set(this.claimed.map(({ tradeId }) => tradeId));
    this.unclaimed = record
      .statement<[object], Purchase>(PURCHASES)
      .all({ accountId, since })
      .filter(({ id }) => !claimedIds.has(id));
    this.orders = record.statement<[object], StandingOrder>(STOOD_SINCE).all({ accountId, since });
  }

  /**
   * Which units an order has bought that nobody has told of yet, now that it has left the book. The next
   * order finds the rest.
   */
  claim(order: JudgedOrder): string[] {
    const known = order.filled ?? 0;
    const toldBefore = this.claimed.filter(({ orderId }) => orderId === order.order_id).length;
    const byBook = Math.max(0, known - toldBefore);
    const purchases = this.unclaimed.filter((bought) => this.isOf(order, bought));
    const isBefore = ({ at }: Purchase) =>
      !order.isRedated && at < later(order.last_seen_at, -CLOCK_SLACK_MS);
    const isAfter = ({ at }: Purchase) =>
      !order.isRedated && at > later(order.last_seen_at, CLOCK_SLACK_MS);
    const before = order.filled === null ? 0 : purchases.filter(isBefore).length;
    const after = purchases.filter(isAfter).length;
    // Of those in the minutes around the last look, that look has counted some.
    const around = purchases.length - before - after;
    const latest =
      after + Math.max(0, around - Math.max(0, byBook - before)) - this.byOthers(order);
    const news = Math.min(Math.max(...order.quantities) - known, Math.max(0, latest));
    // What the book had counted came first.
    const counted = purchases.slice(0, Math.min(byBook, purchases.length - after));
    const others = purchases.slice(counted.length);
    const untold = others.slice(others.length - Math.max(0, news));
    for (const bought of [...counted, ...untold]) {
      this.unclaimed.splice(this.unclaimed.indexOf(bought), 1);
    }
    return untold.map(({ id }) => id);
  }

  /** A purchase belongs to the order with the lowest price that allowed it, if one names its item. */
  private isOf(order: JudgedOrder, { hashName, cents, at }: Purchase): boolean {
    const { hash_name: named, price_cents: priceCents } = order;
    const goneAt = later(order.gone_at, CLOCK_SLACK_MS);
    const isAllowed =
      (named ?? hashName) === hashName &&
      cents <= priceCents &&
      at >= later(order.opened_at, -CLOCK_SLACK_MS) &&
      at <= (order.isOurs ? goneAt : later(goneAt, LEFT_OUT_FOR_MS));
    return (
      isAllowed &&
      !this.orders.some(
        (other) =>
          other.order_id !== order.order_id &&
          other.hash_name === hashName &&
          other.price_cents >= cents &&
          (other.price_cents < priceCents || named === null || at > goneAt) &&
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
  UPDATE venue_order SET filled = @filled, quantity = @quantity, state = @state,
    confidence = @confidence, end_reason = @reason
  WHERE account_id = @accountId AND order_id = @orderId
`;

/**
 * Says how the orders ended that have left the book, once the purchases were read: before anybody asks
 * who cancelled an order, it may have bought everything.
 */
export function judgeEndedBuyOrders(
  record: RecordConnection,
  accountId: string,
  now: string,
): void {
  const ended = endedUntold(record, accountId);
  const purchasesRead = purchasesOf(record, accountId);
  if (ended.length === 0 || purchasesRead === undefined) return;
  // After a week, a purchase may have left the open trades for those of the past.
  const past = latestCompleteObservation(record, accountId, 'csfloat-trade-history');
  const judged = ended
    .filter((order) => {
      const isSeenLately = order.last_seen_at >= later(purchasesRead.started_at, -OPEN_FOR_MS);
      const isPastRead = past !== undefined && isReadAfter(past, missOf(order));
      return isReadAfter(purchasesRead, missOf(order)) && (isSeenLately || isPastRead);
    })
    .map((order) => asJudged(record, accountId, order))
    // An order that nobody cancelled has rather left because it bought.
    .toSorted((one, other) => Number(one.isOurs) - Number(other.isOurs));
  const [firstOpenedAt] = judged.map(({ opened_at }) => opened_at).toSorted();
  if (firstOpenedAt === undefined) return;
  const book = bookOf(record, accountId);
  const isSurelyGone = (order: EndedOrder) =>
    book !== undefined && isMissedAgain(book, order) && isReadAfter(purchasesRead, book);
  record.transaction(() => {
    const purchases = new Purchases(record, accountId, firstOpenedAt);
    for (const order of judged) {
      const tradeIds = purchases.claim(order);
      const filled = (order.filled ?? 0) + tradeIds.length;
      // An edit may have lowered it below what was bought by then.
      const most = Math.max(...order.quantities);
      const quantity = Math.min(most, ...order.quantities.filter((one) => one >= filled));
      if (filled < quantity && !order.isOurs && !isSurelyGone(order)) continue;
      const ending = endingOf({ ...order, filled, quantity });
      const about = { accountId, orderId: order.order_id, filled, quantity };
      record.statement(TELL_END).run({ ...about, ...ending });
      noteFill(record, accountId, order, filled, now, { tradeIds });
    }
    touch(record, accountId, 'venue_order');
  });
}

const JUDGE_AGAIN = sql`
  UPDATE venue_order SET state = 'ENDED_CANCELLED_EXTERNALLY', confidence = 'unknown'
  WHERE account_id = @accountId AND venue = 'csfloat' AND venue_order_id IS NOT NULL
    AND side = 'BUY' AND state IN ('ENDED_CANCELLED_EXTERNALLY', 'ENDED_CANCELLED_BY_US')
    AND gone_obs IS NOT NULL AND (hash_name IS NULL OR hash_name = @hashName)
    AND opened_at <= @openedBy AND ended_at >= @endedFrom
`;

/** A purchase has come to light, maybe late: an order that was told as cancelled may have made it. */
export function judgeAgainFor(
  record: RecordConnection,
  accountId: string,
  { hashName, at }: Pick<Purchase, 'hashName' | 'at'>,
): void {
  // The years that the first look at the past brings end no order anew.
  if (isTimeYet(at, OPEN_FOR_MS, record.now())) return;
  const openedBy = later(at, CLOCK_SLACK_MS);
  const endedFrom = later(at, -LEFT_OUT_FOR_MS);
  record.statement(JUDGE_AGAIN).run({ accountId, hashName, openedBy, endedFrom });
}

function endingOf({
  filled,
  quantity,
  hash_name: hashName,
  isOurs,
}: Pick<JudgedOrder, 'quantity' | 'hash_name' | 'isOurs'> & { filled: number }): {
  state: OrderState;
  confidence: OrderConfidence;
  reason: string;
} {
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
