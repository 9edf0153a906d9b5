/*
 * Defines the tables of the market database and brings a file up to the version that this code
 * knows. prepareSchema has to run before the store's functions, whose statements SQLite can only
 * prepare over tables that exist. It may run at every start, since what is there already is left
 * alone. The definition of the price rows is a function because the price store makes a second
 * table of the same shape, to fill it aside and swap it in.
 */
import type { Database } from 'better-sqlite3';

const MARKET_SCHEMA_VERSION = 2;

/** Of the price snapshot that holds, and of one that is still being stored. */
export const priceRowsTable = (name: string) => `
  CREATE TABLE IF NOT EXISTS ${name} (
    venue TEXT NOT NULL,
    name TEXT NOT NULL,
    lowest_ask_cents INTEGER,
    highest_bid_cents INTEGER,
    ask_units INTEGER NOT NULL,
    bid_units INTEGER NOT NULL,
    bids_json TEXT NOT NULL,
    as_of TEXT NOT NULL,
    absent INTEGER NOT NULL,
    median_7d_cents INTEGER,
    median_30d_cents INTEGER,
    volume_30d INTEGER,
    PRIMARY KEY (venue, name)
  );
`;

/**
 * The stores insert most rows without naming columns, so the order here is part of their contract.
 * IF NOT EXISTS does not compare definitions: a column changed here reaches new files only, and an
 * existing table needs a step of its own.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS schema_version (version INTEGER NOT NULL);

  CREATE TABLE IF NOT EXISTS book (
    name TEXT NOT NULL,
    currency INTEGER NOT NULL,
    observed_at TEXT NOT NULL,
    etag TEXT,
    highest_bid_cents INTEGER,
    lowest_ask_cents INTEGER,
    bid_units INTEGER NOT NULL,
    ask_units INTEGER NOT NULL,
    bids_json TEXT NOT NULL,
    asks_json TEXT NOT NULL,
    PRIMARY KEY (name, currency)
  );
  CREATE INDEX IF NOT EXISTS book_observed ON book (observed_at);

  CREATE TABLE IF NOT EXISTS book_daily (
    name TEXT NOT NULL,
    currency INTEGER NOT NULL,
    day TEXT NOT NULL,
    highest_bid_cents INTEGER,
    lowest_ask_cents INTEGER,
    bid_units INTEGER NOT NULL,
    ask_units INTEGER NOT NULL,
    PRIMARY KEY (name, currency, day)
  );

  CREATE TABLE IF NOT EXISTS name_status (
    name TEXT PRIMARY KEY,
    kind TEXT NOT NULL,
    last_attempt TEXT NOT NULL,
    attempts INTEGER NOT NULL,
    not_before TEXT,
    detail TEXT
  );

  CREATE TABLE IF NOT EXISTS book_pace (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    in_a_minute INTEGER NOT NULL,
    since TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS history (
    name TEXT PRIMARY KEY,
    currency INTEGER NOT NULL,
    fetched_at TEXT NOT NULL,
    points_json TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS curve (
    venue TEXT NOT NULL,
    name TEXT NOT NULL,
    fetched_at TEXT NOT NULL,
    etag TEXT,
    doc_json TEXT,
    PRIMARY KEY (venue, name)
  );

  CREATE TABLE IF NOT EXISTS fx_snapshot (
    as_of TEXT PRIMARY KEY,
    fetched_at TEXT NOT NULL,
    stale INTEGER NOT NULL,
    rates_json TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS valuation_snapshot (
    account_id TEXT NOT NULL,
    day TEXT NOT NULL,
    basis TEXT NOT NULL,
    currency TEXT NOT NULL,
    cents INTEGER NOT NULL,
    names_priced INTEGER NOT NULL,
    names_unpriced INTEGER NOT NULL,
    units_unpriced INTEGER NOT NULL,
    fx_as_of TEXT,
    PRIMARY KEY (account_id, day, basis, currency)
  );

  CREATE TABLE IF NOT EXISTS valuation_unread (
    account_id TEXT NOT NULL,
    day TEXT NOT NULL,
    basis TEXT NOT NULL,
    names INTEGER NOT NULL,
    PRIMARY KEY (account_id, day, basis)
  );

  ${priceRowsTable('price_snapshot')}
  CREATE TABLE IF NOT EXISTS price_snapshot_meta (
    venue TEXT PRIMARY KEY,
    schema INTEGER NOT NULL,
    generated_at TEXT NOT NULL,
    exported_at TEXT NOT NULL,
    fx_as_of TEXT NOT NULL,
    count INTEGER NOT NULL,
    etag TEXT,
    fetched_at TEXT NOT NULL
  );
`;

export class MarketSchemaNewerError extends Error {
  /**
   * Lets a caller read the file's version without taking the message apart.
   */
  readonly found: number;

  constructor(found: number) {
    super(`market.sqlite is schema ${found}; this build knows ${MARKET_SCHEMA_VERSION}`);
    this.found = found;
  }
}

/**
 * A query on a missing table already fails when it is prepared, so the catalogue is asked first.
 */
const HAS_VERSION = `SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'schema_version'`;
/**
 * Over an empty table MAX still gives one row, which holds null.
 */
const VERSION = `SELECT MAX(version) FROM schema_version`;
const FIRST_VERSION = `INSERT INTO schema_version (version) VALUES (?)`;
const NEXT_VERSION = `UPDATE schema_version SET version = ?`;

/**
 * Makes what is missing. Version 2 only added tables, so those of version 1 stand as they are. An
 * older build has no harm from a table that it does not know, so a new one needs no version.
 */
export function prepareSchema(database: Database): void {
  const hasVersion = database.prepare(HAS_VERSION).get() !== undefined;
  // A new file, and a version table without a row, both come out as 0.
  const found = (hasVersion && database.prepare<[], number | null>(VERSION).pluck().get()) || 0;
  // This comes before the first write, so a file of a newer build is left as it was found.
  if (found > MARKET_SCHEMA_VERSION) throw new MarketSchemaNewerError(found);
  // With WAL, others can read while one writes. SQLite does not change the journal mode within a
  // transaction, so this stands before it.
  database.pragma('journal_mode = WAL');
  // No book is worth waiting for the disk: a power cut costs the last few reads.
  database.pragma('synchronous = NORMAL');
  // Tables and version are committed together: a stop halfway leaves neither, and the next start
  // begins again.
  database.transaction(() => {
    database.exec(SCHEMA);
    // Returning still commits, so a table that was added without a new version is kept.
    if (found === MARKET_SCHEMA_VERSION) return;
    // At 0 there is no row yet, and an UPDATE would change nothing; from 1 on the row is there and
    // is raised in place.
    database.prepare(found === 0 ? FIRST_VERSION : NEXT_VERSION).run(MARKET_SCHEMA_VERSION);
  })();
}
