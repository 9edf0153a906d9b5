import type { RecordConnection } from '#engine/db/connection.ts';
import { liveSellSql } from '#engine/db/orders/orders.ts';
import { marketplaceProtection } from '#engine/db/protection.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';

const ON_STEAM = sql`
  FROM venue_order AS steam
  WHERE steam.account_id = @accountId AND steam.venue = 'steam' AND ${liveSellSql(sql`steam`)}
`;

const OFFERED = sql`
  SELECT o.venue_order_id AS listingId, item.location IS 'MISSING' AS isItemGone
  FROM venue_order AS o INDEXED BY order_state_page
  LEFT JOIN item ON item.account_id = o.account_id AND item.local_id = o.local_id
  WHERE o.account_id = @accountId AND o.state = 'OPEN' AND o.venue = 'csfloat' AND o.side = 'SELL'
    AND (
      item.location IS 'MISSING'
      OR (@preventDuplicates AND o.local_id IN (SELECT steam.local_id ${ON_STEAM}))
      OR (@preventDuplicates AND o.asset_id IN (SELECT steam.asset_id ${ON_STEAM}))
    )
`;

interface WrongOffer {
  listingId: string;
  isItemGone: 0 | 1;
}

const OPEN_CONFLICT = sql`
  INSERT INTO venue_conflict (account_id, conflict_key, reason, observed_at) VALUES (?, ?, ?, ?)
  ON CONFLICT (account_id, conflict_key) DO UPDATE SET
    reason = excluded.reason, resolved_at = NULL
`;

const RESOLVE_OTHERS = sql`
  UPDATE venue_conflict SET resolved_at = ?
  WHERE account_id = ? AND resolved_at IS NULL AND conflict_key GLOB 'duplicate:*'
    AND conflict_key NOT IN (SELECT 'duplicate:' || value FROM json_each(?))
`;

/**
 * Keeps a conflict open for each listing on CSFloat whose item is for sale on Steam as well, or has
 * left: sold there, it is still promised here.
 */
export function observeConflicts(record: RecordConnection, accountId: string, now: string): void {
  record.transaction(() => {
    const preventDuplicates = marketplaceProtection(record).preventDuplicates ? 1 : 0;
    const wrong = record
      .statement<[object], WrongOffer>(OFFERED)
      .all({ accountId, preventDuplicates });
    for (const { listingId, isItemGone } of wrong) {
      const reason = isItemGone
        ? `Item is gone, and CSFloat still offers it (${listingId})`
        : `Item advertised on Steam and CSFloat (${listingId})`;
      record.statement(OPEN_CONFLICT).run(accountId, `duplicate:${listingId}`, reason, now);
    }
    const areBothWhole = ['csfloat-stall', 'steam-market'].every(
      (surface) => latestObservation(record, accountId, surface)?.complete === 1,
    );
    const wrongIds = JSON.stringify(wrong.map(({ listingId }) => listingId));
    if (areBothWhole) record.statement(RESOLVE_OTHERS).run(now, accountId, wrongIds);
  });
}
