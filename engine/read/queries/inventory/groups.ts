import type { RecordConnection } from '#engine/db/connection.ts';
import {
  groupTotals,
  type InventoryGroupRow,
  type InventoryPositions,
} from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { answerPage, openPage, type PageRequest } from '../page.ts';
import { distinctScopeAccounts, inventoryFingerprint } from '../scope.ts';
import { choiceOf } from './chosen.ts';
import { groupsOf, positionsOf } from './sums.ts';

const groupCap = 5000;
const LARGEST_PAGE = 1000;
/** Its answer stays within a mebibyte, and few of them hold all that may be summed. */
const UNSIZED_PAGE = 2500;

const staleGroups: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter or revision',
};

/** All rows of the accounts, or the news that they hold too many kinds. */
function ofAll<Row extends { matchKey: string }>(
  accounts: readonly string[],
  rowsOf: (accountId: string) => Row[],
): { kind: 'sums'; rows: Row[]; groups: number } | NeedsFilter {
  const all = accounts.map(rowsOf);
  const groups = all.reduce(
    (count, rows) => count + new Set(rows.map(({ matchKey }) => matchKey)).size,
    0,
  );
  if (groups > groupCap) return { kind: 'needs-filter', groups, cap: groupCap };
  return { kind: 'sums', rows: all.flat(), groups };
}

/**
 * One page of what each account holds of each kind. Without a size it is as long as an answer may be
 * that the engine's thread has to pass on: who puts them in order needs all of them.
 */
export function pageInventoryGroups(
  record: RecordConnection,
  request: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'> & {
    filter?: InventoryFilter | undefined;
  },
  now: string,
): Page<InventoryGroupRow> | StalePage | NeedsFilter {
  const choice = choiceOf(request, now);
  const asked = { ...request, filter: { name: choice.name } };
  const page = openPage(record, 'inventory-groups', asked, 2, LARGEST_PAGE);
  if (page === null) return staleGroups;
  const { accounts, after } = page;
  const size = request.pageSize ?? UNSIZED_PAGE;
  const sums = ofAll(accounts, (accountId) => groupsOf(record, accountId, choice));
  if (sums.kind === 'needs-filter') return sums;
  const groups = sums.rows;
  const isBehind = ({ accountId, matchKey }: InventoryGroupRow) => {
    const [account = '', kind = ''] = after ?? [];
    return accountId === account ? matchKey > kind : accountId > account;
  };
  const start = after ? groups.findIndex(isBehind) : 0;
  const rows = start < 0 ? [] : groups.slice(start, start + size);
  const last = start >= 0 && start + size < groups.length ? rows.at(-1) : undefined;
  return answerPage(page, rows, last ? [last.accountId, last.matchKey] : null, groupTotals(groups));
}

/** What each account holds of each kind and wear, all at once. */
export function pageInventoryPositions(
  record: RecordConnection,
  request: { accountIds: readonly string[]; filter?: InventoryFilter | undefined },
  now: string,
): InventoryPositions | NeedsFilter {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const choice = choiceOf(request, now);
  const sums = ofAll(accounts, (accountId) => positionsOf(record, accountId, choice));
  if (sums.kind === 'needs-filter') return sums;
  const { rows, groups } = sums;
  return {
    kind: 'positions',
    revision: inventoryFingerprint(record, accounts),
    rows,
    total: {
      quantity: rows.reduce((total, { quantity }) => total + quantity, 0),
      positions: rows.length,
      groups,
    },
  };
}
