import { isCurrentRead } from '#engine/db/csfloat/freshness.ts';
import { isFreshWithin } from '#engine/db/reads/age.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import {
  accountRef,
  latestOfRef,
  type Surface,
  type SurfaceRef,
} from '#engine/db/reads/surfaces.ts';
import type { ReadPriority, ReadResult } from '#engine/kernel/context.ts';
import type { CsfloatContext } from './context.ts';

/** A minute less than the checks allow, so that a read outlasts the wait for a rate token. */
export const evidenceMaxAgeMs = 4 * 60_000;

export const listingRef = (id: string): SurfaceRef => ({
  surface: 'csfloat-listing',
  scope: { kind: 'item', id },
});

/** Whether a read may be acted on; one of CSFloat must have been made with the key now in use. */
export function isCurrent(
  { database, now }: CsfloatContext,
  read: ObservationRow | undefined,
  maxAgeMs: number,
): boolean {
  if (read === undefined) return false;
  return read.surface.startsWith('csfloat-')
    ? isCurrentRead(database, read, now(), maxAgeMs)
    : isFreshWithin(read, now(), maxAgeMs);
}

/** The surfaces that must be read again before anything is sent on their word. */
export function staleOf(
  context: CsfloatContext,
  accountId: string,
  surfaces: readonly Surface[],
): SurfaceRef[] {
  return surfaces
    .map(accountRef)
    .filter(
      (ref) => !isCurrent(context, latestOfRef(context.database, accountId, ref), evidenceMaxAgeMs),
    );
}

export function readNow(
  { reads, now }: CsfloatContext,
  accountId: string,
  ref: SurfaceRef,
  priority: ReadPriority,
): Promise<ReadResult> {
  return reads.need(accountId, { ref, startedAfter: now(), priority });
}

/** Ends when the scopes were read, or could not be: the checks that follow tell which. */
export async function readAll(
  context: CsfloatContext,
  accountId: string,
  refs: readonly SurfaceRef[],
  priority: ReadPriority,
): Promise<void> {
  await Promise.all(refs.map((ref) => readNow(context, accountId, ref, priority)));
}

export function readStale(
  context: CsfloatContext,
  accountId: string,
  surfaces: readonly Surface[],
  priority: ReadPriority,
): Promise<void> {
  return readAll(context, accountId, staleOf(context, accountId, surfaces), priority);
}
