import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';

/** One line of an in-game store purchase, as it was when the purchase was admitted. */
export interface StoreLineRow {
  step_id: string;
  account_id: string;
  line_index: number;
  entry_key: string;
  def_index: number;
  quantity: number;
  unit_price_cents: number;
  /** Units of that definition held before: deliveries name no assets, so they are counted. */
  baseline_quantity: number;
  observed_quantity: number;
}

const INSERT = sql`
  INSERT INTO store_line (
    step_id, account_id, line_index, entry_key, def_index, quantity, unit_price_cents,
    baseline_quantity, observed_quantity
  )
  VALUES (
    @step_id, @account_id, @line_index, @entry_key, @def_index, @quantity, @unit_price_cents,
    @baseline_quantity, @observed_quantity
  )
`;

export function insertStoreLine(record: RecordConnection, row: StoreLineRow): void {
  record.statement<[object]>(INSERT).run(row);
}

const LINES = sql`SELECT * FROM store_line WHERE step_id = ? ORDER BY line_index`;

export function storeLines(record: RecordConnection, hopId: string): StoreLineRow[] {
  return record.statement<[string], StoreLineRow>(LINES).all(hopId);
}

const SET_OBSERVED = sql`
  UPDATE store_line SET observed_quantity = ? WHERE step_id = ? AND line_index = ?
`;

export function setObservedQuantity(
  record: RecordConnection,
  hopId: string,
  lineIndex: number,
  quantity: number,
): void {
  record.statement(SET_OBSERVED).run(quantity, hopId, lineIndex);
}
