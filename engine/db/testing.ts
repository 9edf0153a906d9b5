import { RecordConnection } from './connection.ts';
import { openRecord } from './schema/install.ts';
import type { Sql } from './sql.ts';

export const noon = '2026-03-02T12:00:00.000Z';

/** A clock that stands still until a test moves it. */
class TestClock {
  private instant: number;

  constructor(start: string = noon) {
    this.instant = Date.parse(start);
  }

  readonly now = (): string => new Date(this.instant).toISOString();

  forward(ms: number): void {
    this.instant += ms;
  }
}

/** A new record in memory, in its present form, with a clock of its own. */
export class TestRecord extends RecordConnection {
  readonly clock: TestClock;

  constructor(clock = new TestClock()) {
    super(openRecord(':memory:', clock.now), clock.now);
    this.clock = clock;
  }
}

export function openTestRecord(): TestRecord {
  return new TestRecord();
}

type Value = string | number | null;
type Values = Record<string, Value>;

/** Writes one row as it is given, past every rule of the store. */
export function putRow(record: RecordConnection, table: string, values: Values): void {
  const columns = Object.keys(values);
  record.raw
    .prepare(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    )
    .run(...Object.values(values));
}

/** The rows a test asks for, in the table's own column names. */
export function rowsOf<Row = Values>(record: RecordConnection, text: Sql | string): Row[] {
  return record.raw.prepare(text).all() as Row[];
}

let serial = 0;

/** An account named after its id. */
export function putAccount(record: RecordConnection, id = 'anna', values: Values = {}): string {
  serial += 1;
  putRow(record, 'account', {
    id,
    steam_id64: String(76561198000000000n + BigInt(serial)),
    account_name: id,
    added_at: record.now(),
    ...values,
  });
  return id;
}

/** A complete read that began and ended now, unless `values` say otherwise. */
export function putObservation(
  record: RecordConnection,
  accountId: string,
  surface: string,
  values: Values = {},
): number {
  putRow(record, 'observation', {
    account_id: accountId,
    surface,
    started_at: record.now(),
    finished_at: record.now(),
    complete: 1,
    pages_walked: 1,
    total_expected: 0,
    scope_kind: 'account',
    ...values,
  });
  return record.raw.prepare('SELECT last_insert_rowid()').pluck().get() as number;
}

/** A unit in the main inventory with an asset of its own, seen by a read made for it. */
export function putItem(
  record: RecordConnection,
  accountId: string,
  localId: string,
  values: Values = {},
): string {
  const seen = values.last_seen_obs ?? putObservation(record, accountId, 'gc-inventory');
  putRow(record, 'item', {
    local_id: localId,
    account_id: accountId,
    def_index: 7,
    paint_index: 12,
    paint_wear: 0.05,
    paint_seed: 100,
    quality: 4,
    stable_key: `stable:${localId}`,
    group_key: `stable:${localId}:-`,
    asset_id: `asset:${localId}`,
    location: 'MAIN',
    first_seen_obs: seen,
    last_seen_obs: seen,
    location_obs: seen,
    ...values,
  });
  return localId;
}
