import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import { bandKeySql } from '#shared/items/wear.ts';
import { appliedAccessoryClauses } from '../applied.ts';
import { type KeyRow, keysetPage, mergedRows, type Place, rowsInOrder } from '../paging.ts';
import { distinctScopeAccounts, sha256Json } from '../scope.ts';
import { type Choice, choiceOf, chosenParts, type InventoryPageRequest } from './chosen.ts';
import { inventoryCounts } from './counts.ts';
import {
  andWhere,
  hasInventoryFilter,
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

const NAMES: Readonly<Record<'keys' | 'kinds', Sql>> = {
  keys: itemIdentitySql,
  kinds: bandKeySql(itemIdentitySql, sql`item.paint_wear`),
};

// Joined, as looking it up for each unit by itself takes twice as long.
const FIRST_SIGHT = sql`LEFT JOIN observation AS sight ON sight.id = item.first_seen_obs`;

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
    case 'kinds':
      return sql`${unit}, ${wear}, ${placeOf(NAMES[sort])}`;
    case 'float':
      return sql`${unit}, ${wear}`;
    case 'seen':
      return sql`${unit}, IFNULL(sight.finished_at, ${last(sql`'~'`, sql`''`)}) AS firstSeen`;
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
  const choice = choiceOf(record, request, now);
  const keyOrder = [...new Set(request.keyOrder)];
  const byKind = sort === 'keys' || sort === 'kinds';
  const places = JSON.stringify(byKind ? keyOrder : []);
  const bound = { name: choice.name, ...(byKind && { keyOrder: sha256Json(keyOrder) }) };
  return keysetPage<InventoryRow>(
    record,
    { ...request, filter: bound },
    {
      domain: 'inventory',
      query: () =>
        partsOf(record, accounts, choice, sort).map((units) => {
          const from = sort === 'seen' ? sql`${units.from} ${FIRST_SIGHT}` : units.from;
          const ordered = withList({ ...units, from }, PLACES, places);
          return queryUnits(ordered, keyColumns(sort, descending));
        }),
      sortKeys: SORT_KEYS[sort],
      total: () => inventoryCounts(record, accounts, choice),
      seek: (after, count, total) => {
        // Where few units are chosen, looking at all of them is quicker.
        if (total.rows < MANY) return undefined;
        const wanted = { record, accounts, choice, descending, after, count };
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

const SLICE = 40_000;
const LAST_UNIT = sql`SELECT MAX(rowid) FROM item`;

/** The chosen units in parts that can be put in order one after the other. */
function partsOf(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
  sort: Sort,
): UnitSelection[] {
  // No index leads to what was seen first. Over more than a few accounts, reading all units as they
  // are stored is quicker than being led to each of them.
  if (sort !== 'seen' || accounts.length < 3 || hasInventoryFilter(choice.filter)) {
    return chosenParts(record, accounts, choice);
  }
  const last = record.statement<[], number | null>(LAST_UNIT).pluck().get() ?? 0;
  const units = { ...selectUnits(accounts, {}, choice.now), from: sql`item NOT INDEXED` };
  return Array.from({ length: Math.ceil(last / SLICE) }, (_, slice) =>
    andWhere(units, sql`item.rowid > ? AND item.rowid <= ?`, slice * SLICE, (slice + 1) * SLICE),
  );
}

const MANY = 5000;

interface Wanted {
  record: RecordConnection;
  accounts: readonly string[];
  choice: Choice;
  descending: boolean;
  after: Place | undefined;
  count: number;
}

/** The next units by wear: the first of each account, found by the index over it, then merged. */
function nextByWear(wanted: Wanted): KeyRow[] | undefined {
  const { record, accounts, choice, descending, after, count } = wanted;
  const order = { keys: SORT_KEYS.float, descending };
  const found = accounts.map((account) => {
    const chosen = selectUnits([account], choice.filter, choice.now);
    let units = andWhere(
      { ...chosen, from: sql`item INDEXED BY item_account_paint_wear` },
      sql`item.paint_wear IS NOT NULL`,
    );
    if (after !== undefined) {
      const onward = descending ? sql`item.paint_wear <= ?` : sql`item.paint_wear >= ?`;
      units = andWhere(units, onward, after[1]);
    }
    const columns = sql`
      item.account_id AS accountId, item.local_id AS rowKey, item.paint_wear AS wear
    `;
    return rowsInOrder(record, queryUnits(units, columns), order, after, count);
  });
  const next = mergedRows(found, order, count);
  return next.length < count ? undefined : next;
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
  const { record, accounts, choice, descending, after, count } = wanted;
  // Only named kinds are sought, and of their few units each is asked what it carries.
  const { matchKeys, applied = [], ...others } = choice.filter;
  const kindOf = (name: string) => (sort === 'kinds' ? name.slice(0, name.lastIndexOf('@')) : name);
  const ordered = new Set(keyOrder.map(kindOf));
  // A filter may name most kinds of the game, and only those in the order matter.
  const named = matchKeys && new Set(matchKeys.filter((key) => ordered.has(key)));
  const order = { keys: SORT_KEYS[sort], descending };
  const kinds = keyOrder.flatMap((name, place) => {
    const matchKey = kindOf(name);
    // Or all units of the kinds before the first named one would be looked at in vain.
    return named?.has(matchKey) === false ? [] : [[matchKey, name, place]];
  });
  if (descending) kinds.reverse();
  const start = after === undefined ? 0 : kinds.findIndex(([, , place]) => place === after[1]);
  if (start < 0) return undefined;

  const unit = { accountId: sql`item.account_id`, localId: sql`item.local_id` };
  const chosen = appliedAccessoryClauses(applied, unit).reduce(
    (units, carries) => andWhere(units, carries.sql, ...carries.params),
    selectUnits(accounts, others, choice.now),
  );
  const ofKind = andWhere(
    { ...chosen, from: sql`sought CROSS JOIN item INDEXED BY item_identity_match` },
    sql`(${itemIdentitySql}) = sought.match_key AND (${NAMES[sort]}) = sought.name`,
  );
  const columns = sql`
    item.account_id AS accountId, item.local_id AS rowKey, sought.place AS place,
    IFNULL(item.paint_wear, ${descending ? sql`-1` : sql`2`}) AS wear
  `;
  const found: KeyRow[] = [];
  let next = start;
  for (let some = 2; next < kinds.length && some <= MOST_KINDS; some *= 4) {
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
    SELECT value ->> 0 AS match_key, value ->> 1 AS name, value ->> 2 AS place FROM json_each(?)
  )
`;
