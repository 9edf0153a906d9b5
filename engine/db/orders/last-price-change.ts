import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { VenueOrderRow } from './orders.ts';

// In these pieces of SQL `listing` is the order.

/** When a hop of that kind last ended well for the listing. */
export const lastDoneSql = (hopKind: Sql): Sql => sql`(
  SELECT MAX(updated_at) FROM work_step INDEXED BY work_step_target
  WHERE account_id = listing.account_id AND kind = ${hopKind}
    AND target_id = listing.venue_order_id AND state = 'DONE'
)`;

// A price also changes by listing the item again.
const LISTED_AGAIN_AT = sql`(
  SELECT action.created_at
  FROM action JOIN work_step ON work_step.id = action.step_id
  JOIN command ON command.id = work_step.command_id
  WHERE action.id = listing.action_id AND command.kind = 'RELIST'
)`;

export const lastSteamPriceChangeSql = sql`NULLIF(MAX(
  COALESCE(${LISTED_AGAIN_AT}, ''), COALESCE(${lastDoneSql(sql`'EDIT_PRICE'`)}, '')
), '')`;

const LAST_CHANGE = sql`
  SELECT ${lastSteamPriceChangeSql} FROM venue_order AS listing
  WHERE listing.account_id = ? AND listing.order_id = ?
`;

/** Null for a listing that still has its first price. */
export function lastSteamPriceChangeAt(
  record: RecordConnection,
  { account_id, order_id }: VenueOrderRow,
): string | null {
  const query = record.statement<[string, string], string | null>(LAST_CHANGE);
  return query.pluck().get(account_id, order_id) ?? null;
}
