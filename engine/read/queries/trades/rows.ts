import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { TradeEntry, TradeLineIdentity, TradeListRow } from '#shared/answers/trades.ts';
import {
  forEachSource,
  linesOf,
  type TradeLineScope,
  tradeEntryScopeSql,
  tradeLineIdentitiesSql,
  tradeLineScope,
} from './lines.ts';
import { type CsfloatCheckAt, type TradeOrigin, tradeOrigin } from './origin.ts';

/** What a list shows of an entry, and what it was made from. */
export function tradeEntryRow(
  record: RecordConnection,
  entry: TradeEntry,
  check: CsfloatCheckAt,
): { scope: TradeLineScope | null; origin: TradeOrigin; row: TradeListRow } {
  const scope = tradeLineScope(record, entry);
  const origin = tradeOrigin(record, entry, scope, check);
  const sides = scope ? sidesOf(record, scope) : [];
  const [first, second] = scope ? leadingLines(record, scope, sides) : [];
  const quantity = (wanted: Side['side']) =>
    sides.find(({ side }) => side === wanted)?.quantity ?? 0;
  const prices = origin.csfloat.map((trade) => trade.priceCents);
  const priced = prices.filter((cents) => cents !== null);
  const row: TradeListRow = Object.assign({}, entry, {
    giveQuantity: quantity('GIVE'),
    receiveQuantity: quantity('RECEIVE'),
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
  });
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

function shown(line: Line) {
  const { identitySource, matchKey, defIndex, paintIndex, quality, paintWear, hashName } = line;
  return { identitySource, matchKey, defIndex, paintIndex, quality, paintWear, hashName };
}

interface Side {
  side: TradeLineIdentity['side'];
  quantity: number;
  firstLine: string;
}

const SIDES = forEachSource(
  (source) => sql`
    SELECT side, SUM(quantity) AS quantity, MIN(line_key) AS firstLine
    FROM trade_line AS line WHERE ${tradeEntryScopeSql[source]} GROUP BY side ORDER BY side DESC
  `,
);

/** What moved on each side, RECEIVE first. */
function sidesOf(record: RecordConnection, { source, accountId, id }: TradeLineScope): Side[] {
  return record.statement<[string, string], Side>(SIDES[source]).all(accountId, id);
}

const SHOWN = sql`side, groupKey, identitySource, matchKey, defIndex, paintIndex, quality, paintWear, hashName`;
type Line = Pick<TradeLineIdentity, 'side' | 'groupKey' | keyof typeof nothingShown>;

const LINE = forEachSource(
  (source) => sql`SELECT ${SHOWN} FROM (${tradeLineIdentitiesSql[source]}) WHERE lineKey = ?`,
);
const LINES_OF_SIDE = forEachSource(
  (source) => sql`
    SELECT ${SHOWN} FROM (${tradeLineIdentitiesSql[source]}) WHERE side = ? ORDER BY lineKey
  `,
);

/** One line of each side, else two that differ: what tells the trade best in two pictures. */
function leadingLines(
  record: RecordConnection,
  scope: TradeLineScope,
  sides: readonly Side[],
): Line[] {
  const lines = linesOf(scope);
  if (sides.length !== 1) {
    const lineOf = record.statement<unknown[], Line>(LINE[scope.source]);
    return sides.flatMap((side) => lineOf.get(...lines, side.firstLine) ?? []);
  }
  const inOrder = record.statement<unknown[], Line>(LINES_OF_SIDE[scope.source]);
  const leading: Line[] = [];
  // A trade can move hundreds of one thing, so read on only until something else comes.
  for (const line of inOrder.iterate(...lines, sides[0]?.side)) {
    if (leading.length < 2) leading.push(line);
    else if (line.groupKey !== leading[0]?.groupKey) leading[1] = line;
    if (leading.length === 2 && leading[0]?.groupKey !== leading[1]?.groupKey) break;
  }
  return leading;
}
