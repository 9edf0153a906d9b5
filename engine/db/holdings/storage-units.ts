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

const LABEL = sql`
  UPDATE storage_unit SET label = ?, label_obs = ? WHERE account_id = ? AND casket_id = ?
`;

export function setStorageUnitLabel(
  record: RecordConnection,
  accountId: string,
  casketId: string,
  label: string | null,
  observationId: number,
): void {
  record.transaction(() => {
    record.statement(LABEL).run(label, observationId, accountId, casketId);
    touch(record, accountId, 'storage_unit');
  });
}

const LISTED = sql`
  INSERT INTO storage_unit (account_id, casket_id, label, contains_count, label_obs, state)
  VALUES (?, ?, ?, ?, ?, 'ACTIVE')
  ON CONFLICT (account_id, casket_id) DO UPDATE SET
    label = excluded.label, contains_count = excluded.contains_count, label_obs = excluded.label_obs
`;

/** Stores the storage units that a look at the whole list showed. Others stay as they are. */
export function storeListedUnits(
  record: RecordConnection,
  accountId: string,
  units: readonly { casketId: string; label: string | null; containsCount: number }[],
  observationId: number,
): void {
  record.transaction(() => {
    for (const { casketId, label, containsCount } of units) {
      record.statement(LISTED).run(accountId, casketId, label, containsCount, observationId);
    }
    touch(record, accountId, 'storage_unit');
  });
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
