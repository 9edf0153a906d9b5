import type { RecordConnection } from '#engine/db/connection.ts';
import { connection } from '#engine/db/csfloat/connections.ts';
import { latestObservation } from '#engine/db/reads/observations.ts';
import type { Surface } from '#engine/db/reads/surfaces.ts';
import type { VenueCoverage } from '#shared/answers/listings.ts';

/** When the surface was last read, and whether that read was whole. */
export function lastRead(
  record: RecordConnection,
  accountId: string,
  surface: Surface,
): { observedAt: string | null; complete: 0 | 1 } {
  const latest = latestObservation(record, accountId, surface);
  return { observedAt: latest?.finished_at ?? null, complete: latest?.complete ?? 0 };
}

/** The same with what went wrong, as a list names it that tells of several surfaces. */
export function readOutcome<Name extends Surface>(
  record: RecordConnection,
  accountId: string,
  surface: Name,
): {
  accountId: string;
  surface: Name;
  observedAt: string | null;
  complete: 0 | 1;
  error: string | null;
} {
  const error = latestObservation(record, accountId, surface)?.error ?? null;
  return { accountId, surface, ...lastRead(record, accountId, surface), error };
}

/** The same of both venues; of CSFloat only for accounts that have to do with it. */
export function venueCoverage(
  record: RecordConnection,
  accounts: readonly string[],
  csfloatSurface: Surface,
): VenueCoverage[] {
  return accounts.flatMap((accountId): VenueCoverage[] => {
    const steam = lastRead(record, accountId, 'steam-market');
    const csfloat = lastRead(record, accountId, csfloatSurface);
    const knowsCsfloat = csfloat.observedAt !== null || connection(record, accountId) !== undefined;
    return [
      { accountId, venue: 'STEAM', ...steam },
      ...(knowsCsfloat ? [{ accountId, venue: 'CSFLOAT' as const, ...csfloat }] : []),
    ];
  });
}
