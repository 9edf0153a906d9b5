import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { NeedsFilter } from '#shared/answers/page.ts';
import type { EngineAnswers } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

type GroupsAnswer = EngineAnswers['inventory.groups'];

export type AskGroups = (command: CommandOf<'inventory.groups'>) => Promise<GroupsAnswer>;

/** The engine answers with no more at once. */
const ENGINE_PAGE = 250;
const WALKS = 3;

export function tooManyToOrder({ groups, cap }: NeedsFilter, order: 'name' | 'price'): Error {
  return new Error(
    `${groups.toLocaleString()} item types in this view, above the ${cap.toLocaleString()} that can be put in ${order} order at once. Narrow it with a search, a category or a location, or sort by float or by when it was detected.`,
  );
}

/** One page of as many kinds as the command asks for, put together from the engine's. */
export async function pageGroups(
  ask: AskGroups,
  command: CommandOf<'inventory.groups'>,
): Promise<GroupsAnswer> {
  const { pageSize } = command;
  if (!pageSize || pageSize <= ENGINE_PAGE) return ask(command);
  const first = await ask({ ...command, pageSize: ENGINE_PAGE });
  if (first.kind !== 'page') return first;
  const rows = [...first.rows];
  let { nextCursor } = first;
  while (nextCursor && rows.length < pageSize) {
    const size = Math.min(ENGINE_PAGE, pageSize - rows.length);
    const next = await ask({ ...command, pageSize: size, cursor: nextCursor });
    if (next.kind !== 'page') return next;
    rows.push(...next.rows);
    nextCursor = next.nextCursor;
  }
  return { ...first, rows, nextCursor, hasNext: nextCursor !== null };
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
    const answer = await pageGroups(ask, {
      type: 'inventory.groups',
      accountIds: [...accountIds],
      pageSize: Number.POSITIVE_INFINITY,
      ...(filter && { filter }),
    });
    if (answer.kind === 'needs-filter') return answer;
    if (answer.kind === 'page') return { kind: 'groups', groups: answer.rows };
  }
  return { kind: 'changing' };
}
