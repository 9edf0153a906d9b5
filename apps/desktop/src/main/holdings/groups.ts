import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { EngineAnswers } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

type GroupsAnswer = EngineAnswers['inventory.groups'];

export type AskGroups = (command: CommandOf<'inventory.groups'>) => Promise<GroupsAnswer>;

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
    case 'page':
      return answer.rows;
    case 'stale-page':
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
 * Reads every kind that the accounts hold, as one page. Each engine says itself how many it answers
 * at once. A walk ends when the holdings change under it, and begins again; after three of them the
 * page is stale.
 */
export async function readGroups(
  ask: AskGroups,
  accountIds: readonly string[],
  filter?: InventoryFilter,
): Promise<GroupsAnswer> {
  const command: CommandOf<'inventory.groups'> = {
    type: 'inventory.groups',
    accountIds: [...accountIds],
    ...(filter && { filter }),
  };
  let answer = await readPages(ask, command);
  for (let walk = 1; walk < WALKS && answer.kind === 'stale-page'; walk += 1) {
    answer = await readPages(ask, command);
  }
  return answer;
}

async function readPages(
  ask: AskGroups,
  command: CommandOf<'inventory.groups'>,
): Promise<GroupsAnswer> {
  const first = await ask(command);
  if (first.kind !== 'page') return first;
  const rows = [...first.rows];
  for (let cursor = first.nextCursor; cursor; ) {
    const next = await ask({ ...command, cursor });
    if (next.kind !== 'page') return next;
    rows.push(...next.rows);
    cursor = next.nextCursor;
  }
  return { ...first, rows, nextCursor: null, hasNext: false };
}
