import type { RecordConnection } from './connection.ts';

/** Binds a rule of the record to this record: `on(this, touch)` becomes `touch(accountId, …)`. */
export function on<Rest extends unknown[], Result>(
  record: RecordConnection,
  rule: (record: RecordConnection, ...rest: Rest) => Result,
): (...rest: Rest) => Result {
  return (...rest) => rule(record, ...rest);
}

/** What a service holds to work with one family of tables: each line below it names a rule. */
export class RecordStore {
  protected readonly record: RecordConnection;

  constructor(record: RecordConnection) {
    this.record = record;
  }
}
