import { sql } from '#engine/db/sql.ts';
import { firstSeenAtSql, lastSeenSql } from '../seen.ts';

/** What the record says of a buy order on either venue. */
export const placedColumns = sql`
  placed.account_id AS accountId,
  placed.venue_order_id AS buyOrderId,
  placed.hash_name AS hashName,
  placed.price_cents AS priceCents,
  placed.quantity AS quantity,
  placed.filled AS filled,
  (SELECT command_id FROM work_step WHERE action_id = placed.action_id) AS commandId,
  placed.state AS state,
  placed.ended_at AS endedAt,
  ${firstSeenAtSql(sql`placed`)} AS firstSeenAt,
  ${lastSeenSql(sql`placed`)}
`;

/** The orders with the row numbers that are bound as a list. */
export const placedOrders = sql`
  json_each(?) AS asked CROSS JOIN venue_order AS placed ON placed.rowid = asked.value
`;
