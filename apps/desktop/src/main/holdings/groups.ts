import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

/** One kind of item in one account. */
export interface HeldGroup {
  matchKey: string;
  quantity: number;
}

type GroupsAnswer<Group> = Page<Group> | StalePage | NeedsFilter;

export type AskGroups = (command: CommandOf<'inventory.groups'>) => Promise<unknown>;

const PAGE_SIZE = 250;
const WALKS = 3;

/**
 * Reads every kind that the accounts hold. A walk ends when the holdings change under it, and
 * begins again; "changing" after three of them.
 */
export async function readGroups<Group extends HeldGroup>(
  ask: AskGroups,
  accountIds: readonly string[],
  filter?: InventoryFilter,
): Promise<{ kind: 'groups'; groups: Group[] } | NeedsFilter | { kind: 'changing' }> {
  for (let walk = 0; walk < WALKS; walk += 1) {
    const groups: Group[] = [];
    let cursor: string | null = null;
    for (;;) {
      const answer = (await ask({
        type: 'inventory.groups',
        accountIds: [...accountIds],
        pageSize: PAGE_SIZE,
        ...(cursor && { cursor }),
        ...(filter && { filter }),
      })) as GroupsAnswer<Group>;
      if (answer.kind === 'needs-filter') return answer;
      if (answer.kind !== 'page') break;
      for (const row of answer.rows) groups.push(row);
      cursor = answer.nextCursor;
      if (!cursor) return { kind: 'groups', groups };
    }
  }
  return { kind: 'changing' };
}
