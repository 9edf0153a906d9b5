/*
 * Keeps one price sheet per account, with its entries in a second table. What a walk saw is stored
 * in one of three ways: publishSheet replaces sheet and entries, confirmSheet only renews the
 * sighting, and markUnparseable flags the sheet and leaves the entries. The entry readers do not
 * look at parse_state, which stands only on the row from storeSheet.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { StoreSheetEntry, StoreSheetRecord } from '#shared/answers/store.ts';

export const storePriceSheetSurface = 'gc-store-price-sheet';

export interface StoreSheetRow {
  account_id: string;
  /** The walk that last read or confirmed the sheet. */
  observation_id: number;
  version: number;
  currency: number;
  currency_label: string;
  observed_at: string;
  /**
   * Counted when the sheet is published. It stays as it was when a kept sheet is later marked
   * UNPARSEABLE.
   */
  entry_count: number;
  parse_state: StoreSheetRecord['parseState'];
}

const SHEET = sql`SELECT * FROM store_price_sheet WHERE account_id = ?`;

export function storeSheet(record: RecordConnection, accountId: string): StoreSheetRow | undefined {
  return record.statement<[string], StoreSheetRow>(SHEET).get(accountId);
}

/**
 * Ends in its WHERE clause without an order, so that the two queries below can append to it. The
 * aliases give the rows the field names of StoreSheetEntry.
 */
const ENTRIES = sql`
  SELECT entry_key AS entryKey, category_tags AS categoryTags, price_cents AS priceCents,
    sale_price_cents AS salePriceCents
  FROM store_price_entry WHERE account_id = ?
`;

const FIRST_ENTRIES = sql`${ENTRIES} ORDER BY entry_key LIMIT ?`;

/**
 * The limit cuts after sorting by key, so the same entries come back each time while the sheet is
 * unchanged.
 */
export function storeEntries(
  record: RecordConnection,
  accountId: string,
  limit: number,
): StoreSheetEntry[] {
  return record.statement<[string, number], StoreSheetEntry>(FIRST_ENTRIES).all(accountId, limit);
}

const ENTRY = sql`${ENTRIES} AND entry_key = ?`;

export function storeEntry(
  record: RecordConnection,
  accountId: string,
  entryKey: string,
): StoreSheetEntry | undefined {
  return record.statement<[string, string], StoreSheetEntry>(ENTRY).get(accountId, entryKey);
}

/**
 * These names are also the named parameters of the statements below, so renaming a field means
 * changing the SQL too.
 */
interface Sighting {
  observationId: number;
  observedAt: string;
}

interface SeenSheet extends Sighting {
  version: number;
  currency: number;
  currencyLabel: string;
  entries: StoreSheetEntry[];
}

/**
 * Shared by both inserts, whose values must follow this column order.
 */
const SHEET_COLUMNS = sql`
  store_price_sheet (
    account_id, observation_id, version, currency, currency_label, observed_at, entry_count,
    parse_state
  )
`;

/**
 * Replaces the whole row, so a sheet that was UNPARSEABLE becomes PARSED again with the next one
 * published.
 */
const PUT_SHEET = sql`
  INSERT OR REPLACE INTO ${SHEET_COLUMNS} VALUES (
    @accountId, @observationId, @version, @currency, @currencyLabel, @observedAt, @count, 'PARSED'
  )
`;

const DELETE_ENTRIES = sql`DELETE FROM store_price_entry WHERE account_id = ?`;

const INSERT_ENTRY = sql`
  INSERT INTO store_price_entry (
    account_id, entry_key, version, category_tags, price_cents, sale_price_cents
  )
  VALUES (@accountId, @entryKey, @version, @categoryTags, @priceCents, @salePriceCents)
`;

export function publishSheet(
  record: RecordConnection,
  accountId: string,
  { entries, ...sheet }: SeenSheet,
): void {
  // One transaction, so that no reader finds a new version with old entries or half a list.
  record.transaction(() => {
    record.statement<[object]>(PUT_SHEET).run({ accountId, ...sheet, count: entries.length });
    // Entries that the new sheet no longer has would otherwise remain and still be found by key.
    record.statement(DELETE_ENTRIES).run(accountId);
    for (const entry of entries) {
      record.statement<[object]>(INSERT_ENTRY).run({ accountId, version: sheet.version, ...entry });
    }
  });
}

/**
 * Version, entries and parse_state stay untouched. For an account without a sheet no row changes.
 */
const CONFIRM_SHEET = sql`
  UPDATE store_price_sheet SET observation_id = @observationId, observed_at = @observedAt
  WHERE account_id = @accountId
`;

/** The store still has the sheet that is kept. */
export function confirmSheet(record: RecordConnection, accountId: string, seen: Sighting): void {
  record.statement<[object]>(CONFIRM_SHEET).run({ accountId, ...seen });
}

/**
 * An account without a sheet gets a row with version 0 and no entries. On an existing row only the
 * parse state and the sighting change, so version and currency still describe the entries that are
 * kept.
 */
const MARK_UNPARSEABLE = sql`
  INSERT INTO ${SHEET_COLUMNS}
  VALUES (@accountId, @observationId, 0, 0, '', @observedAt, 0, 'UNPARSEABLE')
  ON CONFLICT (account_id) DO UPDATE SET
    parse_state = 'UNPARSEABLE', observation_id = @observationId, observed_at = @observedAt
`;

/** The entries that are kept can still be shown, but no longer bought. */
export function markUnparseable(record: RecordConnection, accountId: string, seen: Sighting): void {
  record.statement<[object]>(MARK_UNPARSEABLE).run({ accountId, ...seen });
}
