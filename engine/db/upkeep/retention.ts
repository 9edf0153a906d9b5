import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import { citations, nameSql, withoutForeignKeys } from './deletions.ts';

const RETENTION_DAYS = 90;
const DAY_MS = 86_400_000;

interface RetentionSweep {
  accountId: string;
  /** Reads that began before this instant could go. */
  cutoff: string;
  deleted: number;
}

export class RetentionError extends Error {
  override readonly name = 'RetentionError';
  readonly dangling: string[];

  constructor(dangling: string[]) {
    super(`The sweep would leave rows pointing at a deleted observation: ${dangling.join(', ')}`);
    this.dangling = dangling;
  }
}

// Freshness is judged by the latest read of a scope, so that one stays however old it is. All of
// them are found in one pass: looking for a newer read row by row would, for a surface that is no
// longer read, go through every later read of the account each time.
const OUTDATED = sql`
  SELECT id FROM observation
  WHERE account_id = @accountId AND started_at < @cutoff AND id NOT IN (
    SELECT MAX(id) FROM observation WHERE account_id = @accountId
    GROUP BY surface, scope_kind, scope_id
  )
`;

/** Deletes an account's reads that are old, surpassed and proof of nothing. */
function sweep(record: RecordConnection, accountId: string, now: string): RetentionSweep {
  if (record.raw.inTransaction) {
    throw new Error('A retention sweep cannot run inside another transaction');
  }
  const cutoff = later(now, -RETENTION_DAYS * DAY_MS);
  const outdated = record.statement<[object], number>(OUTDATED).pluck().all({ accountId, cutoff });
  // Looking for citations reads the whole record, so look only when there is something to delete.
  if (outdated.length === 0) return { accountId, cutoff, deleted: 0 };
  const deleted = withoutForeignKeys(record, RetentionError, () => {
    const { changes } = record.statement(deleteUncited(record)).run(JSON.stringify(outdated));
    if (changes > 0) {
      const payload = { deleted: changes, cutoff, retentionDays: RETENTION_DAYS };
      addEvent(record, accountId, 'retention-swept', payload, now);
    }
    return changes;
  });
  return { accountId, cutoff, deleted };
}

/** Spares every read that any declared citation names, in rows of whichever account. */
function deleteUncited(record: RecordConnection): Sql {
  const cited = citations(record)
    .map(({ table, column }) => {
      const read = nameSql(column);
      return sql`SELECT ${read} FROM ${nameSql(table)} WHERE ${read} IN (SELECT id FROM outdated)`;
    })
    .reduce((all, one) => sql`${all} UNION ALL ${one}`);
  return sql`
    WITH outdated AS MATERIALIZED (SELECT value AS id FROM json_each(?))
    DELETE FROM observation WHERE id IN (SELECT id FROM outdated) AND id NOT IN (${cited})
  `;
}

export class RetentionSweeper extends RecordStore {
  readonly sweep = on(this.record, sweep);
}
