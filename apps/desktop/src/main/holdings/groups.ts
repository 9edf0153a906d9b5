import { groupTotals, type InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { NeedsFilter } from '#shared/answers/page.ts';
import type { EngineAnswers } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

type GroupsAnswer = EngineAnswers['inventory.groups'];

export type AskGroups = (command: CommandOf<'inventory.groups'>) => Promise<GroupsAnswer>;

const WALKS = 3;
/** No answer has more. */
const MANY_KINDS = 5000;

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
 * Reads every kind of a view, as one page. A search may name most kinds of the game, and the engine
 * would have to take them in anew for each page. So it is asked for all that the accounts hold then,
 * and what is not named is left out here.
 */
export async function readGroups(
  ask: AskGroups,
  accountIds: readonly string[],
  filter?: InventoryFilter,
): Promise<GroupsAnswer> {
  const { matchKeys = [], ...others } = filter ?? {};
  if (matchKeys.length > MANY_KINDS) {
    const answer = await readWalks(ask, accountIds, others);
    // Too many kinds may be held, and few enough of those that are named.
    if (answer.kind !== 'needs-filter') return onlyNamed(answer, new Set(matchKeys));
  }
  return readWalks(ask, accountIds, filter);
}

function onlyNamed(
  answer: Exclude<GroupsAnswer, NeedsFilter>,
  named: ReadonlySet<string>,
): GroupsAnswer {
  if (answer.kind === 'stale-page') return answer;
  const rows = answer.rows.filter(({ matchKey }) => named.has(matchKey));
  return { ...answer, rows, total: groupTotals(rows) };
}

/**
 * Each engine says itself how many kinds it answers at once. A walk ends when the holdings change
 * under it, and begins again; after three of them the page is stale.
 */
async function readWalks(
  ask: AskGroups,
  accountIds: readonly string[],
  filter: InventoryFilter | undefined,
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
