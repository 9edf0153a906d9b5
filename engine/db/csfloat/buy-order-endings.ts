import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { latestCompleteObservation, type ObservationRow } from '#engine/db/reads/observations.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { OrderConfidence, OrderState } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { beganAfterSetBack } from '#engine/db/work/evidence.ts';
import { isTimeYet } from '#shared/instants.ts';
import { noteFill } from './buy-orders.ts';
import {
  asJudged,
  BELIEVED_AFTER_MS,
  CLOCK_SLACK_MS,
  type EndedOrder,
  isCancelledByUs,
  type JudgedOrder,
  LEFT_OUT_FOR_MS,
  type Purchase,
  Purchases,
} from './order-purchases.ts';
import { endedPurchaseIds, PURCHASE_UNDONE, undonePurchaseIds } from './undone-purchases.ts';
import { csfloatUntoldOrderSql } from './words.ts';

/** For so long at least a purchase stays among the open trades. */
const OPEN_FOR_MS = 7 * 24 * 3_600_000;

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

const endedUntold = (record: RecordConnection, accountId: string): EndedOrder[] =>
  record.statement<[string], EndedOrder>(ENDED_UNTOLD).all(accountId);

/** The order of the record tells it too where the clock was set back in between. */
export const isReadAfter = (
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
  // A purchase that can't be read yet may be of any of them.
  if (ended.length === 0 || purchasesRead === undefined || purchasesRead.total_expected === null)
    return;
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
    const purchases = new Purchases(record, accountId, firstOpenedAt, book?.started_at ?? '');
    const undoneIds = undonePurchaseIds(record, accountId);
    const endedIds = endedPurchaseIds(record, accountId);
    const isUndone = (id: string) => undoneIds.has(id);
    for (const order of judged) {
      const bought = purchases.claim(order);
      const { countedIds, tradeIds } = bought;
      const filled = (order.filled ?? 0) + tradeIds.length;
      // An edit may have lowered it below what was bought by then.
      const most = Math.max(...order.quantities);
      const quantity = Math.min(most, ...order.quantities.filter((one) => one >= filled));
      const isTold = order.isOurs || (isSurelyGone(order) && !purchases.isUndecided(order));
      if (filled < quantity && !isTold) continue;
      const isAnyUndone = [...countedIds, ...tradeIds].some(isUndone);
      const ending = endingOf({ ...order, filled, quantity, isAnyUndone });
      const about = { accountId, orderId: order.order_id, filled, quantity };
      record.statement(TELL_END).run({ ...about, ...ending });
      const hasFailed = tradeIds.every((id) => isUndone(id) || endedIds.has(id));
      noteFill(record, accountId, order, filled, now, { ...bought, hasFailed });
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
  isAnyUndone,
}: Pick<JudgedOrder, 'quantity' | 'hash_name' | 'isOurs'> & {
  filled: number;
  isAnyUndone: boolean;
}): {
  state: OrderState;
  confidence: OrderConfidence;
  reason: string;
} {
  if (filled >= quantity) {
    const reason = isAnyUndone ? PURCHASE_UNDONE : 'CSFloat shows a purchase for every unit';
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
