/*
 * Moves four old tables into two new ones: evidence about assets into `asset_evidence`, and
 * checkpoints and read counters into `surface_state`. Each move runs an INSERT from a SELECT,
 * compares the row counts, and only then drops the old table. An old table that does not exist is
 * skipped. A count that differs throws, and undoing the partial work is left to the caller's
 * transaction.
 */
import type { Database } from 'better-sqlite3';
import { tableExists } from '../tables.ts';

/**
 * The old table knew a single observation per row, so it serves as both the first and the last
 * sighting.
 */
const COMMUNITY = `
  INSERT INTO asset_evidence (
    account_id, asset_id, source, tradable, marketable, quantity, name, class_id, instance_id,
    first_seen_obs, last_seen_obs
  )
  SELECT account_id, asset_id, 'community', tradable, marketable, quantity, name, class_id,
    instance_id, observation_id, observation_id
  FROM trade_inventory_item
`;

/**
 * `json_extract` gives 1 for a JSON true and 0 for false, so `eligible` becomes 1 or 0. It stays
 * null when the item has no `tradable`.
 */
const CSFLOAT = `
  INSERT INTO asset_evidence (
    account_id, asset_id, source, eligible, detail_json, first_seen_obs, last_seen_obs
  )
  SELECT account_id, asset_id, 'csfloat',
    IIF(json_extract(item_json, '$.tradable') IS NULL, NULL,
      json_extract(item_json, '$.tradable') = 1),
    item_json, observation_id, observation_id
  FROM csfloat_inventory
`;

/** Moves what other sources than the game said of an asset into one table. */
export function convertAssetEvidence(raw: Database): void {
  for (const [table, source, move] of [
    ['trade_inventory_item', 'community', COMMUNITY],
    ['csfloat_inventory', 'csfloat', CSFLOAT],
  ] as const) {
    if (!tableExists(raw, table)) continue;
    raw.exec(move);
    // Both sources share one table, so the count is narrowed to the source just moved. Without
    // that, the second move would also count the rows of the first.
    requireSameCount(
      raw,
      { rows: `asset_evidence WHERE source = '${source}'`, called: `${source} evidence rows` },
      { rows: table, called: `rows of ${table}` },
    );
    raw.exec(`DROP TABLE ${table}`);
  }
}

const CHECKPOINTS = `
  INSERT INTO surface_state (
    account_id, surface, scope_id, cursor_json, covered_through, observation_id, updated_at
  )
  SELECT account_id, surface, scope_id, cursor_json, covered_through, observation_id, updated_at
  FROM observation_checkpoint
`;

/**
 * The tail of a FROM clause, used for both the insert and the count, so that the two cannot
 * disagree on which counters matter. Counters at zero or for other surfaces vanish with the old
 * table.
 */
const COUNTERS = `
  read_revision WHERE revision > 0 AND surface IN (
    'work', 'item', 'storage_unit', 'market_history', 'venue_order', 'event', 'command_member',
    'trade_offer', 'executed_trade', 'economic_event', 'marketplace'
  )
`;

/**
 * A counter whose surface already has a row from a checkpoint only sets `revision` there and
 * leaves the cursor alone. The WHERE inside COUNTERS is also needed by the grammar: without one,
 * SQLite would read ON CONFLICT after a SELECT as a join condition.
 */
const REVISIONS = `
  INSERT INTO surface_state (account_id, surface, revision)
  SELECT account_id, surface, revision FROM ${COUNTERS}
  ON CONFLICT (account_id, surface, scope_id) DO UPDATE SET revision = excluded.revision
`;

/** Moves how far walks had come, and what the pages of the window were counted by, into one table. */
export function convertSurfaceState(raw: Database): void {
  // Checkpoints go first. Their insert has no conflict clause, so it would fail on a row that a
  // counter had already made.
  if (tableExists(raw, 'observation_checkpoint')) {
    raw.exec(CHECKPOINTS);
    requireSameCount(
      raw,
      { rows: 'surface_state WHERE cursor_json IS NOT NULL', called: 'coverage rows' },
      { rows: 'observation_checkpoint', called: 'checkpoints' },
    );
    raw.exec('DROP TABLE observation_checkpoint');
  }
  if (tableExists(raw, 'read_revision')) {
    raw.exec(REVISIONS);
    requireSameCount(
      raw,
      { rows: 'surface_state WHERE revision > 0', called: 'revision rows' },
      { rows: COUNTERS, called: 'counters' },
    );
    raw.exec('DROP TABLE read_revision');
  }
}

interface Counted {
  /** What stands after FROM. */
  rows: string;
  /**
   * The words for these rows in the error message.
   */
  called: string;
}

/** An old table goes only when each of its rows has become one new row. */
function requireSameCount(raw: Database, moved: Counted, old: Counted): void {
  // `pluck` makes `get` return the bare number instead of a row object. `rows` is pasted into the
  // SQL, so it must be fixed text from this module.
  const [after, before] = [moved, old].map(({ rows }) =>
    raw.prepare(`SELECT COUNT(*) FROM ${rows}`).pluck().get(),
  );
  if (after !== before) {
    throw new Error(`Migration 29: ${after} ${moved.called} for ${before} ${old.called}`);
  }
}
