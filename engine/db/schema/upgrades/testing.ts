/*
 * Builds an in-memory SQLite record in the form of version 28, so that tests can fill it with old
 * rows and run the real migrations over it. The old tables are created first, then the present
 * schema fills in the tables that did not change, and a few base rows go in last. Tests add rows
 * next, upgrade once, and then read the result through the same connection. Writes meant for the
 * old form have to come before the upgrade, because the upgrade changes or drops those tables.
 */
import SqliteDatabase, { type Database } from 'better-sqlite3';
import { runMigrations } from '../install.ts';
import { splitSchema } from '../objects.ts';

/**
 * Fixed, so that expected rows can be compared exactly. It serves both as the time of the base
 * rows and as the time given to the migrations, and it lies an hour before the first time that
 * `putAction` hands out.
 */
export const longAgo = '2025-11-02T08:00:00.000Z';

/** Tables as version 28 had them, where they differ from the present ones. */
const TABLES_OF_28: Readonly<Record<string, string>> = {
  account: `id TEXT PRIMARY KEY, steam_id64 TEXT NOT NULL, account_name TEXT NOT NULL,
    added_at TEXT NOT NULL, persona_name TEXT, avatar_hash TEXT, persona_obs INTEGER`,
  account_trade_link: 'account_id, token, observation_id',
  item: `local_id TEXT PRIMARY KEY, account_id, def_index, paint_index, paint_wear, paint_seed,
    quality, stable_key, current_asset_id, location, casket_id, tradable_after,
    trade_protected_until, first_seen_obs, last_seen_obs, location_obs, location_generation,
    row_generation, kit, unit_kind, group_key, quantity, reserved_command, attributes_json DEFAULT '{}',
    end_reason`,
  desired_state: `id TEXT PRIMARY KEY, account_id TEXT NOT NULL, target_kind TEXT NOT NULL,
    target_id TEXT NOT NULL, version INTEGER NOT NULL, intent TEXT NOT NULL,
    params_json TEXT NOT NULL, basis TEXT, created_at TEXT NOT NULL, superseded_by TEXT,
    authority TEXT NOT NULL DEFAULT 'HUMAN', suspended_reason TEXT, suspended_at TEXT,
    blocked_until TEXT, expires_at TEXT`,
  action: `id TEXT PRIMARY KEY, account_id, kind, target_id, desired_version, desired_id, state,
    resource_key, created_at, updated_at, error, params_json, resolved_by_obs, resolution`,
  attempt: `id TEXT PRIMARY KEY, action_id TEXT NOT NULL, started_at TEXT NOT NULL,
    finished_at TEXT, outcome TEXT, request_ref TEXT, response_ref TEXT`,
  command: `id TEXT PRIMARY KEY, correlation_id, kind, state, reject_reason, created_at,
    preparing DEFAULT 0, manifest_token, observed_completed DEFAULT 0`,
  command_member: `command_id, account_id, member_id, stack_key, quantity, destination,
    price_receive_cents, state, action_id, input_json,
    PRIMARY KEY(command_id, account_id, member_id)`,
  selection_manifest: 'token, state, account_ids_json, filter_json, revision, created_at',
  selection_member:
    'token, revision, account_id, member_id, stack_key, quantity, location, casket_id',
  csfloat_operation: `id, command_id, account_id, local_id, kind, state, action_id,
    retrieve_action_id, loose_obs, visibility_deadline_at, asset_id, listing_id, order_id, trade_id,
    offer_id, price_cents, quantity, generation, policy_version, error, created_at, updated_at`,
  transfer_batch: `command_id, account_id, destination_account_id, state, reason, offer_id,
    send_action_id, accept_action_id, cancel_action_id, retrieve_action_ids_json DEFAULT '[]',
    destination_baseline_json, accepted_at, accepted_obs, completed_source_obs,
    completed_destination_obs`,
  store_purchase: `id, command_id, account_id, state, txn_id, error, currency,
    requested_total_cents, sheet_version, init_action_id, finalize_action_id, cancel_action_id,
    item_ids_json, resolved_by_obs, created_at, updated_at`,
  store_purchase_line: `purchase_id, account_id, line_index, entry_key, def_index, quantity,
    unit_price_cents, baseline_quantity, observed_quantity`,
  venue_order: `account_id, order_id, venue, side, local_id, venue_detail_json, hash_name,
    venue_order_id, price_receive_cents, state, confidence, transactable_after, opened_at,
    first_open_obs, last_seen_obs, ended_at, end_reason, end_evidence, action_id,
    PRIMARY KEY(account_id, order_id)`,
  market_listing: `account_id, listing_id, status, local_id, asset_id, hash_name,
    price_receive_cents, buyer_price_cents, hold_until, first_seen_obs, last_seen_obs`,
  buy_order: `account_id, buy_order_id, hash_name, price_cents, quantity, purchased, active,
    first_seen_obs, last_seen_obs`,
  csfloat_contract: `account_id, listing_id, local_id, asset_id, type, state, price_cents,
    item_json, observation_id`,
  csfloat_listing: 'account_id, listing_id, created_at, first_seen_obs, last_seen_obs',
  csfloat_buy_order: `account_id, order_id, hash_name, price_cents, quantity, bought,
    properties_json, created_at, first_seen_obs, last_seen_obs`,
  market_history: `account_id, event_id, listing_id, purchase_id, event_type, occurred_at,
    observation_id, raw_json`,
  trade_inventory_item: `account_id, asset_id, tradable, marketable, quantity, name, class_id,
    instance_id, observation_id`,
  csfloat_inventory: 'account_id, asset_id, item_json, observation_id',
  observation_checkpoint: `account_id, surface, scope_id, cursor_json, covered_through,
    observation_id, updated_at`,
  read_revision: 'account_id, surface, revision',
  economic_event: `account_id, source_key, kind, occurred_at, quantity, amount_cents, fee_cents,
    currency, amount_basis, attribution, local_id, candidates_json, order_id, trade_id, offer_id,
    listing_id, corrects_source_key, observation_id, recorded_at`,
  trade_offer: `account_id, offer_id, trade_id, counterparty_id, direction, raw_state, status,
    confirmation_method, escrow_until, expires_at, created_at, updated_at, first_seen_obs,
    last_seen_obs, message, settlement_date`,
  trade_status_event: `account_id, event_key, offer_id, trade_id, raw_state, status, occurred_at,
    observation_id`,
  executed_trade: `account_id, trade_id, offer_id, counterparty_steam_id64, raw_status, status,
    initiated_at, updated_at, settled_at, reverses_trade_id, first_seen_obs, last_seen_obs`,
  csfloat_trade: `account_id, trade_id, listing_id, asset_id, local_id, state, seller_steam_id,
    data_json, observation_id`,
  csfloat_account_status: `account_id, generation, observation_id, observed_at, remote_steam_id,
    available_cents, pending_cents, flags_json`,
  csfloat_account_standing: `account_id, generation, observation_id, observed_at, standing,
    penalty_progress, restrictions_json`,
  marketplace_connection: `account_id, venue, remote_steam_id, credential_ref, credential_version,
    generation, status, status_reason, connected_at, checked_at`,
  marketplace_conflict: 'account_id, conflict_key, reason, observed_at, resolved_at',
  wallet_snapshot: `id INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT NOT NULL,
    observation_id INTEGER NOT NULL, observed_at TEXT NOT NULL, balance_cents INTEGER NOT NULL,
    delayed_balance_cents INTEGER NOT NULL, currency INTEGER NOT NULL`,
};

