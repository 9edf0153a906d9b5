import type { RecordConnection } from '#engine/db/connection.ts';
import { FRESH_MS, isFreshWithin } from '#engine/db/reads/age.ts';
import {
  latestCompleteObservation,
  latestObservation,
  type ObservationRow,
} from '#engine/db/reads/observations.ts';
import { connection, usableConnection } from './connections.ts';

/** How a look at the open trades ends that has yet to learn what some of them are about. */
export const TRADES_STILL_READ = 'CSFloat open trades are still being read';

/** Whether the desk goes on reading them by itself. */
export function areTradesStillRead(record: RecordConnection, accountId: string): boolean {
  return latestObservation(record, accountId, 'csfloat-trades')?.error === TRADES_STILL_READ;
}

/**
 * A stall that is away or private shows nothing. Until the desk has once seen it open, anything may stand in
 * it, and its reads name no total.
 */
export function isStallUnseen(record: RecordConnection, accountId: string): boolean {
  const read = latestCompleteObservation(record, accountId, 'csfloat-stall');
  return read === undefined || read.total_expected === null;
}

/** Whether a read is whole, young enough, and was made with the key now in use. */
export function isCurrentRead(
  record: RecordConnection,
  read: ObservationRow,
  now: string,
  maxAgeMs: number,
): boolean {
  const isOfThisKey = read.generation === connection(record, read.account_id)?.generation;
  return isOfThisKey && isFreshWithin(read, now, maxAgeMs);
}

export function isOfEarlierKey(
  record: RecordConnection,
  { account_id, surface, generation }: ObservationRow,
): boolean {
  if (!surface.startsWith('csfloat-') || generation === null) return false;
  return generation !== connection(record, account_id)?.generation;
}

/** The latest read of the surface, when it can be acted on. */
export function fresh(
  record: RecordConnection,
  accountId: string,
  surface: string,
  now: string,
): ObservationRow | null {
  return usable(record, latestObservation(record, accountId, surface), accountId, now, FRESH_MS);
}

/** The same of the latest whole read, whatever failed since. */
export function freshComplete(
  record: RecordConnection,
  accountId: string,
  surface: string,
  now: string,
  maxAgeMs: number,
): ObservationRow | null {
  const latest = latestCompleteObservation(record, accountId, surface);
  return usable(record, latest, accountId, now, maxAgeMs);
}

function usable(
  record: RecordConnection,
  read: ObservationRow | undefined,
  accountId: string,
  now: string,
  maxAgeMs: number,
): ObservationRow | null {
  const isUsable = usableConnection(record, accountId) !== undefined;
  return read && isUsable && isCurrentRead(record, read, now, maxAgeMs) ? read : null;
}
