import type { Database } from 'better-sqlite3';
import { tableExists } from '../tables.ts';

const COMMUNITY = `
  INSERT INTO asset_evidence (
    account_id, asset_id, source, tradable, marketable, quantity, name, class_id, instance_id,
    first_seen_obs, last_seen_obs
  )
  SELECT account_id, asset_id, 'community', tradable, marketable, quantity, name, class_id,
    instance_id, observation_id, observation_id
  FROM trade_inventory_item
`;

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
  for (const [table, move] of [
    ['trade_inventory_item', COMMUNITY],
    ['csfloat_inventory', CSFLOAT],
  ] as const) {
    if (!tableExists(raw, table)) continue;
    raw.exec(move);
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

// WHERE stands between SELECT and ON CONFLICT in any case, or SQLite would read a join there.
const REVISIONS = `
  INSERT INTO surface_state (account_id, surface, revision)
  SELECT account_id, surface, revision FROM read_revision
  WHERE revision > 0 AND surface IN (
    'work', 'item', 'storage_unit', 'market_history', 'venue_order', 'event', 'command_member',
    'trade_offer', 'executed_trade', 'economic_event', 'marketplace'
  )
  ON CONFLICT (account_id, surface, scope_id) DO UPDATE SET revision = excluded.revision
`;

/** Moves how far walks had come, and what the pages of the window were counted by, into one table. */
export function convertSurfaceState(raw: Database): void {
  for (const [table, move] of [
    ['observation_checkpoint', CHECKPOINTS],
    ['read_revision', REVISIONS],
  ] as const) {
    if (!tableExists(raw, table)) continue;
    raw.exec(move);
    raw.exec(`DROP TABLE ${table}`);
  }
}
