/*
 * Stores what reading order books brought: the newest book of each name and currency, the first
 * one of each day, and how the last attempt at a name ended. A successful read writes all three in
 * one transaction, while a failed one changes only the status. Reads for many names give maps in
 * which a name without a row is simply missing. The learned pace of reading lies beside them in a
 * table of one row.
 */
import type { Database } from 'better-sqlite3';
import type { BookDay, NameStatus, ObservedBook } from '#shared/answers/market-data.ts';
import type { OrderBook } from '#shared/venues/order-book.ts';
import type { LearnedPace } from '../books/pace.ts';
import { isoTime } from '../clock.ts';
import { byName, IN_LIST, levelsOf, levelsText, listOf, type Packed } from './columns.ts';

/**
 * The values go in by position, so they must keep the order of the columns in the schema. A book
 * replaces only the one in the same currency.
 */
const PUT_BOOK = `
  REPLACE INTO book VALUES (
    :name, :currency, :observedAt, :etag, :highestBidCents, :lowestAskCents, :bidUnits, :askUnits,
    :bids, :asks
  )
`;
/**
 * The first ten characters of the time are the day, '2026-03-02' of '2026-03-02T11:59:59.800Z'.
 * Later books of that day change nothing.
 */
const PUT_FIRST_OF_DAY = `
  INSERT INTO book_daily VALUES (
    :name, :currency, SUBSTR(:observedAt, 1, 10), :highestBidCents, :lowestAskCents, :bidUnits,
    :askUnits
  ) ON CONFLICT DO NOTHING
`;
/**
 * A success sets the attempts back to 0 and clears the waiting time and the detail of earlier
 * failures.
 */
const MARK_READ = `REPLACE INTO name_status VALUES (:name, 'ok', :observedAt, 0, NULL, NULL)`;

export function putBook(database: Database, name: string, book: OrderBook, observedAt: string) {
  // The texts must come after the spread, or the arrays of the book would take their place, and
  // SQLite cannot bind an array.
  const row = {
    ...book,
    name,
    observedAt,
    bids: levelsText(book.bids),
    asks: levelsText(book.asks),
  };
  database.transaction(() => {
    for (const query of [PUT_BOOK, PUT_FIRST_OF_DAY, MARK_READ]) database.prepare(query).run(row);
  })();
}

const TOP = `
  highest_bid_cents AS highestBidCents, lowest_ask_cents AS lowestAskCents,
  bid_units AS bidUnits, ask_units AS askUnits
`;
/**
 * The order decides which book wins: byName keeps the later of two rows, so a name read in one
 * currency at 10:00 and in another at 11:00 gives the book of 11:00.
 */
const BOOKS = `
  SELECT name, currency, observed_at AS observedAt, etag, ${TOP}, bids_json AS bids, asks_json AS asks
  FROM book WHERE name ${IN_LIST}
  ORDER BY observed_at
`;

/** The newest book of each name, in whatever currency. */
export function newestBooks(database: Database, names: readonly string[]) {
  const rows = database
    .prepare<[string], Packed<ObservedBook, 'bids' | 'asks'>>(BOOKS)
    .all(listOf(names));
  return byName<ObservedBook>(
    rows.map((row) => Object.assign(row, { bids: levelsOf(row.bids), asks: levelsOf(row.asks) })),
  );
}

const BOOK_TIMES = `SELECT name, MAX(observed_at) FROM book WHERE name ${IN_LIST} GROUP BY name`;

export function bookTimes(database: Database, names: readonly string[]): Map<string, string> {
  return new Map(database.prepare<[string], [string, string]>(BOOK_TIMES).raw().all(listOf(names)));
}

const BOOK_DAYS = `
  SELECT day, currency, ${TOP} FROM book_daily WHERE name = ? AND currency = ? ORDER BY day
`;

export function bookDaily(database: Database, name: string, currency: number): BookDay[] {
  return database.prepare<[string, number], BookDay>(BOOK_DAYS).all(name, currency);
}

/**
 * The table allows no id but 1, so each new pace overwrites the last.
 */
const PUT_PACE = `REPLACE INTO book_pace VALUES (1, ?, ?)`;

export function putBookPace(database: Database, { inAMinute, sinceMs }: LearnedPace): void {
  database.prepare(PUT_PACE).run(inAMinute, isoTime(sinceMs));
}

const PACE = `SELECT in_a_minute, since FROM book_pace`;

export function bookPace(database: Database): LearnedPace | null {
  const row = database.prepare<[], [number, string]>(PACE).raw().get();
  return row ? { inAMinute: row[0], sinceMs: Date.parse(row[1]) } : null;
}

/**
 * The first failure is stored with 1 attempt. On a conflict, `attempts` is the stored number, so a
 * failure after a success goes from 0 to 1 and the next one to 2, whether absent or unknown.
 */
const MARK_UNREAD = `
  INSERT INTO name_status VALUES (?, ?, ?, 1, ?, ?)
  ON CONFLICT DO UPDATE SET
    kind = excluded.kind, last_attempt = excluded.last_attempt, attempts = attempts + 1,
    not_before = excluded.not_before, detail = excluded.detail
`;

export function markAbsent(database: Database, name: string, at: string, notBefore: string): void {
  database.prepare(MARK_UNREAD).run(name, 'absent', at, notBefore, null);
}

export function markUnknown(
  database: Database,
  name: string,
  at: string,
  detail: string,
  notBefore: string,
): void {
  // The query takes the waiting time before the detail, the other way round than the parameters;
  // both are strings, so the compiler would not notice a swap.
  database.prepare(MARK_UNREAD).run(name, 'unknown', at, notBefore, detail);
}

const STATUSES = `
  SELECT name, kind, last_attempt AS lastAttempt, attempts, not_before AS notBefore, detail
  FROM name_status WHERE name ${IN_LIST}
`;

export function nameStatuses(database: Database, names: readonly string[]) {
  return byName(database.prepare<[string], NameStatus>(STATUSES).all(listOf(names)));
}
