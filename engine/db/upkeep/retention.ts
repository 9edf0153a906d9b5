import type { RecordConnection } from '#engine/db/connection.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { sql } from '#engine/db/sql.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import { citations, deleteUnchecked, nameSql } from './deletions.ts';

const RETENTION_DAYS = 90;
const DAY_MS = 86_400_000;

export interface RetentionSweep {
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

// Freshness is judged by the latest read of a scope, so that one stays however old it is.
const OUTDATED = sql`
  account_id = @accountId AND started_at < @cutoff
  AND id NOT IN (
    SELECT MAX(id) FROM observation WHERE account_id = @accountId
    GROUP BY surface, scope_kind, scope_id
  )
`;

const ANY_OUTDATED = sql`SELECT 1 FROM observation WHERE ${OUTDATED} LIMIT 1`;

/** Deletes an account's reads that are old, surpassed and proof of nothing. */
function sweep(
  record: RecordConnection,
  accountId: string,
  now: string,
  days = RETENTION_DAYS,
): RetentionSweep {
  if (record.raw.inTransaction) {
    throw new Error('A retention sweep cannot run inside another transaction');
  }
  const cutoff = new Date(Date.parse(now) - days * DAY_MS).toISOString();
  const scope = { accountId, cutoff };
  // Looking for citations reads the whole record, so look only when there is something to delete.
  if (record.statement<[object]>(ANY_OUTDATED).get(scope) === undefined) {
    return { accountId, cutoff, deleted: 0 };
  }
  const cited = citations(record)
    .map(({ table, column }) => {
      const name = nameSql(column);
      return sql`SELECT ${name} FROM ${nameSql(table)} WHERE ${name} IS NOT NULL`;
    })
    .reduce((all, one) => sql`${all} UNION ALL ${one}`);
  const deleted = deleteUnchecked(
    record,
    () => {
      const { changes } = record
        .statement<[object]>(
          sql`DELETE FROM observation WHERE ${OUTDATED} AND id NOT IN (${cited})`,
        )
        .run(scope);
      if (changes > 0) {
        const payload = { deleted: changes, cutoff, retentionDays: days };
        addEvent(record, accountId, 'retention-swept', payload, now);
      }
      return changes;
    },
    (dangling) => new RetentionError(dangling),
  );
  return { accountId, cutoff, deleted };
}

export class RetentionSweeper extends RecordStore {
  readonly sweep = on(this.record, sweep);
}
