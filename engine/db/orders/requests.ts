import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { Venue } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionParams } from '#engine/db/work/goals.ts';
import type { BuyOrderRequest } from '#shared/venues/steam-market.ts';
import { orderByAction, unendedSellSql } from './orders.ts';

const RIVAL = sql`
  SELECT 1 FROM venue_order
  WHERE account_id = @accountId AND local_id = @localId AND venue = @venue
    AND ${unendedSellSql(sql`venue_order`)} AND order_id IS NOT @own
  LIMIT 1
`;

// Its item may have got another asset id meanwhile.
const REOPEN = sql`
  UPDATE venue_order SET
    asset_id = COALESCE((
      SELECT asset_id FROM item
      WHERE item.account_id = venue_order.account_id AND item.local_id = venue_order.local_id
    ), asset_id),
    state = 'SUBMITTED', confidence = 'unknown', ended_at = NULL, end_reason = NULL,
    end_evidence = NULL
  WHERE account_id = ? AND order_id = ?
`;

const OPEN_SELL = sql`
  INSERT INTO venue_order (
    account_id, order_id, venue, side, local_id, asset_id, price_cents, currency, state, opened_at,
    action_id
  )
  VALUES (
    @accountId, @actionId, @venue, 'SELL', @localId,
    (SELECT asset_id FROM item WHERE account_id = @accountId AND local_id = @localId),
    @priceCents,
    IIF(@venue = 'steam', (
      SELECT currency FROM wallet_snapshot WHERE account_id = @accountId ORDER BY id DESC LIMIT 1
    ), NULL),
    'SUBMITTED', @now, @actionId
  )
`;

/**
 * Puts our own listing into the book just before it is sent, so that an item is never offered
 * twice while nobody knows how the first request ended. Answers the order's id.
 */
export function openOrder(
  record: RecordConnection,
  action: ActionRow,
  venue: Venue,
  now: string,
): string {
  const { account_id: accountId, id: actionId, target_id: localId } = action;
  return record.transaction(() => {
    const earlier = orderByAction(record, accountId, actionId);
    const rival = record
      .statement<[object]>(RIVAL)
      .get({ accountId, localId, venue, own: earlier?.order_id ?? null });
    if (rival !== undefined) throw new Error('Item already has an open or unexplained order');
    if (earlier === undefined) {
      const { priceReceiveCents } = actionParams<{ priceReceiveCents?: number }>(record, action);
      record
        .statement<[object]>(OPEN_SELL)
        .run({ accountId, actionId, venue, localId, priceCents: priceReceiveCents ?? null, now });
    } else {
      record.statement(REOPEN).run(accountId, earlier.order_id);
    }
    touch(record, accountId, 'venue_order');
    return earlier?.order_id ?? actionId;
  });
}

const OPEN_BUY = sql`
  INSERT INTO venue_order (
    account_id, order_id, venue, side, hash_name, price_cents, currency, quantity, filled, state,
    opened_at, action_id
  )
  VALUES (
    @accountId, @actionId, 'steam', 'BUY', @hashName, @priceCents, @currency, @quantity, 0,
    'SUBMITTED', @now, @actionId
  )
`;

export function openBuyOrder(
  record: RecordConnection,
  action: ActionRow,
  request: Pick<BuyOrderRequest, 'marketHashName' | 'priceTotalCents' | 'currency' | 'quantity'>,
  now: string,
): string {
  const { account_id: accountId, id: actionId } = action;
  return record.transaction(() => {
    const earlier = orderByAction(record, accountId, actionId);
    if (earlier !== undefined) {
      record.statement(REOPEN).run(accountId, earlier.order_id);
      touch(record, accountId, 'venue_order');
      return earlier.order_id;
    }
    record.statement<[object]>(OPEN_BUY).run({
      accountId,
      actionId,
      hashName: request.marketHashName,
      priceCents: Math.floor(request.priceTotalCents / request.quantity),
      currency: request.currency,
      quantity: request.quantity,
      now,
    });
    touch(record, accountId, 'venue_order');
    return actionId;
  });
}

const BIND_UNSEEN_LISTING = sql`
  UPDATE venue_order SET
    venue_order_id = @listingId,
    hash_name = COALESCE(@hashName, hash_name),
    state = CASE state WHEN 'ENDED_NOT_APPLIED' THEN 'SUBMITTED' ELSE state END,
    ended_at = NULL, end_reason = NULL, end_evidence = NULL
  WHERE account_id = @accountId AND order_id = @orderId AND first_seen_obs IS NULL
    AND NOT EXISTS (
      SELECT 1 FROM venue_order AS other
      WHERE other.account_id = @accountId AND other.venue = venue_order.venue
        AND other.venue_order_id = @listingId AND other.order_id <> @orderId
    )
`;

/**
 * Names the listing that our unseen request became, once the market history shows how it ended. A
 * listing that stands in the book on its own was another one.
 */
export function bindUnseenListing(
  record: RecordConnection,
  accountId: string,
  orderId: string,
  listingId: string,
  hashName: string | null,
): void {
  record.transaction(() => {
    record
      .statement<[object]>(BIND_UNSEEN_LISTING)
      .run({ accountId, orderId, listingId, hashName });
    touch(record, accountId, 'venue_order');
  });
}

const delistsSql = (outcome: Sql): Sql => sql`
  SELECT json_extract(params_json, '$.listingId') FROM action
  WHERE account_id = ? AND kind = 'REMOVE_SELL_LISTING'
    AND EXISTS (SELECT 1 FROM attempt WHERE attempt.action_id = action.id AND outcome ${outcome})
`;

const DELISTS_SENT = delistsSql(sql`IS NOT 'DEFINITIVELY_REJECTED'`);
const DELISTS_TAKEN = delistsSql(sql`= 'SUBMITTED'`);

/** The Steam listings that a delist of ours may have reached. */
export function listingsWeDelisted(record: RecordConnection, accountId: string): Set<string> {
  return new Set(
    record.statement<[string], string>(DELISTS_SENT).pluck().all(accountId) as string[],
  );
}

/** Those that Steam said it had taken off the market. */
export function listingsSteamDelisted(record: RecordConnection, accountId: string): Set<string> {
  return new Set(
    record.statement<[string], string>(DELISTS_TAKEN).pluck().all(accountId) as string[],
  );
}
