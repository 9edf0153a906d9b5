/*
 * Builds the answers about one account's store sheet and its purchases. A page of purchases first
 * takes the time of the latest change as its snapshot and checks the cursor against it, then reads
 * the ids newest first and builds each row through `storePurchaseView`. The cursor is base64url
 * JSON that holds the account, the snapshot and the place of the last row shown.
 */
import { z } from 'zod';
import type { RecordConnection } from '#engine/db/connection.ts';
import { hopsOfPurchase, storePurchase } from '#engine/db/purchases/purchases.ts';
import { storeEntries, storeSheet } from '#engine/db/purchases/sheet.ts';
import { observation } from '#engine/db/reads/observations.ts';
import { sql } from '#engine/db/sql.ts';
import type {
  StorePurchaseRecord,
  StorePurchasesPage,
  StoreSheetRecord,
} from '#shared/answers/store.ts';

const storeSheetEntryLimit = 2000;
const storePurchasesPageSize = 100;

export function storeSheetView(
  record: RecordConnection,
  accountId: string,
): StoreSheetRecord | null {
  const sheet = storeSheet(record, accountId);
  if (!sheet) return null;
  // If the observation behind the sheet is not found, the sheet counts as incomplete.
  return {
    accountId,
    version: sheet.version,
    currency: sheet.currency,
    currencyLabel: sheet.currency_label,
    observedAt: sheet.observed_at,
    parseState: sheet.parse_state,
    observationComplete: observation(record, accountId, sheet.observation_id)?.complete === 1,
    entries: storeEntries(record, accountId, storeSheetEntryLimit),
  };
}

/** None for a purchase of another account. */
export function storePurchaseView(
  record: RecordConnection,
  accountId: string,
  id: string,
): StorePurchaseRecord | null {
  const purchase = storePurchase(record, id);
  // The purchase is looked up by id alone, so the owner is checked here. An unknown id gives the
  // same null as another account's purchase.
  if (purchase?.accountId !== accountId) return null;
  const { state, terms, txnId, itemIds, error } = purchase;
  // `updatedAt` is the last of the hops' times in text order, or that of the init step when there
  // are no hops.
  return {
    id,
    commandId: id,
    accountId,
    state,
    currency: terms.currency,
    requestedTotalCents: terms.requestedTotalCents,
    sheetVersion: terms.sheetVersion,
    txnId,
    itemIds,
    createdAt: purchase.init.created_at,
    updatedAt:
      hopsOfPurchase(purchase)
        .map((hop) => hop.updated_at)
        .sort()
        .at(-1) ?? purchase.init.updated_at,
    error,
    lines: purchase.lines.map((line) => ({
      entryKey: line.entry_key,
      defIndex: line.def_index,
      quantity: line.quantity,
      unitPriceCents: line.unit_price_cents,
      observedQuantity: line.observed_quantity,
    })),
  };
}

const cursorSchema = z.object({
  accountId: z.string(),
  snapshot: z.string(),
  createdAt: z.string(),
  id: z.string(),
});

/**
 * Gives undefined for a cursor that can't be decoded, parsed or matched to the schema. The caller
 * uses null for no cursor at all, so the two must stay distinct.
 */
function readCursor(cursor: string) {
  try {
    return cursorSchema.parse(JSON.parse(Buffer.from(cursor, 'base64url').toString()));
  } catch {
    return undefined;
  }
}

const LAST_CHANGE = sql`
  SELECT COALESCE(MAX(updated_at), '') FROM work_step INDEXED BY work_step_target
  WHERE account_id = ? AND kind IN ('STORE_INIT', 'STORE_APPROVE', 'STORE_FINALIZE', 'STORE_CANCEL')
`;

const NEWEST_FIRST = sql`
  SELECT command_id FROM work_step INDEXED BY work_step_target
  WHERE account_id = @accountId AND kind = 'STORE_INIT'
    AND (@id IS NULL OR (created_at, command_id) < (@createdAt, @id))
  ORDER BY created_at DESC, command_id DESC LIMIT @limit
`;

/** Any change to a purchase of the account makes every older cursor stale. */
export function storePurchasePage(
  record: RecordConnection,
  accountId: string,
  cursor?: string,
): StorePurchasesPage {
  const snapshot = record.statement<[string], string>(LAST_CHANGE).pluck().get(accountId);
  const after = cursor === undefined ? null : readCursor(cursor);
  // An undefined `after` fails the account comparison, so an unreadable cursor is answered as
  // stale, like one from another account or snapshot.
  if (after !== null && (after?.accountId !== accountId || after.snapshot !== snapshot)) {
    return { accountId, rows: [], nextCursor: null, stalePage: true };
  }
  const place = { createdAt: after?.createdAt ?? null, id: after?.id ?? null };
  // Asks for 101 ids to show 100. The extra one only tells that another page follows.
  const ids = record
    .statement<[object], string>(NEWEST_FIRST)
    .pluck()
    .all({ accountId, ...place, limit: storePurchasesPageSize + 1 });
  const rows = ids
    .slice(0, storePurchasesPageSize)
    .flatMap((id) => storePurchaseView(record, accountId, id) ?? []);
  // The next page starts after the last row shown, not after the extra id, which would otherwise
  // be skipped. With exactly 100 ids there is no next cursor.
  const last = ids.length > storePurchasesPageSize ? rows.at(-1) : undefined;
  const next = last && { accountId, snapshot, createdAt: last.createdAt, id: last.id };
  const nextCursor = next ? Buffer.from(JSON.stringify(next)).toString('base64url') : null;
  return { accountId, rows, nextCursor, stalePage: false };
}
