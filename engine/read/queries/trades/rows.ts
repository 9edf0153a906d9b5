import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { TradeEntry, TradeLineIdentity, TradeListRow } from '#shared/answers/trades.ts';
import {
  type TradeLineScope,
  tradeEntryScopeSql,
  tradeLineIdentities,
  tradeLineScope,
} from './lines.ts';
import { type TradeOrigin, tradeOrigin } from './origin.ts';

/** What a list shows of an entry, and what it was made from. */
export function tradeEntryRow(
  record: RecordConnection,
  entry: TradeEntry,
): { scope: TradeLineScope | null; origin: TradeOrigin; row: TradeListRow } {
  const scope = tradeLineScope(record, entry);
  const origin = tradeOrigin(record, entry, scope);
  const [first, second] = scope ? leadingLines(record, scope) : [];
  const prices = origin.csfloat.map((trade) => trade.priceCents);
  const priced = prices.filter((cents) => cents !== null);
  const row: TradeListRow = {
    ...entry,
    ...(scope ? quantities(record, scope) : { giveQuantity: 0, receiveQuantity: 0 }),
    origin: origin.origin,
    csfloatCheck: origin.csfloatCheck,
    csfloatTrades: prices.length,
    csfloatPriceCents:
      prices.length > 0 && priced.length === prices.length
        ? priced.reduce((sum, cents) => sum + cents, 0)
        : null,
    transferCommandId: origin.transfer?.commandId ?? null,
    ...(first ? shown(first) : nothingShown),
    second: second ? { side: second.side, ...shown(second) } : null,
  };
  return { scope, origin, row };
}

const nothingShown = {
  identitySource: null,
  matchKey: '',
  defIndex: null,
  paintIndex: null,
  quality: null,
  paintWear: null,
  hashName: null,
};

function shown(line: TradeLineIdentity) {
  const { identitySource, matchKey, defIndex, paintIndex, quality, paintWear, hashName } = line;
  return { identitySource, matchKey, defIndex, paintIndex, quality, paintWear, hashName };
}

function quantities(
  record: RecordConnection,
  scope: TradeLineScope,
): { giveQuantity: number; receiveQuantity: number } {
  const lines = tradeEntryScopeSql(scope);
  return record
    .statement<unknown[], { giveQuantity: number; receiveQuantity: number }>(sql`
      SELECT COALESCE(SUM(quantity) FILTER (WHERE side = 'GIVE'), 0) AS giveQuantity,
        COALESCE(SUM(quantity) FILTER (WHERE side = 'RECEIVE'), 0) AS receiveQuantity
      FROM trade_line AS line WHERE ${lines.sql}
    `)
    .get(...lines.params) as { giveQuantity: number; receiveQuantity: number };
}

/** One line of each side, else two that differ: what tells the trade best in two pictures. */
function leadingLines(record: RecordConnection, scope: TradeLineScope): TradeLineIdentity[] {
  const lines = tradeLineIdentities(scope);
  return record
    .statement<unknown[], TradeLineIdentity>(sql`
      SELECT * FROM (
        SELECT *,
          ROW_NUMBER() OVER (PARTITION BY side ORDER BY lineKey) AS nth_of_side,
          ROW_NUMBER() OVER (PARTITION BY side, groupKey ORDER BY lineKey) AS nth_of_group
        FROM (${lines.sql})
      )
      ORDER BY nth_of_side > 1, nth_of_group > 1, side DESC, lineKey
      LIMIT 2
    `)
    .all(...lines.params);
}
