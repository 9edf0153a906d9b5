import type { RecordConnection } from '#engine/db/connection.ts';
import { marketplaceProtection } from '#engine/db/protection.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import type { CsfloatOverview } from '#shared/answers/csfloat.ts';

const SURFACES = ['csfloat-stall', 'csfloat-trades', 'csfloat-inventory', 'csfloat-buy-orders'];

const OPEN_CONFLICTS = sql`
  SELECT reason, observed_at AS observedAt FROM venue_conflict
  WHERE account_id = ? AND resolved_at IS NULL
  ORDER BY observed_at, conflict_key LIMIT 100
`;

export function csfloatOverview(record: RecordConnection, accountId: string): CsfloatOverview {
  return {
    accountId,
    policy: marketplaceProtection(record),
    observations: SURFACES.map((surface) => {
      const latest = latestObservation(record, accountId, surface);
      return {
        surface,
        observedAt: latest?.finished_at ?? null,
        complete: latest?.complete === 1,
        reason: latest?.error ?? null,
      };
    }),
    conflicts: record
      .statement<[string], CsfloatOverview['conflicts'][number]>(OPEN_CONFLICTS)
      .all(accountId),
  };
}

const OPERATION_ACCOUNT = sql`
  SELECT hop.account_id FROM work_step AS hop JOIN command ON command.id = hop.command_id
  WHERE (hop.command_id = @operationId OR hop.id = @operationId)
    AND command.kind GLOB 'CSFLOAT_*'
  LIMIT 1
`;

/** Whose work on CSFloat an operation is, by the id of its command or of one of its hops. */
export function deliveryAccountOf(record: RecordConnection, operationId: string): string | null {
  const accountId = record
    .statement<[object], string>(OPERATION_ACCOUNT)
    .pluck()
    .get({ operationId });
  return accountId ?? null;
}
