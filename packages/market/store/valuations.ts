import type { Database } from 'better-sqlite3';
import type { ValuationSnapshot } from '#shared/answers/valuation.ts';
import { IN_LIST, listOf } from './columns.ts';

const OF_DAY = `account_id = :accountId AND day = :day AND basis = :basis`;
const LACKED_LESS = `SELECT 1 FROM valuation_unread WHERE ${OF_DAY} AND names < :namesUnread`;
const PUT_LACK = `REPLACE INTO valuation_unread VALUES (:accountId, :day, :basis, :namesUnread)`;
const FORGET_DAY = `DELETE FROM valuation_snapshot WHERE ${OF_DAY}`;
const PUT_SUBTOTAL = `
  INSERT INTO valuation_snapshot VALUES (
    :accountId, :day, :basis, :currency, :cents, :namesPriced, :namesUnpriced, :unitsUnpriced, :fxAsOf
  )
`;

interface DayFigure extends Omit<ValuationSnapshot, 'currency' | 'cents'> {
  /** Kinds that have no price for want of a read or of an exchange rate. */
  namesUnread: number;
}

/**
 * Keeps one account's value of a day and basis, unless a figure that lacked fewer prices is kept. How
 * much was priced says nothing: what has moved to another account would count in both. Nor does what
 * nobody can price: a medal that was earned at noon would keep the day at its morning's value.
 * The subtotals are replaced together: items that were priced in euros at noon and in dollars at
 * night would otherwise count twice.
 */
export function putValuationSnapshot(
  database: Database,
  figure: DayFigure,
  subtotals: readonly { currency: string; cents: number }[],
): void {
  const put = database.transaction(() => {
    if (database.prepare(LACKED_LESS).get(figure)) return;
    database.prepare(PUT_LACK).run(figure);
    database.prepare(FORGET_DAY).run(figure);
    for (const { currency, cents } of subtotals) {
      database.prepare(PUT_SUBTOTAL).run({ ...figure, currency, cents });
    }
  });
  // What has begun to read is refused a write, and does not wait, while prices are being stored.
  put.immediate();
}

const SNAPSHOTS = `
  SELECT account_id AS accountId, day, basis, currency, cents, names_priced AS namesPriced,
    names_unpriced AS namesUnpriced, units_unpriced AS unitsUnpriced, fx_as_of AS fxAsOf
  FROM valuation_snapshot WHERE account_id ${IN_LIST}
  ORDER BY day, account_id, basis, currency
`;

export function valuationSnapshots(database: Database, accountIds: readonly string[]) {
  return database.prepare<[string], ValuationSnapshot>(SNAPSHOTS).all(listOf(accountIds));
}

const FORGET_ACCOUNT = 'DELETE FROM valuation_snapshot WHERE account_id = ?';
const FORGET_LACKS = 'DELETE FROM valuation_unread WHERE account_id = ?';

export function forgetValuations(database: Database, accountId: string): void {
  database.transaction(() => {
    for (const query of [FORGET_ACCOUNT, FORGET_LACKS]) database.prepare(query).run(accountId);
  })();
}

const LAST_DAY = `SELECT MAX(day) FROM valuation_snapshot WHERE account_id ${IN_LIST}`;

export function lastValuationDay(database: Database, accountIds: readonly string[]): string | null {
  return database.prepare<[string], string>(LAST_DAY).pluck().get(listOf(accountIds)) ?? null;
}
