import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import type { MarketHistoryAction } from '#shared/venues/steam-market.ts';
import { historyEventTypes } from './market-history.ts';

/** An event of the history, with the money that it moved where Steam told. */
export interface TimedEvent extends MarketHistoryAction {
  amountCents: number | null;
  currency: number | null;
}

/** What became of the events of one walk. */
export function listingTimesTally() {
  return {
    events: 0,
    stored: 0,
    known: 0,
    /** Told with another time than the stored one, for the first time. */
    conflicts: 0,
    /** Of the stored: those that the other history has only at another time, or not at all. */
    differs: 0,
    unmatched: 0,
    multiUnit: 0,
    otherType: 0,
  };
}

export type ListingTimesTally = ReturnType<typeof listingTimesTally>;

const OF_EVENT = sql`account_id = @accountId AND listing_id = @listingId`;
const THE_ROW = sql`${OF_EVENT} AND event_type = @eventType`;

const STORED = sql`SELECT occurred_at, listed_at FROM market_history_time WHERE ${THE_ROW}`;

function stored(
  record: RecordConnection,
  accountId: string,
  { listingId, eventType }: MarketHistoryAction,
) {
  return record
    .statement<[object], { occurred_at: string; listed_at: string | null }>(STORED)
    .get({ accountId, listingId, eventType });
}

const INSERT = sql`
  INSERT INTO market_history_time (
    account_id, listing_id, event_type, occurred_at, listed_at, amount_cents, currency, hash_name,
    observation_id
  )
  VALUES (
    @accountId, @listingId, @eventType, @occurredAt, @listedAt, @amountCents, @currency, @hashName,
    @observationId
  )
`;

const FILL_IN = sql`
  UPDATE market_history_time SET
    listed_at = COALESCE(listed_at, @listedAt), amount_cents = COALESCE(amount_cents, @amountCents),
    currency = COALESCE(currency, @currency), hash_name = COALESCE(hash_name, @hashName)
  WHERE ${THE_ROW} AND (
    (listed_at IS NULL AND @listedAt IS NOT NULL)
    OR (amount_cents IS NULL AND @amountCents IS NOT NULL)
    OR (currency IS NULL AND @currency IS NOT NULL) OR (hash_name IS NULL AND @hashName IS NOT NULL)
  )
`;

const QUARANTINE = sql`
  UPDATE market_history_time SET
    conflict_obs = @observationId, conflict_occurred_at = @occurredAt, conflict_listed_at = @listedAt
  WHERE ${THE_ROW} AND conflict_obs IS NULL
`;

// Null where the other history lacks the event, 0 where it has it only at another time.
const AGREES = sql`
  SELECT MAX(occurred_at = @occurredAt) FROM market_history INDEXED BY history_listing_page
  WHERE ${THE_ROW}
`;

/** Stores the sales and purchases of single items. A stored time is never overwritten. */
function recordListingTimes(
  record: RecordConnection,
  accountId: string,
  events: readonly TimedEvent[],
  observationId: number,
): ListingTimesTally {
  const tally = { ...listingTimesTally(), events: events.length };
  let filledIn = 0;
  record.transaction(() => {
    for (const event of events) {
      const { eventType, listingUnits, occurredAt, listedAt = null, hashName = null } = event;
      const told = { ...event, listedAt, hashName, accountId, observationId };
      const row = stored(record, accountId, event);
      if (eventType !== historyEventTypes.sold && eventType !== historyEventTypes.bought) {
        tally.otherType += 1;
      } else if (listingUnits !== 1) {
        tally.multiUnit += 1;
      } else if (row === undefined) {
        record.statement<[object]>(INSERT).run(told);
        tally.stored += 1;
        const agrees = record.statement<[object], number | null>(AGREES).pluck().get(told);
        if (agrees === null) tally.unmatched += 1;
        if (agrees === 0) tally.differs += 1;
      } else if (row.occurred_at !== occurredAt || contradict(row.listed_at, listedAt)) {
        tally.conflicts += record.statement<[object]>(QUARANTINE).run(told).changes;
      } else {
        tally.known += 1;
        filledIn += record.statement<[object]>(FILL_IN).run(told).changes;
      }
    }
    if (tally.stored + tally.conflicts + filledIn > 0) {
      touch(record, accountId, 'market_history_time');
    }
  });
  return tally;
}

function contradict(one: string | null, other: string | null): boolean {
  return one !== null && other !== null && one !== other;
}

function holds(record: RecordConnection, accountId: string, event: MarketHistoryAction): boolean {
  return stored(record, accountId, event) !== undefined;
}

const NEWEST = sql`SELECT MAX(occurred_at) FROM market_history_time WHERE account_id = ?`;

function newest(record: RecordConnection, accountId: string): string | null {
  return record.statement<[string], string | null>(NEWEST).pluck().get(accountId) ?? null;
}

/** When the listings went live that an account sold or bought. */
export class ListingTimeStore extends RecordStore {
  readonly recordEvents = on(this.record, recordListingTimes);
  readonly holds = on(this.record, holds);
  readonly newest = on(this.record, newest);
}
