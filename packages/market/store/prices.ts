import type { Database } from 'better-sqlite3';
import type { PriceRow, PriceSnapshot } from '../source/price-snapshot.ts';
import { byName, IN_LIST, levelsOf, levelsText, listOf, type Packed } from './columns.ts';
import { priceRowsTable } from './schema.ts';

type Venue = PriceSnapshot['venue'];

export interface PriceSnapshotMeta extends Omit<PriceSnapshot, 'currency' | 'rows'> {
  count: number;
  etag: string | null;
  /** When the maker last answered with it, or said that it had not changed. */
  fetchedAt: string;
}

/** So many rows are written or forgotten within a few milliseconds. */
const ROWS_AT_ONCE = 250;

const BEGIN_NEXT = priceRowsTable('price_snapshot_next');
const FORGET_ROWS = `
  DELETE FROM price_snapshot_next
  WHERE rowid IN (SELECT rowid FROM price_snapshot_next LIMIT ${ROWS_AT_ONCE})
`;
const PUT_ROW = `INSERT INTO price_snapshot_next VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;
const TAKE_NEXT = `
  ALTER TABLE price_snapshot RENAME TO price_snapshot_last;
  ALTER TABLE price_snapshot_next RENAME TO price_snapshot;
  ALTER TABLE price_snapshot_last RENAME TO price_snapshot_next;
`;
const PUT_META = `REPLACE INTO price_snapshot_meta VALUES (?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * Stores the rows aside, a few at a time, and then has them change places with the last ones: others
 * who write to the file wait for a few milliseconds, in which `rest` leaves it to them. Those that lie
 * aside are forgotten as slowly, since to drop their table would take as long as to read it.
 */
export function putPriceSnapshot(
  database: Database,
  { venue, schema, generatedAt, exportedAt, fxAsOf, rows }: PriceSnapshot,
  fetchedAt: string,
  etag: string | null,
  rest: () => void = () => {},
): void {
  database.exec(BEGIN_NEXT);
  const forgetRows = database.prepare(FORGET_ROWS);
  while (forgetRows.run().changes > 0) rest();
  const putRow = database.prepare(PUT_ROW);
  const putRows = database.transaction((some: readonly PriceRow[]) => {
    for (const row of some) {
      putRow.run(
        venue,
        row.name,
        row.lowestAskCents,
        row.highestBidCents,
        row.askUnits,
        row.bidUnits,
        levelsText(row.bids),
        row.asOf,
        Number(row.absent),
        row.median7dCents,
        row.median30dCents,
        row.volume30d,
      );
    }
  });
  // In the order of their index, of which a few rows then change few pages.
  const sorted = rows.toSorted((one, other) => (one.name < other.name ? -1 : 1));
  for (let start = 0; start < sorted.length; start += ROWS_AT_ONCE) {
    putRows(sorted.slice(start, start + ROWS_AT_ONCE));
    rest();
  }
  database.transaction(() => {
    database.exec(TAKE_NEXT);
    database
      .prepare(PUT_META)
      .run(venue, schema, generatedAt, exportedAt, fxAsOf, rows.length, etag, fetchedAt);
  })();
}

const TOUCH_META = `UPDATE price_snapshot_meta SET fetched_at = ? WHERE venue = ?`;

export function touchPriceSnapshot(database: Database, venue: Venue, at: string): void {
  database.prepare(TOUCH_META).run(at, venue);
}

const META = `
  SELECT venue, schema, generated_at AS generatedAt, exported_at AS exportedAt, fx_as_of AS fxAsOf,
    count, etag, fetched_at AS fetchedAt
  FROM price_snapshot_meta WHERE venue = ?
`;

export function priceSnapshotMeta(database: Database, venue: Venue): PriceSnapshotMeta | null {
  return database.prepare<[string], PriceSnapshotMeta>(META).get(venue) ?? null;
}

const PRICES = `
  SELECT name, lowest_ask_cents AS lowestAskCents, highest_bid_cents AS highestBidCents,
    ask_units AS askUnits, bid_units AS bidUnits, bids_json AS bids, as_of AS asOf, absent,
    median_7d_cents AS median7dCents, median_30d_cents AS median30dCents, volume_30d AS volume30d
  FROM price_snapshot WHERE venue = ? AND name ${IN_LIST}
`;

export function priceRows(database: Database, venue: Venue, names: readonly string[]) {
  type Row = Omit<Packed<PriceRow, 'bids'>, 'absent'> & { absent: number };
  const rows = database.prepare<[string, string], Row>(PRICES).all(venue, listOf(names));
  return byName<PriceRow>(
    rows.map((row) => Object.assign(row, { bids: levelsOf(row.bids), absent: row.absent === 1 })),
  );
}
