import type { RecordConnection } from '#engine/db/connection.ts';
import { advanceCheckpoint, checkpoint } from '#engine/db/reads/checkpoints.ts';
import type { CsfloatUnreadListing } from '#shared/venues/csfloat.ts';

/** A listing that is new to the record, and of which the last look at the stall could read no more than that. */
export interface UnreadListing extends CsfloatUnreadListing {
  listingId: string;
}

const surface = 'csfloat-unread-listings';

export function unreadListings(
  record: RecordConnection,
  accountId: string,
): readonly UnreadListing[] {
  const noted = checkpoint(record, accountId, surface);
  return noted ? JSON.parse(noted.cursor_json) : [];
}

export function noteUnreadListings(
  record: RecordConnection,
  accountId: string,
  listings: readonly UnreadListing[],
  observationId: number,
): void {
  if (listings.length === 0 && unreadListings(record, accountId).length === 0) return;
  const about = { accountId, surface, cursor: listings, coveredThrough: null, observationId };
  advanceCheckpoint(record, { ...about, now: record.now() });
}

/** Whether it may be of that item. */
export function isPerhapsOf(
  { assetId, defIndex }: UnreadListing,
  item: { assetId: string; defIndex: number | undefined },
): boolean {
  return assetId === null ? defIndex === item.defIndex : assetId === item.assetId;
}
