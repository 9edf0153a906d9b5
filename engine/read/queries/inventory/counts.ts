import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { sql } from '#engine/db/sql.ts';
import type { PageTotals } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { sha256Json } from '../scope.ts';
import { remembered } from './remembered.ts';
import { hasInventoryFilter, hasTimeFilter, queryUnits, selectUnits, unitsSql } from './units.ts';

interface Kind {
  matchKey: string | null;
  rows: number;
  quantity: number;
}

const ROWS_AND_UNITS = sql`COUNT(*) AS rows, IFNULL(SUM(${unitsSql}), 0) AS quantity`;
const BY_KIND = { sql: sql`GROUP BY matchKey`, params: [] };

// An individual unit is one unit, so the index alone counts them.
const EVERYTHING = sql`
  SELECT NULL AS matchKey, COUNT(*) AS rows, COUNT(*) AS quantity
  FROM item INDEXED BY item_unit_kind
  WHERE account_id = @account AND unit_kind = 'individual' AND location <> 'MISSING'
  UNION ALL
  SELECT NULL, COUNT(*), IFNULL(SUM(quantity), 0)
  FROM item INDEXED BY item_unit_kind
  WHERE account_id = @account AND unit_kind = 'fungible' AND location <> 'MISSING'
`;

/** How many rows, units and kinds a filter selects. Without one, every row counts as a group. */
export function inventoryCounts(
  record: RecordConnection,
  accounts: readonly string[],
  filter: InventoryFilter,
  now: string,
): PageTotals {
  const filtered = hasInventoryFilter(filter);
  const question = `counts ${sha256Json(filter)}`;
  const kinds = new Set<string | null>();
  let rows = 0;
  let quantity = 0;
  for (const account of accounts) {
    const count = (): Kind[] => {
      if (!filtered) return record.statement<[object], Kind>(EVERYTHING).all({ account });
      const units = selectUnits([account], filter, now);
      const columns = sql`${itemIdentitySql} AS matchKey, ${ROWS_AND_UNITS}`;
      const query = queryUnits(units, columns, BY_KIND);
      return record.statement<unknown[], Kind>(query.sql).all(...query.params);
    };
    for (const kind of remembered(record, account, question, count, hasTimeFilter(filter))) {
      kinds.add(kind.matchKey);
      rows += kind.rows;
      quantity += kind.quantity;
    }
  }
  return { handles: rows, quantity, groups: filtered ? kinds.size : rows, rows };
}