/** Tables that came after version 28. */
const LATER =
  /^CREATE TABLE IF NOT EXISTS (work_step|transfer_detail|store_line|steam_order|csfloat_order|surface_state|asset_evidence|venue_connection|venue_conflict) /;

/**
 * What SQLite columns take through better-sqlite3 here. Booleans are not among them, since the
 * driver refuses to bind them, so a flag is written as 1 or 0, as in `complete: 1`.
 */
type Value = string | number | null;

/** A record of version 28 with two accounts and one read, to fill and then to upgrade. */
export class OldRecord {
  /**
   * Lives only as long as this connection, and each instance has its own, so no rows pass from one
   * test to the next. It is open to tests that need SQL which `put` cannot express, such as
   * updates and deletes.
   */
  readonly raw: Database = new SqliteDatabase(':memory:');

  constructor() {
    // The old forms have to come first. The schema texts run below say `IF NOT EXISTS`, so they
    // leave a table alone that already stands here; in the other order this plain `CREATE TABLE`
    // would fail on a name already taken.
    for (const [table, columns] of Object.entries(TABLES_OF_28)) {
      this.raw.exec(`CREATE TABLE ${table} (${columns})`);
    }
    // Adds the tables whose form is the same in both versions. Those that `LATER` matches are left
    // out, so that the migration meets a record without `work_step` and the like, as it would with
    // a real one of that age.
    for (const text of splitSchema().tables) if (!LATER.test(text)) this.raw.exec(text);
    // Marks the record as standing at version 28. This needs the `schema_migration` table, which
    // comes from the present schema in the loop above.
    this.put('schema_migration', { version: 28, applied_at: longAgo });
    // Gives `anna` the `steam_id64` '0' and `ben` '1': different for each account, but no real
    // ids.
    for (const [index, id] of ['anna', 'ben'].entries()) {
      this.put('account', { id, steam_id64: String(index), account_name: id, added_at: longAgo });
    }
    // The read has the fixed id 1, so that tests can write `first_seen_obs: 1` and refer to a row
    // that exists. It belongs to `anna`, whose account was written just before.
    this.put('observation', {
      id: 1,
      account_id: 'anna',
      surface: 'steam-market',
      started_at: longAgo,
      finished_at: longAgo,
      complete: 1,
    });
  }

