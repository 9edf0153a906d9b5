import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { bandKeySql, wearBandSql } from '#shared/items/wear.ts';
import type { CursorValue } from '../cursor.ts';
import { type KeyRow, keysetPage, type Place, rowsInOrder } from '../paging.ts';
import { distinctScopeAccounts, sha256Json } from '../scope.ts';
import { inventoryCounts } from './counts.ts';
import type { InventoryPageRequest } from './pages.ts';
import {
  andWhere,
  queryUnits,
  rowsOfUnits,
  selectUnits,
  type UnitSelection,
  withList,
} from './units.ts';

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
  const descending = request.direction === 'desc';
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const filter = request.filter ?? {};
  const keyOrder = [...new Set(request.keyOrder)];
  const byKind = sort === 'keys' || sort === 'kinds';
  const selected = selectUnits(accounts, filter, now);
  const units = withList(selected, PLACES, JSON.stringify(keyOrder));
  // No index leads to what was seen first. Over more than a few accounts, reading all units in a row
  // is quicker than being led to each of them.
  if (sort === 'seen' && accounts.length > 2 && selected.from === sql`item`) {
    units.from = sql`item NOT INDEXED`;
  }
  const bound = byKind ? { ...filter, keyOrder: sha256Json(keyOrder) } : filter;
  return keysetPage<InventoryRow>(
    record,
    { ...request, filter: bound },
    {
      domain: 'inventory',
      query: queryUnits(units, keyColumns(sort, descending)),
      sortKeys: SORT_KEYS[sort],
      total: () => inventoryCounts(record, accounts, filter, now),
      seek: (after, count, total) => {
        // Where few units are selected, looking at all of them is quicker.
        if (total.rows < MANY) return undefined;
        const wanted = { record, accounts, filter, now, descending, after, count };
        if (sort === 'float') return nextByWear(wanted);
        return byKind ? nextByKind(wanted, sort, keyOrder) : undefined;
      },
      rows: (found) =>
        rowsOfUnits(
          record,
          found.map(({ rowKey }) => String(rowKey)),
        ),
    },
  );
}

const MANY = 5000;

interface Wanted {
  record: RecordConnection;
  accounts: readonly string[];
  filter: InventoryFilter;
  now: string;
  descending: boolean;
  after: Place | undefined;
  count: number;
}

/** The next units by wear: the first of each account, found by the index over it, then merged. */
function nextByWear(wanted: Wanted): KeyRow[] | undefined {
  const { record, accounts, filter, now, descending, after, count } = wanted;
  const order = { keys: SORT_KEYS.float, descending };
  const found = accounts.flatMap((account) => {
    let units: UnitSelection = {
      ...selectUnits([account], filter, now),
      from: sql`item INDEXED BY item_account_paint_wear`,
    };
    units = andWhere(units, sql`item.paint_wear IS NOT NULL`);
    if (after !== undefined) {
      const onward = descending ? sql`item.paint_wear <= ?` : sql`item.paint_wear >= ?`;
      units = andWhere(units, onward, after[1]);
    }
    const columns = sql`
      item.account_id AS accountId, item.local_id AS rowKey, item.paint_wear AS wear
    `;
    return rowsInOrder(record, queryUnits(units, columns), order, after, count);
  });
  const turn = descending ? -1 : 1;
  const compare = (one: KeyRow, other: KeyRow) => {
    for (const key of SORT_KEYS.float) {
      const [a, b] = [one[key] as CursorValue, other[key] as CursorValue];
      if (a !== b) return a < b ? -turn : turn;
    }
    return 0;
  };
  return found.length < count ? undefined : found.sort(compare).slice(0, count);
}

/**
 * The next units by kind: the kinds come in an order already, so their units are found a few kinds
 * at a time.
 */
function nextByKind(
  wanted: Wanted,
  sort: 'keys' | 'kinds',
  keyOrder: readonly string[],
): KeyRow[] | undefined {
  const { record, accounts, filter, now, descending, after, count } = wanted;
  const order = { keys: SORT_KEYS[sort], descending };
  const kinds = keyOrder.map((name, place) => {
    const at = sort === 'kinds' ? name.lastIndexOf('@') : name.length;
    const band = name.slice(at + 1);
    return [name.slice(0, at), band === '' ? null : Number(band), place];
  });
  if (descending) kinds.reverse();
  const start = after === undefined ? 0 : kinds.findIndex(([, , place]) => place === after[1]);
  if (start < 0) return undefined;

  const selected = selectUnits(accounts, filter, now);
  const ofKind = andWhere(
    { ...selected, from: sql`sought CROSS JOIN item INDEXED BY item_identity_match` },
    sort === 'keys'
      ? sql`(${itemIdentitySql}) = sought.match_key`
      : sql`(${itemIdentitySql}) = sought.match_key
          AND ${wearBandSql(sql`item.paint_wear`)} IS sought.band`,
  );
  const columns = sql`
    item.account_id AS accountId, item.local_id AS rowKey, sought.place AS place,
    IFNULL(item.paint_wear, ${descending ? sql`-1` : sql`2`}) AS wear
  `;
  const found: KeyRow[] = [];
  let next = start;
  for (let some = 8; next < kinds.length && some <= MOST_KINDS; some *= 4) {
    const few = JSON.stringify(kinds.slice(next, next + some));
    const query = queryUnits(withList(ofKind, SOUGHT, few), columns);
    found.push(...rowsInOrder(record, query, order, after, count - found.length));
    if (found.length >= count) return found;
    next += some;
  }
  return undefined;
}

const MOST_KINDS = 512;

const SOUGHT = sql`
  sought AS MATERIALIZED (
    SELECT value ->> 0 AS match_key, value ->> 1 AS band, value ->> 2 AS place FROM json_each(?)
  )
`;
