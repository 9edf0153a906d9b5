import type { RecordConnection } from '../connection.ts';
import { touch } from '../reads/revisions.ts';
import type { ItemLocation } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';
import type { ItemRow } from './items.ts';

const FREE_UNITS = sql`
  SELECT * FROM item INDEXED BY item_group
  WHERE account_id = ? AND group_key = ? AND location = ? AND reserved_command IS NULL
    AND casket_id IS ? AND asset_id IS NOT NULL
  ORDER BY asset_id
`;

const CLAIM = sql`
  UPDATE item SET reserved_command = ?
  WHERE account_id = ? AND local_id = ? AND reserved_command IS NULL
`;

/** Claims that many units of a group for a command, or none of them. */
export function allocateUnits(
  record: RecordConnection,
  accountId: string,
  groupKey: string,
  location: ItemLocation,
  casketId: string | null,
  quantity: number,
  commandId: string,
  excluded: readonly string[] = [],
): ItemRow[] {
  const spared = new Set(excluded);
  return record.transaction(() => {
    const taken: ItemRow[] = [];
    let wanted = quantity;
    const free = record
      .statement<[string, string, string, string | null], ItemRow>(FREE_UNITS)
      .all(accountId, groupKey, location, casketId);
    for (const unit of free) {
      if (wanted <= 0) break;
      // A stack moves whole or not at all.
      if (unit.quantity > wanted || spared.has(unit.asset_id ?? '')) continue;
      taken.push({ ...unit, reserved_command: commandId });
      wanted -= unit.quantity;
    }
    if (wanted > 0) {
      throw new Error(`Not enough unreserved quantity on ${groupKey} (need ${quantity})`);
    }
    for (const unit of taken) record.statement(CLAIM).run(commandId, accountId, unit.local_id);
    if (taken.length > 0) touch(record, accountId, 'item');
    return taken;
  });
}

const RELEASE = sql`
  UPDATE item SET reserved_command = NULL
  WHERE account_id = ? AND local_id = ? AND reserved_command = ?
`;

export function releaseUnit(
  record: RecordConnection,
  accountId: string,
  localId: string,
  commandId: string,
): void {
  record.transaction(() => {
    record.statement(RELEASE).run(accountId, localId, commandId);
    touch(record, accountId, 'item');
  });
}

const RELEASE_SETTLED_LISTINGS = sql`
  UPDATE item SET reserved_command = NULL
  WHERE account_id = ? AND reserved_command IS NOT NULL AND EXISTS (
    SELECT 1 FROM work_step AS hop JOIN action ON action.id = hop.action_id
    WHERE hop.command_id = item.reserved_command
      AND action.kind = 'CREATE_SELL_LISTING' AND action.target_id = item.local_id
      AND action.state IN ('DONE', 'FAILED')
  )
`;

/** Frees the units whose listing has been decided: from then on the order itself holds them. */
export function releaseSettledListingReservations(
  record: RecordConnection,
  accountId: string,
): void {
  record.transaction(() => {
    const { changes } = record.statement(RELEASE_SETTLED_LISTINGS).run(accountId);
    if (changes > 0) touch(record, accountId, 'item');
  });
}
