import type { RecordConnection } from './connection.ts';

/** Binds a rule of the record to this record: `on(this, touch)` becomes `touch(accountId, …)`. */
export function on<Rest extends unknown[], Result>(
  record: RecordConnection,
  rule: (record: RecordConnection, ...rest: Rest) => Result,
): (...rest: Rest) => Result {
  return (...rest) => rule(record, ...rest);
}
