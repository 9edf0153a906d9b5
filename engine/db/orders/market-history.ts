import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { sql } from '#engine/db/sql.ts';
import type { MarketHistoryEvent } from '#shared/venues/steam-market.ts';

/** Steam's numbers for what a line of the market history tells. */
export const historyEventTypes = { listed: 1, cancelled: 2, sold: 3, bought: 4 } as const;

const CLOCK_SKEW_MS = 60_000;

/** How late the history may tell of a sale or a cancellation. Nobody has measured it. */
export const HISTORY_TELLS_WITHIN_MS = 5 * 60_000;

/** An order can trade in the second it is sent, and the trader's clock is not Steam's. */
export function earliestOnSteamClock(sentAt: string): string {
  return later(sentAt, -CLOCK_SKEW_MS);
}

const STORE_EVENT = sql`
  INSERT INTO market_history (
    account_id, event_id, listing_id, purchase_id, event_type, occurred_at, observation_id, hash_name
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (account_id, event_id) DO UPDATE SET
    observation_id = excluded.observation_id, hash_name = COALESCE(excluded.hash_name, hash_name)
`;

export function storeHistoryEvent(
  record: RecordConnection,
  accountId: string,
  { eventId, listingId, purchaseId, eventType, occurredAt }: MarketHistoryEvent,
  hashName: string | null,
  observationId: number,
): void {
  record
    .statement(STORE_EVENT)
    .run(
      accountId,
      eventId,
      listingId,
      purchaseId ?? null,
      eventType,
      occurredAt,
      observationId,
      hashName,
    );
}

const EVENT = sql`SELECT 1 FROM market_history WHERE account_id = ? AND event_id = ?`;

export function hasHistoryEvent(
  record: RecordConnection,
  accountId: string,
  eventId: string,
): boolean {
  return record.statement(EVENT).get(accountId, eventId) !== undefined;
}

const SAME_EVENT = sql`
  SELECT event_id FROM market_history
  WHERE account_id = @accountId AND event_id >= @start AND event_id < @start || ':'
`;

/** An event under the id that it was stored by: the end of that, a part of a second, may be missing. */
export function asStoredEvent(
  record: RecordConnection,
  accountId: string,
  event: MarketHistoryEvent,
): MarketHistoryEvent {
  const start = event.eventId.slice(0, event.eventId.lastIndexOf(':') + 1);
  const known = record.statement<[object], string>(SAME_EVENT).pluck().get({ accountId, start });
  return known === undefined ? event : { ...event, eventId: known };
}

const ANY_EVENT = sql`SELECT 1 FROM market_history WHERE account_id = ? LIMIT 1`;

export function hasMarketHistory(record: RecordConnection, accountId: string): boolean {
  return record.statement(ANY_EVENT).get(accountId) !== undefined;
}

/** A line of the history that tells how a listing ended. */
export interface HistoryFact {
  event_type: number;
  purchase_id: string | null;
  occurred_at: string;
}

// An event's id begins with its listing's and a colon, so the key leads to the listing's few lines.
const OF_LISTING = sql`
  FROM market_history
  WHERE account_id = @accountId AND event_id >= @listingId || ':' AND event_id < @listingId || ';'
    AND listing_id = @listingId
`;

const FACTS_OF_LISTING = sql`
  SELECT event_type, purchase_id, occurred_at ${OF_LISTING} AND event_type IN (2, 3)
`;

/** The sales and cancellations of one listing. */
export function historyFacts(
  record: RecordConnection,
  accountId: string,
  listingId: string,
): HistoryFact[] {
  return record.statement<[object], HistoryFact>(FACTS_OF_LISTING).all({ accountId, listingId });
}

const PUT_ON_SALE = sql`SELECT observation_id ${OF_LISTING} AND event_type = 1 LIMIT 1`;

/** The read of the history that told that the listing was put up for sale, which the phone may have done. */
export function putOnSaleBy(
  record: RecordConnection,
  accountId: string,
  listingId: string | null,
): number | undefined {
  return record.statement<[object], number>(PUT_ON_SALE).pluck().get({ accountId, listingId });
}
