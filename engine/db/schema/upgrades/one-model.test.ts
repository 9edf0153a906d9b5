import { beforeEach, expect, test } from 'vitest';
import { openTestRecord } from '#engine/db/testing.ts';
import { longAgo, OldRecord } from './testing.ts';

let old: OldRecord;
beforeEach(() => {
  old = new OldRecord();
});

/** Tables with their columns and references, and indexes with their text. */
function formOf(raw: OldRecord['raw']) {
  const names = raw
    .prepare<[], string>(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY 1",
    )
    .pluck()
    .all();
  return {
    tables: names.map((name) => [name, raw.pragma(`table_xinfo(${name})`)]),
    indexes: raw
      .prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND sql <> '' ORDER BY name")
      .pluck()
      .all(),
  };
}

test('a record of one table for each feature ends in the form of a new one', () => {
  old.raw.exec(`
    CREATE TRIGGER counting AFTER UPDATE ON item BEGIN
      UPDATE read_revision SET revision = revision + 1;
    END
  `);
  old.upgrade();
  const present = formOf(openTestRecord().raw);
  // These kept the constraints that the test's old tables lack.
  const loose = ['account', 'attempt', 'desired_state', 'wallet_snapshot'];
  const names = (form: typeof present) =>
    form.tables.map(([name, columns]) => [
      name,
      loose.includes(name as string)
        ? (columns as { name: string }[]).map((column) => column.name)
        : columns,
    ]);
  expect(names(formOf(old.raw))).toEqual(names(present));
  expect(formOf(old.raw).indexes).toEqual(present.indexes);
  expect(old.raw.pragma('foreign_keys', { simple: true })).toBe(1);
});

test('trades, links, connections and goals keep what they said', () => {
  const partners = ['46143802', '046143802', '76561198006409530', 'x1'];
  for (const [index, counterparty_id] of partners.entries()) {
    old.put('trade_offer', {
      account_id: 'anna',
      offer_id: String(index),
      counterparty_id,
      direction: 'SENT',
      raw_state: 3,
      status: 'ACCEPTED',
      created_at: longAgo,
      updated_at: longAgo,
      first_seen_obs: 1,
      last_seen_obs: 1,
    });
  }
  old.put('account_trade_link', { account_id: 'anna', token: 'tok', observation_id: 1 });
  old.put('marketplace_connection', {
    account_id: 'anna',
    venue: 'csfloat',
    credential_version: 2,
    generation: 3,
    status: 'CONNECTED',
  });
  old.put('observation', {
    id: 2,
    account_id: 'anna',
    surface: 'gc-casket:4711',
    started_at: longAgo,
    finished_at: longAgo,
    complete: 1,
  });
  old.put('command', {
    id: 'c1',
    kind: 'LIST',
    correlation_id: 'x',
    state: 'COMPLETE',
    created_at: longAgo,
  });
  old.putAction('a1', 'CREATE_SELL_LISTING');
  old.putAction('a2', 'CREATE_SELL_LISTING');
  old.raw.exec("UPDATE desired_state SET basis = IIF(id = 'goal:a1', 'c1', 'a person')");
  for (const kind of ['gc-added', 'retention-swept']) {
    old.put('event', { id: kind, account_id: 'anna', kind, payload_json: '{}', at: longAgo });
  }
  old.upgrade();

  const column = (query: string) => old.raw.prepare(query).pluck().all();
  expect(column('SELECT counterparty_steam_id64 FROM trade_offer ORDER BY offer_id')).toEqual([
    '76561198006409530',
    ...partners.slice(1),
  ]);
  expect(column('SELECT state_code FROM trade_offer LIMIT 1')).toEqual([3]);
  expect(column('SELECT trade_token FROM account ORDER BY id')).toEqual(['tok', null]);
  expect(old.rows('SELECT generation, status FROM venue_connection')).toEqual([
    { generation: 3, status: 'CONNECTED' },
  ]);
  expect(old.rows('SELECT surface, scope_kind, scope_id FROM observation WHERE id = 2')).toEqual([
    { surface: 'gc-casket', scope_kind: 'casket', scope_id: '4711' },
  ]);
  expect(column('SELECT command_id FROM desired_state ORDER BY id')).toEqual(['c1', null]);
  expect(column('SELECT kind FROM event')).toEqual(['retention-swept']);
});

test('stacks become items, and work that named their assets names them', () => {
  old.raw.exec(`
    UPDATE schema_migration SET version = 24;
    CREATE TABLE commodity_handle (account_id, asset_id, def_index, quality, stack_key, location,
      casket_id, last_seen_obs, quantity);
    CREATE TABLE inventory_backup_commodity_handle (account_id, asset_id);
    CREATE TABLE inventory_backup_commodity_stack (account_id, stack_key);
  `);
  old.put('commodity_handle', {
    account_id: 'anna',
    asset_id: '55',
    def_index: 4001,
    quality: 4,
    stack_key: 'fungible:4001:4:-:-:-',
    location: 'MAIN',
    last_seen_obs: 1,
    quantity: 3,
  });
  old.put('item', {
    local_id: 'knife',
    account_id: 'anna',
    def_index: 7,
    quality: 4,
    stable_key: 'skin:7',
    location: 'MARKET',
    casket_id: '9',
    first_seen_obs: 1,
    last_seen_obs: 1,
    location_obs: 1,
    kit: '',
    unit_kind: 'individual',
    group_key: '',
    quantity: 1,
    attributes_json: '{}',
  });
  for (const asset of ['55', '66']) {
    old.putAction(`move ${asset}`, 'STORE_IN_CASKET', {
      target_id: `asset:${asset}`,
      resource_key: `asset:anna:${asset}`,
    });
  }
  old.upgrade();
  const items = old.rows('SELECT * FROM item ORDER BY def_index') as { local_id: string }[];
  expect(items).toMatchObject([
    { group_key: 'skin:7:-', location: 'MAIN', casket_id: null, location_obs: null },
    {
      asset_id: '55',
      group_key: 'fungible:4001:4:-:-:-',
      unit_kind: 'fungible',
      quantity: 3,
      location_obs: 1,
    },
  ]);
  expect(old.rows("SELECT name FROM sqlite_schema WHERE name GLOB '*commodity*'")).toEqual([]);
  const unit = items[1]?.local_id;
  expect(old.rows('SELECT target_id, resource_key FROM action ORDER BY id')).toEqual([
    { target_id: unit, resource_key: `item:${unit}` },
    { target_id: 'asset:66', resource_key: 'asset:anna:66' },
  ]);
});
