import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/** What only the hop that sends a transfer has. */
export interface TransferDetailRow {
  step_id: string;
  /** The sending account. */
  account_id: string;
  destination_account_id: string;
  /** What the destination held before. */
  destination_baseline_json: string;
  accepted_at: string | null;
  accepted_obs: number | null;
  /** The two walks that proved delivery. */
  completed_source_obs: number | null;
  completed_destination_obs: number | null;
}

const INSERT = sql`
  INSERT INTO transfer_detail (
    step_id, account_id, destination_account_id, destination_baseline_json, accepted_at,
    accepted_obs, completed_source_obs, completed_destination_obs
  )
  VALUES (
    @step_id, @account_id, @destination_account_id, @destination_baseline_json, @accepted_at,
    @accepted_obs, @completed_source_obs, @completed_destination_obs
  )
`;

export function insertTransferDetail(record: RecordConnection, row: TransferDetailRow): void {
  record.statement<[object]>(INSERT).run(row);
}

const DETAIL = sql`SELECT * FROM transfer_detail WHERE step_id = ?`;

export function transferDetail(
  record: RecordConnection,
  hopId: string,
): TransferDetailRow | undefined {
  return record.statement<[string], TransferDetailRow>(DETAIL).get(hopId);
}

type TransferDetailChanges = Partial<
  Omit<TransferDetailRow, 'step_id' | 'account_id' | 'destination_account_id'>
>;

const ASSIGNMENTS: Record<keyof TransferDetailChanges, Sql> = {
  destination_baseline_json: sql`destination_baseline_json = ?`,
  accepted_at: sql`accepted_at = ?`,
  accepted_obs: sql`accepted_obs = ?`,
  completed_source_obs: sql`completed_source_obs = ?`,
  completed_destination_obs: sql`completed_destination_obs = ?`,
};

/** Sets the named columns and no others. */
export function updateTransferDetail(
  record: RecordConnection,
  hopId: string,
  fields: TransferDetailChanges,
): void {
  const columns = Object.keys(fields) as (keyof TransferDetailChanges)[];
  if (columns.length === 0) return;
  const assignments = columns
    .map((column) => ASSIGNMENTS[column])
    .reduce((text, assignment) => sql`${text}, ${assignment}`);
  record
    .statement(sql`UPDATE transfer_detail SET ${assignments} WHERE step_id = ?`)
    .run(...columns.map((column) => fields[column] ?? null), hopId);
}
