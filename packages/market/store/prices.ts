import type { Database } from 'better-sqlite3';
import type { PriceRow, PriceSnapshot } from '../source/price-snapshot.ts';
import { byName, IN_LIST, levelsOf, levelsText, listOf, type Packed } from './columns.ts';

type Venue = PriceSnapshot['venue'];

export interface PriceSnapshotMeta extends Omit<PriceSnapshot, 'currency' | 'rows'> {
  count: number;
  etag: string | null;
  /** When the maker last answered with it, or said that it had not changed. */
  fetchedAt: string;
}

const FORGET_ROWS = `DELETE FROM price_snapshot WHERE venue = ?`;
const PUT_ROW = `INSERT INTO price_snapshot VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;
const PUT_META = `REPLACE INTO price_snapshot_meta VALUES (?, ?, ?, ?, ?, ?, ?, ?)`;

export function putPriceSnapshot(
  database: Database,
  { venue, schema, generatedAt, exportedAt, fxAsOf, rows }: PriceSnapshot,
  fetchedAt: string,
  etag: string | null,
): void {
  const putRow = database.prepare(PUT_ROW);
  database.transaction(() => {
    database.prepare(FORGET_ROWS).run(venue);
    for (const row of rows) {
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
