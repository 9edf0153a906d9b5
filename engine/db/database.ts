import SqliteDatabase from 'better-sqlite3';
import { RecordConnection } from './connection.ts';
import { on } from './store.ts';
import { installSchema } from './schema/install.ts';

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
