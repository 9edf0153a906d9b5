import SqliteDatabase from 'better-sqlite3';
import { RecordConnection } from './connection.ts';
import { installSchema } from './schema/install.ts';

/** Binds a rule of the record to this record: `on(this, touch)` becomes `touch(accountId, …)`. */
function on<Rest extends unknown[], Result>(
  record: RecordConnection,
  rule: (record: RecordConnection, ...rest: Rest) => Result,
): (...rest: Rest) => Result {
  return (...rest) => rule(record, ...rest);
}

const systemNow = () => new Date().toISOString();

/**
 * The trading record as services see it. A table of contents: each line names a rule, and the rule
 * lives in the room of its tables.
 */
export class TradingDatabase extends RecordConnection {
  constructor(path: string, now: () => string = systemNow) {
    const raw = new SqliteDatabase(path);
    raw.pragma('foreign_keys = ON');
    installSchema(raw, now());
    super(raw, now);
  }
}
