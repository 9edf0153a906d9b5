import type { RecordConnection } from '../connection.ts';
import { touch } from '../reads/revisions.ts';
import type { StorageUnitState } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';

export interface StorageUnitRow {
  account_id: string;
  casket_id: string;
  label: string | null;
  contains_count: number;
  contents_obs: number | null;
  state: StorageUnitState;
  label_obs: number | null;
}

const STORAGE_UNIT = sql`SELECT * FROM storage_unit WHERE account_id = ? AND casket_id = ?`;

export function storageUnit(
  record: RecordConnection,
  accountId: string,
  casketId: string,
): StorageUnitRow | undefined {
  return record.statement<[string, string], StorageUnitRow>(STORAGE_UNIT).get(accountId, casketId);
}

const PRESENT = sql`
  SELECT casket_id FROM storage_unit WHERE account_id = ? AND state <> 'DISABLED'
  ORDER BY casket_id
`;

/** The account's storage units, less those that are gone. */
export function storageUnitIds(record: RecordConnection, accountId: string): string[] {
  return record.statement<[string], string>(PRESENT).pluck().all(accountId);
}

const LABELLED = sql`
  SELECT * FROM storage_unit WHERE account_id = ? AND label = ? AND state <> 'DISABLED'
  ORDER BY label_obs DESC LIMIT 1
`;

/** The storage unit that was last seen with that name. */
export function storageUnitLabelled(
  record: RecordConnection,
  accountId: string,
  label: string,
): StorageUnitRow | undefined {
  return record.statement<[string, string], StorageUnitRow>(LABELLED).get(accountId, label);
}

const LISTED = sql`
  INSERT INTO storage_unit (account_id, casket_id, label, contains_count, label_obs, state)
  VALUES (?, ?, ?, ?, ?, 'ACTIVE')
  ON CONFLICT (account_id, casket_id) DO UPDATE SET
    label = excluded.label, contains_count = excluded.contains_count, label_obs = excluded.label_obs,
    state = IIF(state = 'DISABLED', excluded.state, state)
`;

/** A storage unit from outside: as the game lists it, or tells that it has changed. */
interface SeenUnit {
  casketId: string;
  label: string | null;
  containsCount: number;
}

/** Stores a storage unit as a read showed it, also one that was never seen before. */
export function storeUnit(
  record: RecordConnection,
  accountId: string,
  { casketId, label, containsCount }: SeenUnit,
  observationId: number,
): void {
  record.transaction(() => {
    record.statement(LISTED).run(accountId, casketId, label, containsCount, observationId);
    touch(record, accountId, 'storage_unit');
  });
}

const GONE = sql`
  UPDATE storage_unit SET state = 'DISABLED', contains_count = 0
  WHERE account_id = @accountId AND state <> 'DISABLED'
    AND casket_id NOT IN (SELECT value FROM json_each(@shown))
`;

/** Stores what a look at the whole list showed. A storage unit that it did not show is gone. */
export function storeListedUnits(
  record: RecordConnection,
  accountId: string,
  units: readonly SeenUnit[],
  observationId: number,
): void {
  record.transaction(() => {
    for (const unit of units) storeUnit(record, accountId, unit, observationId);
    const shown = JSON.stringify(units.map(({ casketId }) => casketId));
    record.statement<[object]>(GONE).run({ accountId, shown });
    touch(record, accountId, 'storage_unit');
  });
}

// What one hand took out and another put in leaves the count as it was.
const NOT_SEEN_INTO = sql`
  SELECT unit.casket_id FROM storage_unit AS unit
  LEFT JOIN observation AS look ON look.id = unit.contents_obs
  WHERE unit.account_id = @accountId AND unit.state <> 'DISABLED' AND unit.contains_count > 0
    AND (look.complete IS NOT 1 OR look.total_expected IS NOT unit.contains_count
      OR (look.id < @since AND unit.contains_count <> (
        SELECT COALESCE(SUM(quantity), 0) FROM item
        WHERE account_id = @accountId AND location = 'CASKET' AND casket_id = unit.casket_id
      )))
`;

/**
 * The storage units that hold something no whole look has shown. An item that went missing by the
 * observation `since` may lie in them.
 */
export function unitsNotSeenInto(
  record: RecordConnection,
  accountId: string,
  since: number,
): string[] {
  return record.statement<[object], string>(NOT_SEEN_INTO).pluck().all({ accountId, since });
}

const LOOKED_INTO = sql`
  UPDATE storage_unit SET
    contains_count = @count, contents_obs = @observationId, state = IIF(@isFull, 'FULL', state)
  WHERE account_id = @accountId AND casket_id = @casketId
`;

/** Notes that a storage unit was looked into, and how much it holds. */
export function setStorageUnitContents(
  record: RecordConnection,
  accountId: string,
  casketId: string,
  count: number,
  isFull: boolean,
  observationId: number,
): void {
  record.transaction(() => {
    record
      .statement(LOOKED_INTO)
      .run({ accountId, casketId, count, isFull: isFull ? 1 : 0, observationId });
    touch(record, accountId, 'storage_unit');
  });
}
