import type { RecordConnection } from '../connection.ts';
import { sql } from '../sql.ts';

interface CheckpointRow {
  account_id: string;
  surface: string;
  scope_id: string;
  cursor_json: string;
  covered_through: string | null;
  observation_id: number | null;
  updated_at: string | null;
}

const CHECKPOINT = sql`
  SELECT account_id, surface, scope_id, cursor_json, covered_through, observation_id, updated_at
  FROM surface_state
  WHERE account_id = ? AND surface = ? AND scope_id = ? AND cursor_json IS NOT NULL
`;

/** How far a paged walk of the surface has come, when one was ever under way. */
export function checkpoint(
  record: RecordConnection,
  accountId: string,
  surface: string,
  scopeId = '',
): CheckpointRow | undefined {
  return record
    .statement<[string, string, string], CheckpointRow>(CHECKPOINT)
    .get(accountId, surface, scopeId);
}

const ADVANCE_CHECKPOINT = sql`
  INSERT INTO surface_state (
    account_id, surface, scope_id, cursor_json, covered_through, observation_id, updated_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (account_id, surface, scope_id) DO UPDATE SET
    cursor_json = excluded.cursor_json,
    covered_through = excluded.covered_through,
    observation_id = excluded.observation_id,
    updated_at = excluded.updated_at
`;

/**
 * Belongs into the transaction that stores what the walk read, so that a walk never claims rows
 * that were lost.
 */
export function advanceCheckpoint(
  record: RecordConnection,
  input: {
    accountId: string;
    surface: string;
    scopeId?: string;
    cursor: object;
    coveredThrough: string | null;
    observationId: number | null;
    now: string;
  },
): void {
  record
    .statement(ADVANCE_CHECKPOINT)
    .run(
      input.accountId,
      input.surface,
      input.scopeId ?? '',
      JSON.stringify(input.cursor),
      input.coveredThrough,
      input.observationId,
      input.now,
    );
}
