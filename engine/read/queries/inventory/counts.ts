import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { PageTotals } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { remembered } from './remembered.ts';
import {
  hasInventoryFilter,
  identityNumberSql,
  queryUnits,
  selectUnits,
  unitsSql,
} from './units.ts';

interface Counts {
  rows: number;
  quantity: number;
  groups: number;
}

const COUNTS = sql`COUNT(*) AS rows, IFNULL(SUM(${unitsSql}), 0) AS quantity`;
const COUNTS_BY_KIND = sql`${COUNTS}, COUNT(DISTINCT ${identityNumberSql}) AS groups`;

/** How many rows, units and kinds a filter selects. Without one, every row counts as a group. */
export function inventoryCounts(
  record: RecordConnection,
  accounts: readonly string[],
  filter: InventoryFilter,
  now: string,
): PageTotals {
  const count = (scope: readonly string[], columns: typeof COUNTS) => {
    const query = queryUnits(selectUnits(scope, filter, now), columns);
    return (
      record.statement<unknown[], Counts>(query.sql).get(...query.params) ?? {
        rows: 0,
        quantity: 0,
        groups: 0,
      }
    );
  };
  if (hasInventoryFilter(filter)) {
    const { rows, quantity, groups } = count(accounts, COUNTS_BY_KIND);
    return { handles: rows, quantity, groups, rows };
  }
  let rows = 0;
  let quantity = 0;
  for (const account of accounts) {
    const held = remembered(record, account, 'counts', () => count([account], COUNTS));
    rows += held.rows;
    quantity += held.quantity;
  }
  return { handles: rows, quantity, groups: rows, rows };
}
