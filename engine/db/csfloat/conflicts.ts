import type { RecordConnection } from '#engine/db/connection.ts';
import { liveSellSql } from '#engine/db/orders/orders.ts';
import { marketplaceProtection } from '#engine/db/protection.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';

const ON_STEAM = sql`
  FROM venue_order AS steam
  WHERE steam.account_id = @accountId AND steam.venue = 'steam' AND ${liveSellSql(sql`steam`)}
`;

const DUPLICATES = sql`
  SELECT o.venue_order_id FROM venue_order AS o INDEXED BY order_state_page
  WHERE o.account_id = @accountId AND o.state = 'OPEN' AND o.venue = 'csfloat' AND o.side = 'SELL'
    AND (
      EXISTS (SELECT 1 ${ON_STEAM} AND steam.local_id = o.local_id)
      OR EXISTS (SELECT 1 ${ON_STEAM} AND steam.asset_id = o.asset_id)
    )
`;

const OPEN_CONFLICT = sql`
  INSERT INTO venue_conflict (account_id, conflict_key, reason, observed_at) VALUES (?, ?, ?, ?)
  ON CONFLICT (account_id, conflict_key) DO UPDATE SET resolved_at = NULL
`;

const RESOLVE_OTHERS = sql`
  UPDATE venue_conflict SET resolved_at = ?
  WHERE account_id = ? AND resolved_at IS NULL AND conflict_key GLOB 'duplicate:*'
    AND conflict_key NOT IN (SELECT 'duplicate:' || value FROM json_each(?))
`;

/** Keeps a conflict open for each item that is for sale on Steam and on CSFloat at once. */
export function observeConflicts(record: RecordConnection, accountId: string, now: string): void {
  record.transaction(() => {
    const listingIds = record.statement<[object], string>(DUPLICATES).pluck().all({ accountId });
    for (const id of marketplaceProtection(record).preventDuplicates ? listingIds : []) {
      const reason = `Item advertised on Steam and CSFloat (${id})`;
      record.statement(OPEN_CONFLICT).run(accountId, `duplicate:${id}`, reason, now);
    }
    const areBothWhole = ['csfloat-stall', 'steam-market'].every(
      (surface) => latestObservation(record, accountId, surface)?.complete === 1,
    );
    if (areBothWhole)
      record.statement(RESOLVE_OTHERS).run(now, accountId, JSON.stringify(listingIds));
  });
}
