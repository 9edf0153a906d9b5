/*
 * Admits a store purchase and reserves its money, then checks it once more before it is sent. A
 * request is first compared with what its command id already stands for, then its lines, prices
 * and total are tested against the price sheet and the wallet. The terms that come out are written
 * together with the step, the lines and the reservation. The command id doubles as the purchase id
 * throughout, and ties all these rows to each other. Refusals are thrown, and the checks
 * themselves write nothing.
 */
import { account } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { requireMoneyEvidence, walletEvidence } from '#engine/db/orders/wallet-evidence.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { accountRef } from '#engine/db/reads/surfaces.ts';
import { sql } from '#engine/db/sql.ts';
import { adoptCommand, command } from '#engine/db/work/commands.ts';
import { evidenceGrade } from '#engine/db/work/evidence.ts';
import { insertStep } from '#engine/db/work/steps.ts';
import { insertStoreLine } from '#engine/db/work/store-lines.ts';
import { type StorePurchaseLine, unitPriceOf } from '#shared/answers/store.ts';
import {
  mainQuantityOfDef,
  type PurchaseTerms,
  type StorePurchaseRow,
  storeHopId,
  storeHopOrdinals,
  storePurchase,
} from './purchases.ts';
import { type StoreSheetRow, storeEntry, storePriceSheetSurface, storeSheet } from './sheet.ts';

const MOST_LINES = 50;
const MOST_UNITS = 100;

export interface PurchaseRequest {
  commandId: string;
  accountId: string;
  lines: StorePurchaseLine[];
}

/** Whether this very request was admitted before. Its id may not serve another. */
export function isAdmitted(
  record: RecordConnection,
  { commandId, accountId, lines }: PurchaseRequest,
): boolean {
  // An unknown id means a new request. A known one must be recognised here, because requireTerms
  // would count the purchase's own reservation against it and could refuse a plain repeat.
  if (command(record, commandId) === undefined) return false;
  const admitted = storePurchase(record, commandId);
  // Lines are compared by position, so the same entries in another order count as different terms.
  // An id that belongs to a command without a purchase fails as well, since there is no account to
  // match.
  const isSame =
    admitted?.accountId === accountId &&
    admitted.lines.length === lines.length &&
    admitted.lines.every((line, index) => {
      const asked = lines[index];
      return (
        line.entry_key === asked?.entryKey &&
        line.def_index === asked.defIndex &&
        line.quantity === asked.quantity &&
        line.unit_price_cents === asked.unitPriceCents
      );
    });
  if (!isSame) throw new Error('Command id was already used for different terms');
  return true;
}

/** The terms of a purchase that the sheet and the wallet allow. Refuses any other. */
export function requireTerms(
  record: RecordConnection,
  { commandId, accountId, lines }: PurchaseRequest,
  now: string,
): PurchaseTerms {
  if (account(record, accountId) === undefined) throw new Error(`Unknown account ${accountId}`);
  if (lines.length < 1 || lines.length > MOST_LINES) {
    throw new Error(`Select between 1 and ${MOST_LINES} store entries`);
  }
  // A parsed sheet may still be old, so its freshness is graded separately just below.
  const { currency, version } = requireSheet(record, accountId);
  const evidence = evidenceGrade(record, accountId, accountRef(storePriceSheetSurface), now);
  if (evidence.grade !== 'SATISFIED') {
    throw new Error(
      `Store purchase admission requires a fresh complete price sheet (${evidence.freshness})`,
    );
  }
  requireLines(record, accountId, lines);
  // Summed only after requireLines has shown each price to equal the sheet's and each quantity to
  // be a whole number. Two units at 249 and one at 499 make 997.
  const totalCents = lines.reduce((sum, line) => sum + line.unitPriceCents * line.quantity, 0);
  // Must come before the balance is used, because walletEvidence takes the latest snapshot however
  // old it is.
  requireMoneyEvidence(record, accountId, 'Store purchase admission', now);
  requireCents(walletEvidence(record, accountId, currency).availableCents, totalCents);
  return {
    purchaseId: commandId,
    currency,
    requestedTotalCents: totalCents,
    sheetVersion: version,
    hashName: purchaseName(lines),
  };
}

/**
 * Joins the entry keys into one label and shows a quantity only above one, as in "a × 2, b".
 */
function purchaseName(lines: StorePurchaseLine[]): string {
  return lines
    .map(({ entryKey, quantity }) => (quantity > 1 ? `${entryKey} × ${quantity}` : entryKey))
    .join(', ');
}

