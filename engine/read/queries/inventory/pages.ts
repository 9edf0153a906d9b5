import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page, PageTotals, StalePage } from '#shared/answers/page.ts';
import type { CursorValue } from '../cursor.ts';
import { answerPage, openPage, staleSortedPage } from '../page.ts';
import { type Choice, choiceOf, chosenUnits, type InventoryPageRequest } from './chosen.ts';
import { inventoryCounts } from './counts.ts';
import { pageInventorySorted } from './sorted.ts';
import { rowsOfUnits, unitsInOrder } from './units.ts';

/** One page of what the accounts hold. */
export function pageInventory(
  record: RecordConnection,
  request: InventoryPageRequest,
  now: string,
): Page<InventoryRow> | StalePage {
  const { sort = 'localId', filter } = request;
  if (sort !== 'localId' && sort !== 'defIndex') {
    return pageInventorySorted(record, { ...request, sort }, now);
  }
  const order = ORDERS[sort];
  const choice = choiceOf(record, request, now);
  // These orders have one direction, whatever the request says.
  const asked = { ...request, filter: { name: choice.name }, sort, direction: undefined };
  const page = openPage(record, 'inventory', asked, 1 + order.keys.length);
  if (page === null) return staleSortedPage;
  const { accounts, size, after } = page;

  // Counting the units of named kinds takes longer than finding a page of them.
  const counted = filter?.matchKeys === undefined;
  const total = counted ? inventoryCounts(record, accounts, choice) : undefined;
  // Later pages go on with what the first one chose, also in accounts that its rows do not reach.
  if (choice.asOf !== undefined)
    for (const account of accounts) chosenUnits(record, account, choice);
  const found = nextRows(record, accounts, choice, order.sql, after, size + 1);
  const rows = found.slice(0, size);
  const last = found.length > size ? rows.at(-1) : undefined;
  return answerPage(
    page,
    rows,
    last ? [last.accountId, ...order.keys.map((key) => last[key])] : null,
    total ?? pageTotals(rows, last !== undefined),
  );
}

/** Within an account. The accounts follow one another. */
const ORDERS = {
  localId: { sql: sql`item.local_id`, keys: ['rowKey'] },
  defIndex: { sql: sql`item.def_index, item.local_id`, keys: ['defIndex', 'rowKey'] },
} as const;

function nextRows(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
  order: (typeof ORDERS)[keyof typeof ORDERS]['sql'],
  after: readonly CursorValue[] | undefined,
  count: number,
): InventoryRow[] {
  const [reached, ...place] = after ?? [];
  const localIds: string[] = [];
  const start = after === undefined ? 0 : accounts.indexOf(String(reached));
  for (const account of accounts.slice(start)) {
    const behind = account === reached ? place : undefined;
    const units = chosenUnits(record, account, choice);
    localIds.push(...unitsInOrder(record, units, order, behind, count - localIds.length));
    if (localIds.length === count) break;
  }
  return rowsOfUnits(record, localIds);
}

/** What one page can say of the whole: its own rows, and one more when others follow. */
function pageTotals(rows: readonly InventoryRow[], hasNext: boolean): PageTotals {
  const more = hasNext ? 1 : 0;
  const count = rows.length + more;
  const quantity = rows.reduce((sum, row) => sum + row.quantity, more);
  return { handles: count, quantity, groups: count, rows: count };
}
