import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';

// While a request is out, its answer is still to find the member under the old name.
const KNOWN_BY_NOW = sql`
  SELECT DISTINCT hop.local_id AS listingId, listing.local_id AS localId
  FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN venue_order AS listing INDEXED BY order_venue_id
    ON listing.account_id = hop.account_id AND listing.venue = 'steam'
      AND listing.venue_order_id = hop.local_id AND listing.local_id IS NOT NULL
  WHERE hop.account_id = ? AND hop.state IN ${openStepStatesSql} AND NOT EXISTS (
    SELECT 1 FROM action WHERE action.id = hop.action_id AND action.state = 'RUNNING'
  )
`;

const RENAMES = [
  sql`UPDATE work_step SET local_id = @localId WHERE account_id = @accountId AND local_id = @listingId`,
  sql`
    UPDATE OR IGNORE command_member SET local_id = @localId
    WHERE account_id = @accountId AND local_id = @listingId
  `,
  sql`
    UPDATE action SET target_id = @localId, resource_key = 'item:' || @localId
    WHERE account_id = @accountId AND resource_key = 'item:' || @listingId
  `,
];

/**
 * Open work on what only the market had shown goes by the number of its listing. Once the item itself is known,
 * a later wish for it would not meet that work, so it is told by the item from then on.
 */
export function nameItemsOfWork(record: RecordConnection, accountId: string): void {
  const known = record
    .statement<[string], { listingId: string; localId: string }>(KNOWN_BY_NOW)
    .all(accountId);
  for (const names of known) {
    for (const rename of RENAMES) record.statement<[object]>(rename).run({ accountId, ...names });
  }
  if (known.length > 0) touch(record, accountId, 'work');
}
