/*
 * Brings the schema of `item` up to date and then turns each row of `commodity_handle` into an
 * item of kind 'fungible'. The columns come first because the insert names them. Once the items
 * exist, actions and desired states that named a unit by its asset are pointed at the new local
 * id. The old stack tables are dropped last.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { addColumnIfMissing, columnExists, tableExists } from '../tables.ts';

/** Units that stand in for one another, from when they had a table of their own. */
interface Handle {
  account_id: string;
  asset_id: string;
  def_index: number;
  quality: number;
  stack_key: string;
  location: string;
  casket_id: string | null;
  last_seen_obs: number;
  /**
   * The optional fields may be missing from the table altogether, as the rows are read with SELECT
   * *.
   */
  quantity?: number | null;
  kit?: string | null;
  reserved_command?: string | null;
}

const STACK_TABLES = [
  'commodity_handle',
  'commodity_stack',
  'fungible_stack',
  'inventory_backup_commodity_handle',
  'inventory_backup_commodity_stack',
];

/** Makes every unit a row of `item`, whether or not another can stand in for it. */
export function foldStacksIntoItems(raw: Database): void {
  addColumnIfMissing(raw, 'item', 'unit_kind', "TEXT NOT NULL DEFAULT 'individual'");
  addColumnIfMissing(raw, 'item', 'group_key', "TEXT NOT NULL DEFAULT ''");
  addColumnIfMissing(raw, 'item', 'quantity', 'INTEGER NOT NULL DEFAULT 1');
  addColumnIfMissing(raw, 'item', 'reserved_command', 'TEXT');
  addColumnIfMissing(raw, 'item', 'attributes_json', "TEXT NOT NULL DEFAULT '{}'");
  addColumnIfMissing(raw, 'item', 'end_reason', 'TEXT');
  // `convertAssetEvidence` in read-state.ts selects this column by name, so it has to exist even
  // where nothing ever filled it.
  addColumnIfMissing(
    raw,
    'trade_inventory_item',
    'marketable',
    'INTEGER CHECK(marketable IN (0, 1))',
  );
  // Touches only rows that still hold the column's default, so a group key that was already set
  // survives. A stable key 'k' gives the group key 'k:-'.
  raw.exec("UPDATE item SET group_key = stable_key || ':-' WHERE group_key = ''");
  if (tableExists(raw, 'commodity_handle')) foldHandles(raw);
  for (const table of STACK_TABLES) raw.exec(`DROP TABLE IF EXISTS ${table}`);
}

function foldHandles(raw: Database): void {
  // The asset column of `item` has one of two names, depending on how far the schema has come. The
  // statements below are built with the one that is there.
  const asset = columnExists(raw, 'item', 'current_asset_id') ? 'current_asset_id' : 'asset_id';
  const add = raw.prepare<[object]>(`
    INSERT OR IGNORE INTO item (
      local_id, account_id, def_index, quality, stable_key, group_key, ${asset}, location,
      casket_id, first_seen_obs, last_seen_obs, location_obs, kit, unit_kind, quantity,
      reserved_command
    )
    VALUES (
      @local_id, @account_id, @def_index, @quality, @stack_key, @stack_key, @asset_id, @location,
      @casket_id, @last_seen_obs, @last_seen_obs, @last_seen_obs, @kit, 'fungible', @quantity,
      @reserved_command
    )
  `);
  for (const handle of raw.prepare<[], Handle>('SELECT * FROM commodity_handle').all()) {
    // better-sqlite3 throws when a named parameter is missing, so each optional column gets a
    // value here. `||` also turns an empty casket id into null, while `??` keeps a quantity of 0.
    add.run({
      ...handle,
      local_id: randomUUID(),
      casket_id: handle.casket_id || null,
      kit: handle.kit ?? '',
      quantity: handle.quantity ?? 1,
      reserved_command: handle.reserved_command ?? null,
    });
  }
  // Work named such a unit by its asset. From here on it has a name that lasts.
  for (const table of ['action', 'desired_state']) {
    // `substr` counts from 1, so 'asset:123' is cut from position 7 and leaves '123'. The account
    // must match as well. Targets for which no item is found keep their old name.
    raw.exec(`
      UPDATE ${table} SET target_id = item.local_id FROM item
      WHERE ${table}.target_id GLOB 'asset:*' AND item.account_id = ${table}.account_id
        AND item.${asset} = substr(${table}.target_id, length('asset:') + 1)
    `);
  }
  // Resource keys carry the account too: 'asset:anna:123' becomes 'item:' and the local id.
  raw.exec(`
    UPDATE action SET resource_key = 'item:' || item.local_id FROM item
    WHERE action.resource_key GLOB 'asset:*' AND item.account_id = action.account_id
      AND action.resource_key = 'asset:' || action.account_id || ':' || item.${asset}
  `);
}
