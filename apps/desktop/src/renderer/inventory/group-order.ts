import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryGroupRow, InventoryPage } from '#shared/answers/inventory.ts';
import type { StalePage } from '#shared/answers/page.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { invoke } from '../lib/engine.ts';
import { isStorageUnit } from './holding.ts';
import type { GroupSort, Order } from './sorts.ts';
import { unitGroupName } from './units.ts';

/** What one account holds of one kind of item. */
export type GroupRow = Named<InventoryGroupRow>;

/** What a screen shows comes first and by itself. The rest follows in few pages. */
const FIRST_PAGE = 50;
const LARGEST_PAGE = 1000;

export function groupKey({ accountId, matchKey }: Pick<GroupRow, 'accountId' | 'matchKey'>) {
  return `${accountId}:${matchKey}`;
}

export function groupName(group: Pick<GroupRow, 'defIndex' | 'quantity' | 'name'>): string {
  return isStorageUnit(group) ? unitGroupName(group.quantity) : group.name;
}

/** One page of the summary in that order. */
export async function readGroups(
  accountIds: readonly string[],
  filter: InventoryFilter,
  order: Order<GroupSort>,
  cursor?: string,
): Promise<InventoryPage<GroupRow> | StalePage> {
  const answer = await invoke({
    type: 'inventory.groups',
    accountIds: [...accountIds],
    filter,
    ...order,
    ...(cursor ? { cursor, pageSize: LARGEST_PAGE } : { pageSize: FIRST_PAGE }),
  });
  if (answer.kind !== 'needs-filter') return answer;
  const [groups, cap] = [answer.groups, answer.cap].map((count) => count.toLocaleString());
  throw new Error(
    `${groups} item types in this view, above the ${cap} this screen summarises at once. Narrow it with a search, a category or a location.`,
  );
}
