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
