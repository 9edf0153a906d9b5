import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { itemIdentitySql } from '#engine/db/schema/text.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type {
  InventoryGroupRow,
  InventoryPositionRow,
  InventoryPositions,
} from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { wearBandSql } from '#shared/items/wear.ts';
import { decodePageCursor, encodePageCursor } from '../cursor.ts';
import { bindingOf, type PageRequest } from '../paging.ts';
import {
  boundResponse,
  distinctScopeAccounts,
  inventoryFingerprint,
  pageSizeOf,
  revisionOf,
  sha256Json,
} from '../scope.ts';
import { remembered } from './remembered.ts';
import {
  amongSteamListedSql,
  cannotTradeUnitSql,
  hasTimeFilter,
  marketableSql,
  queryUnits,
  selectUnits,
  unitsSql,
} from './units.ts';

const MOST_GROUPS = 5000;

const staleGroups: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter or revision',
};

const sumWhere = (condition: Sql) => sql`IFNULL(SUM(${unitsSql}) FILTER (WHERE ${condition}), 0)`;

// The units of a match key have definition, paint and quality in common, so any of them tells.
const TOTALS = sql`
  item.account_id AS accountId,
  ${itemIdentitySql} AS matchKey,
  item.def_index AS defIndex,
  item.paint_index AS paintIndex,
  item.quality AS quality,
  SUM(${unitsSql}) AS quantity,
  ${sumWhere(sql`item.location = 'MAIN'`)} AS main,
  ${sumWhere(sql`item.location = 'CASKET'`)} AS storage,
  ${sumWhere(amongSteamListedSql)} AS listed,
  MIN(item.paint_wear) AS minWear,
  MIN(${cannotTradeUnitSql}) AS cannotTrade,
  MAX(${marketableSql}) AS anyMarketable
`;

const GROUP_COLUMNS = sql`${TOTALS}, COUNT(*) AS handles, MAX(item.paint_wear) AS maxWear`;

const POSITION_COLUMNS = sql`
  ${TOTALS},
  ${wearBandSql(sql`item.paint_wear`)} AS wearBand,
  JSON_GROUP_ARRAY(item.paint_wear) FILTER (WHERE item.paint_wear IS NOT NULL) AS floats
`;

/**
 * The summed units of each account, one after the other, or the news that they are too many. Later
 * pages are cut from what the first one summed.
 */
function sumKinds<Row extends { matchKey: string }>(
  record: RecordConnection,
  accounts: readonly string[],
  filter: InventoryFilter,
  now: string,
  { columns, by }: { columns: Sql; by: Sql },
  firstPage: boolean,
): Row[] | NeedsFilter {
  const question = sha256Json([columns, filter]);
  const anew = firstPage && hasTimeFilter(filter);
  const rows: Row[] = [];
  let groups = 0;
  for (const account of accounts) {
    const derive = () => {
      const query = queryUnits(selectUnits([account], filter, now), columns, {
        sql: sql`GROUP BY ${by} ORDER BY ${by}`,
        params: [],
      });
      return record.statement<unknown[], Row>(query.sql).all(...query.params);
    };
    const held = remembered(record, account, question, derive, anew);
    groups += new Set(held.map(({ matchKey }) => matchKey)).size;
    if (groups > MOST_GROUPS) return tooMany(record, accounts, filter, now);
    rows.push(...held);
  }
  return rows;
}

function tooMany(
  record: RecordConnection,
  accounts: readonly string[],
  filter: InventoryFilter,
  now: string,
): NeedsFilter {
  const query = queryUnits(
    selectUnits(accounts, filter, now),
    sql`DISTINCT item.account_id, ${itemIdentitySql}`,
  );
  const count = sql`SELECT COUNT(*) FROM (${query.sql})`;
  const groups =
    record
      .statement<unknown[], number>(count)
      .pluck()
      .get(...query.params) ?? 0;
  return { kind: 'needs-filter', groups, cap: MOST_GROUPS };
}

const sum = (rows: readonly { quantity: number }[]) =>
  rows.reduce((total, { quantity }) => total + quantity, 0);

/** One page of what each account holds of each kind. */
export function pageInventoryGroups(
  record: RecordConnection,
  request: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'> & {
    filter?: InventoryFilter | undefined;
  },
  now: string,
): Page<InventoryGroupRow> | StalePage | NeedsFilter {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const size = pageSizeOf(request.pageSize);
  const filter = request.filter ?? {};
  const binding = bindingOf('inventory-groups', accounts, { filter });
  const revision = revisionOf(record, accounts);
  const cursor = request.cursor ? decodePageCursor(request.cursor) : undefined;
  if (
    cursor &&
    (cursor.binding !== binding || cursor.revision !== revision || cursor.after.length !== 2)
  ) {
    return staleGroups;
  }

  const grouping = { columns: GROUP_COLUMNS, by: sql`matchKey` };
  const groups = sumKinds<InventoryGroupRow>(
    record,
    accounts,
    filter,
    now,
    grouping,
    cursor === undefined,
  );
  if (!Array.isArray(groups)) return groups;
  const isBehind = ({ accountId, matchKey }: InventoryGroupRow) => {
    const [account = '', kind = ''] = cursor?.after ?? [];
    return accountId === account ? matchKey > kind : accountId > account;
  };
  const start = cursor ? groups.findIndex(isBehind) : 0;
  const rows = start < 0 ? [] : groups.slice(start, start + size);
  const last = rows.at(-1);
  const hasNext = start >= 0 && start + size < groups.length;
  return boundResponse({
    kind: 'page',
    requestId: randomUUID(),
    revision,
    rows,
    nextCursor:
      hasNext && last !== undefined
        ? encodePageCursor({ binding, revision, after: [last.accountId, last.matchKey] })
        : null,
    hasNext,
    total: {
      handles: groups.reduce((total, { handles }) => total + handles, 0),
      quantity: sum(groups),
      groups: groups.length,
      rows: groups.length,
    },
  });
}

/** What each account holds of each kind and wear, all at once. */
export function pageInventoryPositions(
  record: RecordConnection,
  request: { accountIds: readonly string[]; filter?: InventoryFilter | undefined },
  now: string,
): InventoryPositions | NeedsFilter {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const grouping = { columns: POSITION_COLUMNS, by: sql`matchKey, wearBand` };
  const positions = sumKinds<StoredPosition>(
    record,
    accounts,
    request.filter ?? {},
    now,
    grouping,
    true,
  );
  if (!Array.isArray(positions)) return positions;
  const kinds = new Set(positions.map(({ accountId, matchKey }) => `${accountId} ${matchKey}`));
  return {
    kind: 'positions',
    revision: inventoryFingerprint(record, accounts),
    rows: positions.map((row) => ({ ...row, floats: JSON.parse(row.floats) })),
    total: { quantity: sum(positions), positions: positions.length, groups: kinds.size },
  };
}

type StoredPosition = Omit<InventoryPositionRow, 'floats'> & { floats: string };
