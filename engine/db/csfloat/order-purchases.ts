import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { sql } from '#engine/db/sql.ts';
import { cancelAttempted } from './our-cancels.ts';

/** By so much CSFloat's clock and ours may differ. */
export const CLOCK_SLACK_MS = 60_000;
/** CSFloat's list may leave out an order that still stands: only a look this much later is believed. */
export const BELIEVED_AFTER_MS = 3 * 60_000;
/** For so long an order may go on buying that no list shows. */
export const LEFT_OUT_FOR_MS = 6 * 3_600_000;

export interface EndedOrder {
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

export const isCancelledByUs = (record: RecordConnection, accountId: string, order: EndedOrder) =>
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

export interface JudgedOrder extends EndedOrder {
  /** The clock was set back since the order was last seen, so that no date tells what came after. */
  isRedated: boolean;
  /** How many it may have been for when it left: the answer to an edit may have been lost. */
  quantities: number[];
  isOurs: boolean;
}

/** The order with all that it may have bought for: an edit often fills it before the next look. */
export function asJudged(
  record: RecordConnection,
  accountId: string,
  order: EndedOrder,
): JudgedOrder {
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

export interface Purchase {
  id: string;
  hashName: string;
  cents: number;
  at: string;
}

const STOOD_SINCE = sql`
  SELECT order_id, hash_name, price_cents, filled, opened_at, ended_at, first_seen_obs
  FROM venue_order
  WHERE account_id = @accountId AND venue = 'csfloat' AND venue_order_id IS NOT NULL
    AND side = 'BUY' AND (ended_at IS NULL OR ended_at >= @since)
`;

type StandingOrder = Pick<
  EndedOrder,
  'order_id' | 'hash_name' | 'price_cents' | 'filled' | 'opened_at'
> & {
  ended_at: string | null;
  first_seen_obs: number;
};

const FILLS = sql`
  SELECT at, payload_json FROM event INDEXED BY event_kind
  WHERE account_id = @accountId AND kind = 'csfloat-order-fill' AND at >= @since
`;

interface Fill {
  at: string;
  orderId: string;
  delta: number;
  /** Left out where a list counted them, as it doesn't name them. */
  tradeIds?: string[];
}

/** The account's purchases, each of which one order has made. */
export class Purchases {
  private readonly unclaimed: Purchase[];
  private readonly fills: Fill[];
  private readonly orders: StandingOrder[];

  constructor(
    record: RecordConnection,
    accountId: string,
    openedAt: string,
    /** When the latest list of the orders was read. */
    private readonly listedAt: string,
  ) {
    const since = later(openedAt, -CLOCK_SLACK_MS);
    this.fills = record
      .statement<[object], { at: string; payload_json: string }>(FILLS)
      .all({ accountId, since })
      .map(({ at, payload_json }) => ({ at, ...JSON.parse(payload_json) }));
    const claimedIds = new Set(this.fills.flatMap(({ tradeIds }) => tradeIds ?? []));
    this.unclaimed = record
      .statement<[object], Purchase>(PURCHASES)
      .all({ accountId, since })
      .filter(({ id }) => !claimedIds.has(id));
    this.orders = record.statement<[object], StandingOrder>(STOOD_SINCE).all({ accountId, since });
  }

  /**
   * Which units an order has bought, now that it has left the book: those that the book had counted, and those
   * that nobody has told of yet. The next order finds the rest.
   */
  claim(order: JudgedOrder): { countedIds: string[]; tradeIds: string[] } {
    const { filled, isRedated, last_seen_at: lookedAt } = order;
    const known = filled ?? 0;
    const toldBefore = this.fills
      .filter(({ orderId }) => orderId === order.order_id)
      .flatMap(({ tradeIds }) => tradeIds ?? []).length;
    const purchases = this.unclaimed.filter((bought) => this.isOf(order, bought));
    const datedBefore = purchases.filter(
      ({ at, cents }) => at < later(lookedAt, -CLOCK_SLACK_MS) && cents !== order.price_cents,
    ).length;
    const datedAfter = purchases.filter(({ at }) => at > later(lookedAt, CLOCK_SLACK_MS)).length;
    const before = isRedated || filled === null ? 0 : datedBefore;
    const after = isRedated ? 0 : datedAfter;
    // What the last look at the book had counted came first.
    const byBook = Math.min(Math.max(0, known - toldBefore), purchases.length - after);
    const others = purchases.slice(byBook);
    // What came before that look, and was not counted by it, was bought otherwise. Only at the order's very
    // price it may be its own: the look may have shown an old list.
    const latest = Math.min(others.length, purchases.length - before) - this.byOthers(order);
    const news = Math.max(0, Math.min(Math.max(...order.quantities) - known, latest));
    const untold = others.slice(others.length - news);
    const counted = purchases.slice(0, byBook);
    for (const bought of [...counted, ...untold]) {
      this.unclaimed.splice(this.unclaimed.indexOf(bought), 1);
    }
    return { countedIds: counted.map(({ id }) => id), tradeIds: untold.map(({ id }) => id) };
  }

  /** Whether it may have bought what no list can count yet: the next one tells if others did. */
  isUndecided(order: JudgedOrder): boolean {
    return this.unclaimed.some((bought) => mayBeOf(order, bought) && !this.isListed(bought));
  }

  private isListed({ at }: Purchase): boolean {
    return later(at, BELIEVED_AFTER_MS) <= this.listedAt;
  }

  /**
   * A purchase belongs to the order with the lowest price that allowed it, if one names its item. Once an
   * order has left the list, those that stand go before it, as far as later lists count what they bought.
   */
  private isOf(order: JudgedOrder, bought: Purchase): boolean {
    if (!mayBeOf(order, bought)) return false;
    const { hash_name: named, price_cents: priceCents } = order;
    const rivals = this.orders.filter((other) => {
      if (other.order_id === order.order_id || !mayHaveBought(other, bought)) return false;
      if (named === null || other.price_cents < priceCents) return true;
      const isByPrice = bought.cents === priceCents && other.price_cents !== priceCents;
      return bought.at > order.gone_at && (isCounted(other) || !isByPrice);
    });
    return rivals.length === 0 || this.isLeftBy(order, bought);
  }

  /** Whether more was bought since an order left the list than the list counts for those that stand. */
  private isLeftBy(order: JudgedOrder, bought: Purchase): boolean {
    const others = this.orders.filter(({ order_id: id }) => id !== order.order_id);
    const since = this.unclaimed.filter(
      (one) =>
        one.hashName === bought.hashName &&
        one.at > order.gone_at &&
        this.isListed(one) &&
        others.some((other) => mayHaveBought(other, one)),
    );
    const buyers = others.filter((other) => since.some((one) => mayHaveBought(other, one)));
    if (!buyers.every(isCounted)) return false;
    const theirs = buyers.reduce((sum, one) => {
      const isNew = one.first_seen_obs > order.gone_obs;
      return sum + (isNew ? (one.filled ?? 0) : this.countedAfter(order, one));
    }, 0);
    const perhapsIts = since.filter((one) => mayBeOf(order, one));
    return perhapsIts.slice(0, Math.max(0, since.length - theirs)).includes(bought);
  }

  /** What the book that lacked this order first told of others for the same item at the same price. */
  private byOthers(order: EndedOrder): number {
    return this.orders
      .filter(
        (other) =>
          other.order_id !== order.order_id &&
          other.hash_name === order.hash_name &&
          other.price_cents === order.price_cents,
      )
      .reduce((sum, other) => {
        const isNew = other.first_seen_obs === order.gone_obs;
        const counted = isNew
          ? (other.filled ?? 0) - this.countedAfter(order, other)
          : this.counted(other, (at) => at === order.ended_at);
        return sum + counted;
      }, 0);
  }

  private countedAfter = (left: EndedOrder, other: StandingOrder) =>
    this.counted(other, (at) => at > left.ended_at);

  private counted({ order_id: id }: StandingOrder, isMeant: (at: string) => boolean): number {
    return this.fills
      .filter(({ orderId, at }) => orderId === id && isMeant(at))
      .reduce((sum, { delta }) => sum + delta, 0);
  }
}

/** Whether the lists tell all that it has bought. What it bought last, none does. */
const isCounted = ({ filled, ended_at: endedAt }: StandingOrder) =>
  filled !== null && endedAt === null;

/** Whether the order allowed a purchase, whichever others did too. */
const mayBeOf = (order: JudgedOrder, { hashName, cents, at }: Purchase) =>
  (order.hash_name ?? hashName) === hashName &&
  cents <= order.price_cents &&
  at >= later(order.opened_at, -CLOCK_SLACK_MS) &&
  at <= later(order.gone_at, CLOCK_SLACK_MS + (order.isOurs ? 0 : LEFT_OUT_FOR_MS));

const mayHaveBought = (standing: StandingOrder, { hashName, cents, at }: Purchase) =>
  standing.hash_name === hashName &&
  standing.price_cents >= cents &&
  standing.opened_at <= at &&
  (standing.ended_at ?? at) >= at;
