import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { invoke } from '../lib/engine.ts';
import { wearTier, withoutWear } from '../lib/words/items.ts';
import { compareNames } from '../lib/words/names.ts';
import { isStorageUnit } from './holding.ts';
import type { GroupSort, Order } from './sorts.ts';
import { unitGroupName } from './units.ts';

/** What one account holds of one kind of item. */
export type GroupRow = Named<InventoryGroupRow>;

const ATTEMPTS = 3;
/** The whole summary is waited for, so it comes in few pages. */
const LARGEST_PAGE = 1000;

export function groupKey({ accountId, matchKey }: Pick<GroupRow, 'accountId' | 'matchKey'>) {
  return `${accountId}:${matchKey}`;
}

type NamedGroup = Pick<GroupRow, 'defIndex' | 'quantity' | 'name' | 'minWear' | 'maxWear'>;

/** The catalogue names a group by its best copy, so the wear is left out where not all share it. */
export function groupName(group: NamedGroup): string {
  if (isStorageUnit(group)) return unitGroupName(group.quantity);
  const { name, minWear, maxWear } = group;
  return wearTier(minWear) === wearTier(maxWear) ? name : withoutWear(name);
}

const compareTexts = (left: string, right: string) => (left < right ? -1 : left > right ? 1 : 0);

export function inGroupOrder(
  groups: readonly GroupRow[],
  { sort, direction }: Order<GroupSort>,
): GroupRow[] {
  const sign = direction === 'asc' ? 1 : -1;
  const named = groups.map((group) => ({ group, name: groupName(group) }));
  return named
    .sort((left, right) => {
      const byName = compareNames(left.name, right.name);
      const wanted =
        sort === 'name'
          ? byName * sign
          : (left.group.quantity - right.group.quantity) * sign || byName;
      return (
        wanted ||
        compareTexts(left.group.accountId, right.group.accountId) ||
        compareTexts(left.group.matchKey, right.group.matchKey)
      );
    })
    .map(({ group }) => group);
}

/** Reads the whole summary and puts it in order; it cannot be ordered page by page. */
export async function readGroups(
  accountIds: readonly string[],
  filter: InventoryFilter,
  order: Order<GroupSort>,
): Promise<Page<GroupRow> | StalePage> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const summary = await readSummary(accountIds, filter);
    if (summary.kind === 'needs-filter') {
      const [groups, cap] = [summary.groups, summary.cap].map((count) => count.toLocaleString());
      throw new Error(
        `${groups} item types in this view, above the ${cap} this screen summarises at once. Narrow it with a search, a category or a location.`,
      );
    }
    if (summary.kind === 'page') {
      return { ...summary, rows: inGroupOrder(summary.rows, order) };
    }
  }
  return {
    kind: 'stale-page',
    reason: 'the inventory kept changing while its summary was read',
  };
}

async function readSummary(
  accountIds: readonly string[],
  filter: InventoryFilter,
): Promise<Page<GroupRow> | StalePage | NeedsFilter> {
  const read = (cursor: string | null) =>
    invoke({
      type: 'inventory.groups',
      accountIds: [...accountIds],
      filter,
      pageSize: LARGEST_PAGE,
      ...(cursor && { cursor }),
    });
  const head = await read(null);
  if (head.kind !== 'page') return head;
  const rows = [...head.rows];
  for (let last = head; last.hasNext && last.nextCursor; ) {
    const page = await read(last.nextCursor);
    if (page.kind !== 'page') return page;
    rows.push(...page.rows);
    last = page;
  }
  return { ...head, rows, nextCursor: null, hasNext: false };
}
