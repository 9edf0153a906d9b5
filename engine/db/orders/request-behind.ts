import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import { earliestOnSteamClock } from './market-history.ts';
import { hasEnded, type VenueOrderRow } from './orders.ts';

/** A listing that Steam shows, or the sale of one, which no order of the book is known to be. */
interface FoundListing {
  assetId: string | null;
  /** What its seller receives. */
  priceCents: number | null;
  /** When it was there. */
  at: string;
}

interface UnboundRequest extends VenueOrderRow {
  /** Null for one that Steam refused outright each time. */
  sentAt: string | null;
  wasTaken: 0 | 1;
}

const UNBOUND_REQUESTS = sql`
  SELECT request.*, (
    SELECT MIN(started_at) FROM attempt
    WHERE attempt.action_id = request.action_id AND outcome IS NOT 'DEFINITIVELY_REJECTED'
  ) AS sentAt, EXISTS (
    SELECT 1 FROM attempt WHERE attempt.action_id = request.action_id AND outcome = 'SUBMITTED'
  ) AS wasTaken
  FROM venue_order AS request
  WHERE account_id = ? AND asset_id = ? AND venue = 'steam' AND side = 'SELL'
    AND venue_order_id IS NULL AND action_id IS NOT NULL
  ORDER BY opened_at DESC, rowid DESC
`;

/**
 * Our own request that became this listing. Steam names none, and the item's owner may list it in a
 * browser, or on another desk, just when this one asks. An asset has one listing at a time, so one
 * that Steam said yes to is ours at whatever price it stands by now; any other only at its own price.
 * A request that has ended may still be it, when its end was concluded too early.
 */
export function requestBehind(
  record: RecordConnection,
  accountId: string,
  { assetId, priceCents, at }: FoundListing,
): VenueOrderRow | undefined {
  if (assetId === null) return undefined;
  const now = record.now();
  // One sent later than now is from before the clock was set back, and its time says nothing.
  const canBe = ({ sentAt }: UnboundRequest) =>
    sentAt !== null && (earliestOnSteamClock(sentAt) <= at || sentAt > now);
  const candidates = record
    .statement<[string, string], UnboundRequest>(UNBOUND_REQUESTS)
    .all(accountId, assetId)
    .filter(canBe);
  const standing = candidates.find(
    (row) => !hasEnded(row) && (row.wasTaken || row.price_cents === priceCents),
  );
  if (standing !== undefined) return standing;
  const ended = candidates.filter((row) => hasEnded(row) && row.price_cents === priceCents);
  return ended.length === 1 ? ended[0] : undefined;
}
