import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { NeedsFilter, StalePage } from '#shared/answers/page.ts';
import type { EngineAnswers } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

type GroupsAnswer = EngineAnswers['inventory.groups'];

export type AskGroups = (command: CommandOf<'inventory.groups'>) => Promise<GroupsAnswer>;

/** The engine answers with no more at once. */
const LARGEST_PAGE = 1000;
const WALKS = 3;

/** Every kind of a view, to be put in order. Where that can't be done, the failure says why. */
export async function groupsToOrder(
  ask: AskGroups,
  accountIds: readonly string[],
  filter: InventoryFilter | undefined,
  order: 'name' | 'price',
): Promise<InventoryGroupRow[]> {
  const answer = await readGroups(ask, accountIds, filter);
  switch (answer.kind) {
    case 'groups':
      return answer.groups;
    case 'changing':
      throw new Error(
        `The inventory kept changing while it was being put in ${order} order. Try again in a moment.`,
      );
    case 'needs-filter':
      throw new Error(
        `${answer.groups.toLocaleString()} item types in this view, above the ${answer.cap.toLocaleString()} that can be put in ${order} order at once. Narrow it with a search, a category or a location, or sort by float or by when it was detected.`,
      );
  }
}

/**
 * Reads every kind that the accounts hold. A walk ends when the holdings change under it, and
 * begins again; "changing" after three of them.
 */
export async function readGroups(
  ask: AskGroups,
  accountIds: readonly string[],
  filter?: InventoryFilter,
): Promise<{ kind: 'groups'; groups: InventoryGroupRow[] } | NeedsFilter | { kind: 'changing' }> {
  for (let walk = 0; walk < WALKS; walk += 1) {
    const answer = await readPages(ask, {
      type: 'inventory.groups',
      accountIds: [...accountIds],
      pageSize: LARGEST_PAGE,
      ...(filter && { filter }),
    });
    if (answer.kind !== 'stale-page') return answer;
  }
  return { kind: 'changing' };
}

async function readPages(
  ask: AskGroups,
  command: CommandOf<'inventory.groups'>,
): Promise<{ kind: 'groups'; groups: InventoryGroupRow[] } | NeedsFilter | StalePage> {
  const groups: InventoryGroupRow[] = [];
  let cursor: string | null = null;
  do {
    const page: GroupsAnswer = await ask({ ...command, ...(cursor && { cursor }) });
    if (page.kind !== 'page') return page;
    groups.push(...page.rows);
    cursor = page.nextCursor;
  } while (cursor);
  return { kind: 'groups', groups };
}
