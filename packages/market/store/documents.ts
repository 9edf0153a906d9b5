/*
 * Stores price histories, curves and exchange rates as JSON text, with the columns beside it that
 * queries need, and parses them again on reading. A new document replaces the row with its key,
 * and a curve that has not changed only gets a new time. Curves are read for many names at once,
 * whole or already trimmed by SQLite. A missing history or missing rates give null, while a
 * missing curve has no entry in the map.
 */
import type { Database } from 'better-sqlite3';
import type {
  CurveDocument,
  CurveVenue,
  PriceHistory,
  StoredCurve,
  StoredFxRates,
  StoredHistory,
} from '#shared/answers/market-data.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import { byName, IN_LIST, listOf, type Packed } from './columns.ts';

/**
 * The name alone is the key, so a history in another currency replaces the one before.
 */
const PUT_HISTORY = `REPLACE INTO history VALUES (?, ?, ?, ?)`;

export function putHistory(
  database: Database,
  name: string,
  { currency, points }: PriceHistory,
  fetchedAt: string,
): void {
  // Points are stored without their keys, so this order must stay the one in which storedHistory
  // takes the triples apart.
  const triples = points.map(({ time, medianCents, purchases }) => [time, medianCents, purchases]);
  database.prepare(PUT_HISTORY).run(name, currency, fetchedAt, JSON.stringify(triples));
}

const HISTORY = `
  SELECT name, currency, fetched_at AS fetchedAt, points_json AS points FROM history WHERE name = ?
`;

export function storedHistory(database: Database, name: string): StoredHistory | null {
  const row = database.prepare<[string], Packed<StoredHistory, 'points'>>(HISTORY).get(name);
  if (!row) return null;
  const triples: [number, number, number][] = JSON.parse(row.points);
  const points = triples.map(([time, medianCents, purchases]) => ({
    time,
    medianCents,
    purchases,
  }));
  return { ...row, points };
}

/** What a curve says of an item's worth. */
export interface FairCurve extends Omit<StoredCurve, 'doc'> {
  /**
   * These three must be the fields that FAIR_CURVES removes: the parsed JSON is not checked
   * against the type.
   */
  doc: Omit<CurveDocument, 'lowestAsk' | 'highestBid' | 'listings'> | null;
}

const PUT_CURVE = `REPLACE INTO curve VALUES (?, ?, ?, ?, ?)`;

/** A curve without a document says that the maker has none. */
export function putCurve(
  database: Database,
  venue: CurveVenue,
  name: string,
  doc: CurveDocument | null,
  fetchedAt: string,
  etag: string | null,
): void {
  // For a null document this binds null itself, so the column holds SQL NULL rather than the text
  // 'null'.
  database.prepare(PUT_CURVE).run(venue, name, fetchedAt, etag, doc && JSON.stringify(doc));
}

const TOUCH_CURVE = `UPDATE curve SET fetched_at = ? WHERE venue = ? AND name = ?`;

/**
 * The document and its etag stay as they are. A curve that was never stored is not created by
 * this.
 */
export function touchCurve(database: Database, venue: CurveVenue, name: string, at: string): void {
  database.prepare(TOUCH_CURVE).run(at, venue, name);
}

/**
 * SQL NULL becomes the text 'null', which JSON.parse turns back into null. That also holds for the
 * trimmed form, as json_remove of NULL is NULL. The given text becomes part of the query, so it
 * must be an expression written in the code.
 */
const curvesWith = (doc: string) => `
  SELECT venue, name, fetched_at AS fetchedAt, etag, IFNULL(${doc}, 'null') AS doc
  FROM curve WHERE venue = ? AND name ${IN_LIST}
`;
const CURVES = curvesWith('doc_json');
const FAIR_CURVES = curvesWith(
  `json_remove(doc_json, '$.lowestAsk', '$.highestBid', '$.listings')`,
);

const curvesBy =
  (query: string) => (database: Database, venue: CurveVenue, names: readonly string[]) => {
    const rows = database
      .prepare<[string, string], Packed<StoredCurve, 'doc'>>(query)
      .all(venue, listOf(names));
    return byName<StoredCurve>(rows.map((row) => ({ ...row, doc: JSON.parse(row.doc) })));
  };

export const storedCurves = curvesBy(CURVES);

/** Without what only a chart draws, which of a thousand curves would fill the memory for nothing. */
export const fairCurves: (
  ...given: Parameters<typeof storedCurves>
) => ReadonlyMap<string, FairCurve> = curvesBy(FAIR_CURVES);

const CURVE_TIMES = `SELECT name, fetched_at FROM curve WHERE venue = ? AND name ${IN_LIST}`;

/**
 * A curve stored without a document has a time too, so a caller can see when the maker was last
 * asked for it.
 */
export function curveTimes(database: Database, venue: CurveVenue, names: readonly string[]) {
  const query = database.prepare<[string, string], [string, string]>(CURVE_TIMES);
  return new Map(query.raw().all(venue, listOf(names)));
}

const PUT_FX = `REPLACE INTO fx_snapshot VALUES (?, ?, ?, ?)`;

/**
 * Rates of the same date replace each other. The flag becomes 0 or 1 because better-sqlite3 does
 * not bind booleans.
 */
export function putFx(database: Database, { asOf, stale, rates }: FxRates, fetchedAt: string) {
  database.prepare(PUT_FX).run(asOf, fetchedAt, Number(stale), JSON.stringify(rates));
}

/** One that was dated ahead of the day on which it came would hide all later ones. */
const LATEST_FX = `
  SELECT as_of, fetched_at, stale, rates_json FROM fx_snapshot
  ORDER BY as_of <= date(fetched_at, '+1 day') DESC, as_of DESC LIMIT 1
`;

/**
 * Rates dated 2026-03-05 that came on 2026-03-02 lie beyond 2026-03-03, the last date allowed, and
 * sort behind all that keep to it. They are still returned when there is nothing better; only an
 * empty table gives null.
 */
export function latestFx(database: Database): StoredFxRates | null {
  const row = database.prepare<[], [string, string, number, string]>(LATEST_FX).raw().get();
  if (!row) return null;
  const [asOf, fetchedAt, stale, rates] = row;
  return { base: 'USD', asOf, fetchedAt, stale: stale === 1, rates: JSON.parse(rates) };
}