function requireLines(record: RecordConnection, accountId: string, lines: StorePurchaseLine[]) {
  const seen = new Set<string>();
  for (const { entryKey, defIndex, quantity, unitPriceCents } of lines) {
    if (!Number.isInteger(quantity) || quantity < 1 || quantity > MOST_UNITS) {
      throw new Error(`Quantity for ${entryKey} must be 1 to ${MOST_UNITS}`);
    }
    if (!Number.isInteger(defIndex) || defIndex < 0) {
      throw new Error(`No def index is known for store entry ${entryKey}`);
    }
    // Each entry may stand on one line only. Two lines of it would together get past the limit on
    // units, and both would claim the same newly arrived items.
    if (seen.has(entryKey)) throw new Error(`Store entry ${entryKey} appears twice`);
    seen.add(entryKey);
    const entry = storeEntry(record, accountId, entryKey);
    if (!entry) throw new Error(`Store entry ${entryKey} is not on this account's price sheet`);
    const priceCents = unitPriceOf(entry);
    // The request carries the price the buyer was shown. If the sheet has moved since, the
    // purchase is refused instead of being silently repriced.
    if (priceCents !== unitPriceCents) {
      throw new Error(
        `Store price for ${entryKey} is ${priceCents}, not ${unitPriceCents}; refresh the sheet`,
      );
    }
  }
}

function requireSheet(record: RecordConnection, accountId: string): StoreSheetRow {
  const sheet = storeSheet(record, accountId);
  if (sheet?.parse_state !== 'PARSED') throw new Error('Refresh the store price sheet first');
  return sheet;
}

function requireCents(availableCents: number, totalCents: number): void {
  if (availableCents < totalCents) {
    throw new Error(`Insufficient unreserved wallet balance: ${availableCents}`);
  }
}

/**
 * The row stays ACTIVE until the purchase ends, when it is found again by account and purchase id
 * and set to CONSUMED or RELEASED.
 */
const RESERVE = sql`
  INSERT INTO reservation (account_id, ref_kind, ref_id, amount_cents, state)
  VALUES (?, 'STORE_PURCHASE', ?, ?, 'ACTIVE')
`;

/** Writes the purchase, and keeps its money away from everything else. */
export function admitPurchase(
  record: RecordConnection,
  { commandId, accountId, lines }: PurchaseRequest,
  terms: PurchaseTerms,
  now: string,
): void {
  // One transaction, so that no purchase stands without its reservation and no money is held for a
  // purchase that was never written.
  record.transaction(() => {
    adoptCommand(record, commandId, 'STORE_PURCHASE', now);
    // Comes before the lines, which hang on this step's id. The terms are kept as its params.
    const init = insertStep(record, {
      id: storeHopId(commandId, 'STORE_INIT'),
      commandId,
      accountId,
      ordinal: storeHopOrdinals.STORE_INIT,
      kind: 'STORE_INIT',
      params: terms,
      now,
    });
    for (const [index, line] of lines.entries()) {
      // The baseline is what the main inventory holds of this def index now, and arrivals are
      // later counted from it: 3 at admission and 5 afterwards make 2 new units, before other
      // purchases' share is taken off. Counted any later, it might already include the delivery.
      insertStoreLine(record, {
        step_id: init.id,
        account_id: accountId,
        line_index: index,
        entry_key: line.entryKey,
        def_index: line.defIndex,
        quantity: line.quantity,
        unit_price_cents: line.unitPriceCents,
        baseline_quantity: mainQuantityOfDef(record, accountId, line.defIndex),
        observed_quantity: 0,
      });
    }
    const { requestedTotalCents: totalCents, currency } = terms;
    record.statement(RESERVE).run(accountId, commandId, totalCents);
    const payload = { purchaseId: commandId, commandId, totalCents, currency };
    addEvent(record, accountId, 'store-purchase-admitted', payload, now);
  });
}

/** The last check before Steam hears of a purchase: prices and money are as when it was admitted. */
export function requireTermsStand(
  record: RecordConnection,
  { accountId, lines, terms }: StorePurchaseRow,
): void {
  requireSheet(record, accountId);
  // Compares with the prices stored at admission, so an entry that has left the sheet stops the
  // purchase just as a changed price does.
  for (const { entry_key: entryKey, unit_price_cents: unitPriceCents } of lines) {
    const entry = storeEntry(record, accountId, entryKey);
    if (!entry || unitPriceOf(entry) !== unitPriceCents) {
      throw new Error(`Store price for ${entryKey} changed; submit the purchase again`);
    }
  }
  // Its own reservation counts among the reserved.
  const { availableCents } = walletEvidence(record, accountId, terms.currency);
  // With 2500 requested and 300 overdrawn, 2200 can be spent and the purchase is refused. The
  // amount in the error is this one, with the purchase's own money put back.
  requireCents(availableCents + terms.requestedTotalCents, terms.requestedTotalCents);
}