  /**
   * Inserts one row. Table and column names become part of the SQL text as they are, so they must
   * come from the test's own code; only the values are bound. Columns left out take their default
   * or null. At least one value is needed, as SQLite does not accept an empty column list.
   */
  put(table: string, values: Record<string, Value>): void {
    const columns = Object.keys(values);
    // One mark for each column: `{ version: 28, applied_at: longAgo }` gives `?, ?`. Keys and
    // values of an object come in the same order, so each value meets its own column.
    const marks = columns.map(() => '?').join(', ');
    this.raw
      .prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${marks})`)
      .run(...Object.values(values));
  }

  /** An action with the goal that it had to have. Its time is the order in which it was written. */
  putAction(
    id: string,
    kind: string,
    values: Record<string, Value> & { goal?: string } = {},
  ): void {
    // `goal` is no column of `action`, so it is taken out before the rest is spread into the row.
    // It becomes the `target_kind` of the goal instead.
    const { goal = 'sell-listing', ...others } = values;
    // Counted before the insert, so the first action gets second 00 and the third gets 02. This
    // gives valid times for up to sixty actions in one record.
    const second = this.raw.prepare('SELECT COUNT(*) FROM action').pluck().get() as number;
    const at = `2025-11-02T09:00:${String(second).padStart(2, '0')}.000Z`;
    // Defaults come first and the test's values last, so a test names only what matters to it. The
    // goal below reads `account_id` and `target_id` from this merged row, so an action given to
    // `ben` gets a goal of `ben` as well.
    const row = {
      account_id: 'anna',
      target_id: 'knife',
      state: 'READY',
      resource_key: `resource:${id}`,
      created_at: at,
      updated_at: at,
      ...others,
    };
    // The goal's target carries the action's id, as in `knife:retrieve`, so that several actions
    // on one item do not end up with goals for the same target and version. The action itself
    // keeps the plain `knife`.
    this.put('desired_state', {
      id: `goal:${id}`,
      account_id: row.account_id,
      target_kind: goal,
      target_id: `${row.target_id}:${id}`,
      version: 1,
      intent: 'X',
      params_json: '{}',
      created_at: at,
    });
    // `desired_id` points at the goal written just above. `row` is spread last, so a test's own
    // values win here too.
    this.put('action', { id, kind, desired_version: 1, desired_id: `goal:${id}`, ...row });
  }

  /** Brings the record into the present form. */
  upgrade(): this {
    this.raw.pragma('foreign_keys = ON');
    runMigrations(this.raw, longAgo);
    return this;
  }

  /**
   * Takes no values to bind, so a query carries its literals in its own text. No match gives an
   * empty list.
   */
  rows(query: string): unknown[] {
    return this.raw.prepare(query).all();
  }

  /**
   * The hops of one command, by account and then by ordinal. A transfer from `anna` to `ben` thus
   * lists all hops of `anna` before the accept of `ben`, whatever their ordinals are. It works
   * only after `upgrade`, since `work_step` does not exist before.
   */
  hops(commandId: string): unknown[] {
    return this.raw
      .prepare(`
        SELECT id, kind, state, action_id, reason FROM work_step
        WHERE command_id = ? ORDER BY account_id, ordinal
      `)
      .all(commandId);
  }
}
