import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import { bandKeySql } from '#shared/items/wear.ts';
import { keysetPage } from '../paging.ts';
import { distinctScopeAccounts, sha256Json } from '../scope.ts';
import { inventoryCounts } from './counts.ts';
import type { InventoryPageRequest } from './pages.ts';
import { queryUnits, rowsOfUnits, selectUnits, withList } from './units.ts';

type Sort = 'keys' | 'kinds' | 'float' | 'seen';

const SORT_KEYS: Readonly<Record<Sort, readonly string[]>> = {
  keys: ['place', 'wear', 'accountId', 'rowKey'],
  kinds: ['place', 'wear', 'accountId', 'rowKey'],
  float: ['wear', 'accountId', 'rowKey'],
  seen: ['firstSeen', 'accountId', 'rowKey'],
};

const PLACES = sql`
  ordered AS MATERIALIZED (SELECT value AS name, key AS place FROM json_each(?))
`;

/** The columns that a page is ordered and resumed by. What a unit lacks puts it last either way. */
function keyColumns(sort: Sort, descending: boolean): Sql {
  const last = (ascending: Sql, otherwise: Sql) => (descending ? otherwise : ascending);
  const unit = sql`item.account_id AS accountId, item.local_id AS rowKey`;
  const wear = sql`IFNULL(item.paint_wear, ${last(sql`2`, sql`-1`)}) AS wear`;
  const placeOf = (name: Sql) => sql`IFNULL(
    (SELECT place FROM ordered WHERE ordered.name = ${name}), ${last(sql`1000000`, sql`-1`)}
  ) AS place`;
  switch (sort) {
    case 'keys':
      return sql`${unit}, ${wear}, ${placeOf(itemIdentitySql)}`;
    case 'kinds':
      return sql`${unit}, ${wear}, ${placeOf(bandKeySql(itemIdentitySql, sql`item.paint_wear`))}`;
    case 'float':
      return sql`${unit}, ${wear}`;
    case 'seen':
      return sql`${unit}, IFNULL(
        (SELECT finished_at FROM observation WHERE observation.id = item.first_seen_obs),
        ${last(sql`'~'`, sql`''`)}
      ) AS firstSeen`;
  }
}

/** One page in an order that runs through all accounts. */
export function pageInventorySorted(
  record: RecordConnection,
  request: InventoryPageRequest & { sort: Sort },
  now: string,
): Page<InventoryRow> | StalePage {
  const { sort } = request;
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const filter = request.filter ?? {};
  const keyOrder = [...new Set(request.keyOrder)];
  const byKind = sort === 'keys' || sort === 'kinds';
  const units = withList(selectUnits(accounts, filter, now), PLACES, JSON.stringify(keyOrder));
  const bound = byKind ? { ...filter, keyOrder: sha256Json(keyOrder) } : filter;
  return keysetPage<InventoryRow>(
    record,
    { ...request, filter: bound },
    {
      domain: 'inventory',
      query: queryUnits(units, keyColumns(sort, request.direction === 'desc')),
      sortKeys: SORT_KEYS[sort],
      total: () => inventoryCounts(record, accounts, filter, now),
      rows: (found) =>
        rowsOfUnits(
          record,
          found.map(({ rowKey }) => String(rowKey)),
        ),
    },
  );
}
