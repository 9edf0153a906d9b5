import type { RecordConnection } from '#engine/db/connection.ts';
import {
  groupTotals,
  type InventoryGroupRow,
  type InventoryPositions,
} from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { keptByMarket } from '../listings/kept.ts';
import { answerPage, openPage, type PageRequest } from '../page.ts';
import { distinctScopeAccounts, inventoryFingerprint } from '../scope.ts';
import { appliedKinds } from './accessories.ts';
import { type Choice, choiceOf, heldKinds } from './chosen.ts';
import { groupsOf, kindsOf, positionsOf } from './sums.ts';

const groupCap = 5000;
const LARGEST_PAGE = 1000;
/** Its answer stays within a mebibyte, and few of them hold all that may be summed. */
const UNSIZED_PAGE = 2500;

const staleGroups: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter or revision',
};

/** The news that the accounts hold too many kinds to sum them all, if they do. */
function refusalOf(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
): NeedsFilter | undefined {
  const count = (kindsIn: (accountId: string) => number) =>
    accounts.reduce((all, account) => all + kindsIn(account), 0);
  // A filter only leaves kinds out.
  if (count((account) => heldKinds(record, account).length) <= groupCap) return undefined;
  const groups = count((account) => kindsOf(record, account, choice));
  return groups > groupCap ? { kind: 'needs-filter', groups, cap: groupCap } : undefined;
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
  const choice = choiceOf(record, request, now);
  const asked = { ...request, filter: { name: choice.name } };
  const page = openPage(record, 'inventory-groups', asked, 2, LARGEST_PAGE);
  if (page === null) return staleGroups;
  const { accounts, after } = page;
  const size = request.pageSize ?? UNSIZED_PAGE;
  const refusal = refusalOf(record, accounts, choice);
  if (refusal) return refusal;
  const groups = accounts.flatMap((account) => groupsOf(record, account, choice));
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
  const choice = choiceOf(record, request, now);
  const refusal = refusalOf(record, accounts, choice);
  if (refusal) return refusal;
  const rows = accounts.flatMap((account) => [
    ...positionsOf(record, account, choice),
    ...(request.filter ? [] : keptByMarket(record, account)),
  ]);
  return {
    kind: 'positions',
    revision: inventoryFingerprint(record, accounts),
    rows,
    total: {
      quantity: rows.reduce((total, { quantity }) => total + quantity, 0),
      positions: rows.length,
      groups: new Set(rows.map(({ accountId, matchKey }) => `${accountId} ${matchKey}`)).size,
    },
    ...(!request.filter && {
      applied: accounts.flatMap((account) => appliedKinds(record, account)),
    }),
  };
}
