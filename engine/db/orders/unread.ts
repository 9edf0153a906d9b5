import type { RecordConnection } from '#engine/db/connection.ts';
import { advanceCheckpoint, checkpoint } from '#engine/db/reads/checkpoints.ts';
import type { OrderSide } from '#engine/db/schema/alphabets.ts';
import type { UnreadOrder } from '#shared/venues/steam-market.ts';
import type { SteamListingRow, VenueOrderRow } from './orders.ts';

const SURFACE = 'steam-unread-orders';

/** Whether a row that can't be read may be this known order of its side, which then counts as still there. */
export function isPerhaps(
  { section, id, assetId }: UnreadOrder,
  order: VenueOrderRow & Partial<SteamListingRow>,
): boolean {
  if (id !== null) return id === order.venue_order_id;
  // Of what belongs to another game the record keeps no asset id.
  if (assetId !== null) return [assetId, null].includes(order.asset_id);
  return section === 'BUY_ORDERS' || section === order.raw_bucket;
}

/** Whether it names that order, and could be no other. */
export function isSurely({ id, assetId }: UnreadOrder, order: VenueOrderRow): boolean {
  if (id !== null) return id === order.venue_order_id;
  return assetId !== null && assetId === order.asset_id;
}

/** What the last whole walk could not read, and may be new to the record. */
export function unreadOrders(
  record: RecordConnection,
  accountId: string,
  side: OrderSide,
): readonly UnreadOrder[] {
  const noted = checkpoint(record, accountId, SURFACE, side);
  return noted ? JSON.parse(noted.cursor_json) : [];
}

export function noteUnreadOrders(
  record: RecordConnection,
  walk: { accountId: string; side: OrderSide; observationId: number },
  unread: readonly UnreadOrder[],
  known: readonly VenueOrderRow[],
): void {
  const { accountId, side, observationId } = walk;
  const mayBeNew = (one: UnreadOrder) => {
    if ((one.id ?? one.assetId) !== null) return !known.some((order) => isSurely(one, order));
    // Few accounts ever have a listing on hold, and all others would wait for one in vain.
    return one.section !== 'ON_HOLD';
  };
  const cursor = unread.filter(mayBeNew);
  if (cursor.length === 0 && unreadOrders(record, accountId, side).length === 0) return;
  const about = { accountId, surface: SURFACE, scopeId: side, observationId };
  advanceCheckpoint(record, { ...about, cursor, coveredThrough: null, now: record.now() });
}
