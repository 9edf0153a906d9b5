import type { RecordConnection } from '#engine/db/connection.ts';
import type { ItemRow } from '#engine/db/holdings/items.ts';
import { storageUnit, unitsNotSeenInto } from '#engine/db/holdings/storage-units.ts';
import {
  latestOfRef,
  mainInventoryRef,
  type SurfaceRef,
  storageUnitsRef,
} from '#engine/db/reads/surfaces.ts';
import { casketRef } from './evidence.ts';

/**
 * The looks without which nobody can say that a missing item is gone: into the inventory, at the list
 * of storage units, into the one that a move is about, if any, and into every other that holds something nobody has seen. Of an
 * item that went into a storage unit the game tells only that it left.
 */
export function looksForMissing(
  record: RecordConnection,
  { account_id: accountId, location_obs: missedBy }: ItemRow,
  casketId?: string,
): SurfaceRef[] {
  const isStanding =
    casketId !== undefined && storageUnit(record, accountId, casketId)?.state !== 'DISABLED';
  const places = [mainInventoryRef, storageUnitsRef, ...(isStanding ? [casketRef(casketId)] : [])];
  const near = places.filter((ref) => {
    const look = latestOfRef(record, accountId, ref);
    return look?.complete !== 1 || look.id < (missedBy ?? 0);
  });
  const others = unitsNotSeenInto(record, accountId, missedBy ?? 0).filter((id) => id !== casketId);
  return [...near, ...others.map(casketRef)];
}
