import type { RecordConnection } from '#engine/db/connection.ts';
import {
  groupTotals,
  type InventoryGroupRow,
  type InventoryPositionRow,
  type InventoryPositions,
} from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { WEAR_TIER_LIMITS, wearBandOf } from '#shared/items/wear.ts';
import { answerPage, openPage, type PageRequest } from '../page.ts';
import { remembered } from '../remembered.ts';
import { distinctScopeAccounts, inventoryFingerprint } from '../scope.ts';
import { type Choice, choiceOf, chosenKinds } from './chosen.ts';
import { type HeldKind, quantityOf } from './held.ts';

const groupCap = 5000;
const LARGEST_PAGE = 1000;
/** Its answer stays within a mebibyte, and few of them hold all that may be summed. */
const UNSIZED_PAGE = 2500;

const staleGroups: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter or revision',
};

function groupOf(accountId: string, kind: HeldKind): InventoryGroupRow {
  const { matchKey, defIndex, paintIndex, quality, units } = kind;
  const group: InventoryGroupRow = {
    accountId,
    matchKey,
    defIndex,
    paintIndex,
    quality,
    quantity: 0,
    handles: units.length,
    main: 0,
    storage: 0,
    listed: 0,
    minWear: null,
    maxWear: null,
    cannotTrade: 1,
    anyMarketable: null,
  };
  for (const { quantity, location, listedOnSteam, wear, cannotTrade, marketable } of units) {
    group.quantity += quantity;
    if (location === 'MAIN') group.main += quantity;
    else group.storage += quantity;
    if (listedOnSteam) group.listed += quantity;
    if (wear !== null) {
      group.minWear = Math.min(wear, group.minWear ?? wear);
      group.maxWear = Math.max(wear, group.maxWear ?? wear);
    }
    if (!cannotTrade) group.cannotTrade = 0;
    if (marketable !== null && group.anyMarketable !== 1) group.anyMarketable = marketable;
  }
  return group;
}

const BANDS = [null, ...WEAR_TIER_LIMITS.map(({ band }) => band)];
/** What can never be traded can't be sold either, so it stands apart from its like. */
const POSITIONS = BANDS.flatMap((band) => [false, true].map((isTied) => ({ band, isTied })));

function positionsOf(accountId: string, kind: HeldKind): InventoryPositionRow[] {
  return POSITIONS.flatMap(({ band: wearBand, isTied }) => {
    // Of a unit that is sold, the money is counted already.
    const units = kind.units.filter(
      ({ wear, cannotTrade, soldOnCsfloat }) =>
        wearBandOf(wear) === wearBand && cannotTrade === isTied && !soldOnCsfloat,
    );
    if (units.length === 0) return [];
    const { handles, maxWear, ...totals } = groupOf(accountId, { ...kind, units });
    return [{ ...totals, wearBand, floats: units.flatMap(({ wear }) => wear ?? []) }];
  });
}

/** What the account holds of each chosen kind. */
export function groupsOf(
  record: RecordConnection,
  accountId: string,
  choice: Choice,
): InventoryGroupRow[] {
  return sumsOf(record, accountId, choice, 'groups', groupOf);
}

function sumsOf<Sum>(
  record: RecordConnection,
  accountId: string,
  choice: Choice,
  name: string,
  sum: (accountId: string, kind: HeldKind) => Sum,
): Sum[] {
  const derive = () => chosenKinds(record, accountId, choice).map((kind) => sum(accountId, kind));
  return remembered(record, accountId, `${name} ${choice.name}`, derive, choice.asOf);
}

/** The rows that the chosen kinds of each account are summed to, or the news that they are too many. */
function sumKinds<Row>(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
  name: string,
  rowsOf: (accountId: string, kind: HeldKind) => Row | Row[],
): { kind: 'sums'; rows: Row[]; groups: number } | NeedsFilter {
  const sums = accounts.map((account) => sumsOf(record, account, choice, name, rowsOf));
  const groups = sums.reduce((all, { length }) => all + length, 0);
  if (groups > groupCap) return { kind: 'needs-filter', groups, cap: groupCap };
  return { kind: 'sums', rows: sums.flat(2) as Row[], groups };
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
  const sums = sumKinds(record, accounts, choice, 'groups', groupOf);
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
  const sums = sumKinds(record, accounts, choiceOf(request, now), 'positions', positionsOf);
  if (sums.kind === 'needs-filter') return sums;
  const { rows, groups } = sums;
  return {
    kind: 'positions',
    revision: inventoryFingerprint(record, accounts),
    rows,
    total: { quantity: quantityOf(rows), positions: rows.length, groups },
  };
}
