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
import { listedUnitsSql, standingListings } from '../listings/standing.ts';
import { answerPage, openPage, type PageRequest } from '../page.ts';
import { rowsOf, valuesOf } from '../query.ts';
import { remembered } from '../remembered.ts';
import { distinctScopeAccounts, inventoryFingerprint } from '../scope.ts';
import { type Choice, choiceOf, chosenUnits } from './chosen.ts';
import { cannotTradeUnitSql, queryUnits, unitsSql, withList } from './units.ts';

const groupCap = 5000;

const staleGroups: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter or revision',
};

const sumWhere = (condition: Sql) => sql`IFNULL(SUM(${unitsSql}) FILTER (WHERE ${condition}), 0)`;

// Few units are listed, and of few Steam Community says anything, so both are gathered first.
const GATHERED = sql`
  listed AS MATERIALIZED (${listedUnitsSql}),
  told AS MATERIALIZED (
    SELECT unit.rowid AS number, evidence.marketable
    FROM scope CROSS JOIN asset_evidence AS evidence ON evidence.account_id = scope.account_id
    CROSS JOIN item AS unit INDEXED BY item_asset
      ON unit.account_id = evidence.account_id AND unit.asset_id = evidence.asset_id
    WHERE evidence.source = 'community'
  )
`;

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
  ${sumWhere(sql`item.rowid IN (SELECT number FROM listed)`)} AS listed,
  MIN(item.paint_wear) AS minWear,
  MIN(${cannotTradeUnitSql}) AS cannotTrade,
  MAX(CASE
    WHEN item.rowid IN (SELECT number FROM told WHERE marketable) THEN 1
    WHEN item.rowid IN (SELECT number FROM told WHERE NOT marketable) THEN 0
  END) AS anyMarketable
`;

const KINDS: Grouping = {
  columns: sql`${TOTALS}, COUNT(*) AS handles, MAX(item.paint_wear) AS maxWear`,
  by: sql`matchKey`,
};

const POSITIONS: Grouping = {
  columns: sql`
    ${TOTALS},
    ${wearBandSql(sql`item.paint_wear`)} AS wearBand,
    JSON_GROUP_ARRAY(item.paint_wear) FILTER (WHERE item.paint_wear IS NOT NULL) AS floats
  `,
  by: sql`matchKey, wearBand`,
};

interface Grouping {
  columns: Sql;
  by: Sql;
}

// Match keys begin with a digit. An account's kinds are summed in three shares, since 20,000 units
// take longer than the engine's thread may be held.
const SHARES = [
  { from: '', to: '2' },
  { from: '2', to: '4' },
  { from: '4', to: ':' },
];

/** The summed units of each account, one after the other, or the news that they are too many. */
function sumKinds<Row extends { matchKey: string }>(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
  { columns, by }: Grouping,
): Row[] | NeedsFilter {
  const rows: Row[] = [];
  let groups = 0;
  const shares = accounts.flatMap((account) => SHARES.map((share) => ({ account, ...share })));
  for (const { account, from, to } of shares) {
    const derive = () => {
      const listings = JSON.stringify(standingListings(record, [account], 'STEAM'));
      const units = withList(chosenUnits(record, account, choice), GATHERED, listings);
      const query = queryUnits(units, columns, {
        sql: sql`
          AND (${itemIdentitySql}) >= ? AND (${itemIdentitySql}) < ?
          GROUP BY ${by} ORDER BY ${by}
        `,
        params: [from, to],
      });
      return rowsOf<Row>(record, query);
    };
    const question = `${by} ${from} ${choice.name}`;
    const held = remembered(record, account, question, derive, choice.asOf);
    groups += new Set(held.map(({ matchKey }) => matchKey)).size;
    if (groups > groupCap) return tooMany(record, accounts, choice);
    rows.push(...held);
  }
  return rows;
}

function tooMany(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
): NeedsFilter {
  const kindsOf = (account: string) =>
    remembered(
      record,
      account,
      `kinds ${choice.name}`,
      () => {
        const kinds = sql`COUNT(DISTINCT ${itemIdentitySql})`;
        const query = queryUnits(chosenUnits(record, account, choice), kinds);
        return valuesOf<number>(record, query)[0] ?? 0;
      },
      choice.asOf,
    );
  const groups = accounts.reduce((all, account) => all + kindsOf(account), 0);
  return { kind: 'needs-filter', groups, cap: groupCap };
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
  const page = openPage(record, 'inventory-groups', request, 2);
  if (page === null) return staleGroups;
  const { accounts, size, after } = page;
  const groups = sumKinds<InventoryGroupRow>(record, accounts, choiceOf(request, now), KINDS);
  if (!Array.isArray(groups)) return groups;
  const isBehind = ({ accountId, matchKey }: InventoryGroupRow) => {
    const [account = '', kind = ''] = after ?? [];
    return accountId === account ? matchKey > kind : accountId > account;
  };
  const start = after ? groups.findIndex(isBehind) : 0;
  const rows = start < 0 ? [] : groups.slice(start, start + size);
  const last = start >= 0 && start + size < groups.length ? rows.at(-1) : undefined;
  return answerPage(page, rows, last ? [last.accountId, last.matchKey] : null, {
    handles: groups.reduce((total, { handles }) => total + handles, 0),
    quantity: sum(groups),
    groups: groups.length,
    rows: groups.length,
  });
}

/** What each account holds of each kind and wear, all at once. */
export function pageInventoryPositions(
  record: RecordConnection,
  request: { accountIds: readonly string[]; filter?: InventoryFilter | undefined },
  now: string,
): InventoryPositions | NeedsFilter {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const choice = choiceOf(request, now);
  const positions = sumKinds<StoredPosition>(record, accounts, choice, POSITIONS);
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
