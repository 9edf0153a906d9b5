import type { RecordConnection } from '../connection.ts';
import { placeholders, sql } from '../sql.ts';

/** What can move under a page of the window. Surfaces have hyphens, these have underscores. */
type RevisionName =
  | 'work'
  | 'command_member'
  | 'item'
  | 'storage_unit'
  | 'event'
  | 'economic_event'
  | 'venue_order'
  | 'trade_offer'
  | 'executed_trade'
  | 'market_history'
  | 'market_history_time'
  | 'marketplace';

const TOUCH = sql`
  INSERT INTO surface_state (account_id, surface, revision) VALUES (?, ?, 1)
  ON CONFLICT (account_id, surface, scope_id) DO UPDATE SET revision = revision + 1
`;

/** Makes open pages over these rows stale. Belongs into the transaction that changes the rows. */
export function touch(record: RecordConnection, accountId: string, name: RevisionName): void {
  record.statement(TOUCH).run(accountId, name);
}

interface RevisionMark {
  account_id: string;
  surface: RevisionName;
  revision: number;
}

export function revisionMarks(
  record: RecordConnection,
  accountIds: readonly string[],
): RevisionMark[] {
  return record
    .statement<string[], RevisionMark>(sql`
      SELECT account_id, surface, revision FROM surface_state
      WHERE revision > 0 AND account_id IN (${placeholders(accountIds.length)})
      ORDER BY account_id, surface
    `)
    .all(...accountIds);
}
