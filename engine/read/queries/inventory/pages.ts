import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page, PageTotals, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { type CursorValue, decodePageCursor, encodePageCursor } from '../cursor.ts';
import { bindingOf, staleSortedPage } from '../paging.ts';
import { boundResponse, distinctScopeAccounts, pageSizeOf, revisionOf } from '../scope.ts';
import { inventoryCounts } from './counts.ts';
import { pageInventorySorted } from './sorted.ts';
import { inventoryRows, queryUnits, rowsOfUnits, selectUnits } from './units.ts';

export interface InventoryPageRequest {
  accountIds: readonly string[];
  pageSize?: number | undefined;
  sort?: 'localId' | 'defIndex' | 'keys' | 'kinds' | 'float' | 'seen' | undefined;
  /** Match keys, or match keys with their wear band, in the order their units shall have. */
  keyOrder?: readonly string[] | undefined;
  direction?: 'asc' | 'desc' | undefined;
  cursor?: string | null | undefined;
  filter?: InventoryFilter | undefined;
}

/** One page of what the accounts hold. */
export function pageInventory(
  record: RecordConnection,
  request: InventoryPageRequest,
  now: string,
): Page<InventoryRow> | StalePage {
  const { sort = 'localId' } = request;
  if (sort !== 'localId' && sort !== 'defIndex') {
    return pageInventorySorted(record, { ...request, sort }, now);
  }
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const size = pageSizeOf(request.pageSize);
  const filter = request.filter ?? {};
  const binding = bindingOf('inventory', accounts, { filter, sort });
  const revision = revisionOf(record, accounts);
  const placeOf = (row: InventoryRow): CursorValue[] =>
    sort === 'localId' ? [row.accountId, row.rowKey] : [row.accountId, row.defIndex, row.rowKey];

  let after: CursorValue[] | undefined;
  if (request.cursor) {
    const cursor = decodePageCursor(request.cursor);
    const places = sort === 'localId' ? 2 : 3;
    if (
      cursor.binding !== binding ||
      cursor.revision !== revision ||
      cursor.after.length !== places
    ) {
      return staleSortedPage;
    }
    after = cursor.after;
  }

  // Counting the units of named kinds takes longer than finding a page of them.
  const counted = filter.matchKeys === undefined;
  const total = counted ? inventoryCounts(record, accounts, filter, now) : undefined;
  const units = selectUnits(accounts, filter, now);
  const found =
    sort === 'localId'
      ? inventoryRows(
          record,
          units,
          after && [String(after[0]), String(after[1])],
          size + 1,
          total !== undefined && total.rows < FEW,
        )
      : rowsByDefinition(record, units, after, size + 1);
  const rows = found.slice(0, size);
  const hasNext = found.length > size;
  const last = rows.at(-1);
  return boundResponse({
    kind: 'page',
    requestId: randomUUID(),
    revision,
    rows,
    nextCursor:
      hasNext && last !== undefined
        ? encodePageCursor({ binding, revision, after: placeOf(last) })
        : null,
    hasNext,
    total: total ?? pageTotals(rows, hasNext),
  });
}

const FEW = 400;

function rowsByDefinition(
  record: RecordConnection,
  units: ReturnType<typeof selectUnits>,
  after: readonly CursorValue[] | undefined,
  limit: number,
): InventoryRow[] {
  const keys = sql`item.account_id, item.def_index, item.local_id`;
  const query = queryUnits(units, sql`item.local_id`, {
    sql: sql`${after ? sql`AND (${keys}) > (?, ?, ?)` : sql``} ORDER BY ${keys} LIMIT ?`,
    params: [...(after ?? []), limit],
  });
  const localIds = record
    .statement<unknown[], string>(query.sql)
    .pluck()
    .all(...query.params);
  return rowsOfUnits(record, localIds);
}

/** What one page can say of the whole: its own rows, and one more when others follow. */
function pageTotals(rows: readonly InventoryRow[], hasNext: boolean): PageTotals {
  const more = hasNext ? 1 : 0;
  const count = rows.length + more;
  const quantity = rows.reduce((sum, row) => sum + row.quantity, more);
  return { handles: count, quantity, groups: count, rows: count };
}
