import type { KnownItems } from '#catalogue/naming/known-items.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { type AskGroups, readGroups, tooManyToOrder } from './groups.ts';

const COLLATOR = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

/** The match keys of a view in the order of their names, which the engine does not know. */
export async function nameOrder(
  items: KnownItems,
  ask: AskGroups,
  accountIds: readonly string[],
  filter: InventoryFilter | undefined,
): Promise<string[]> {
  const answer = await readGroups(ask, accountIds, filter);
  switch (answer.kind) {
    case 'changing':
      throw new Error(
        'The inventory kept changing while it was being put in name order. Try again in a moment.',
      );
    case 'needs-filter':
      throw tooManyToOrder(answer, 'name');
    case 'groups': {
      const names = new Map<string, string>();
      for (const group of answer.groups) {
        if (!names.has(group.matchKey)) names.set(group.matchKey, enrich(items, group).name);
      }
      return [...names]
        .sort(
          ([key, name], [otherKey, otherName]) =>
            COLLATOR.compare(name, otherName) || (key < otherKey ? -1 : 1),
        )
        .map(([key]) => key);
    }
  }
}
