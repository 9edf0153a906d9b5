import type { KnownItems } from '#catalogue/naming/known-items.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { compareNames } from '#shared/items/names.ts';
import { type AskGroups, groupsToOrder } from './groups.ts';

/** The match keys of a view in the order of their names, which the engine does not know. */
export async function nameOrder(
  items: KnownItems,
  ask: AskGroups,
  accountIds: readonly string[],
  filter: InventoryFilter | undefined,
): Promise<string[]> {
  const names = new Map<string, string>();
  for (const group of await groupsToOrder(ask, accountIds, filter, 'name')) {
    if (!names.has(group.matchKey)) names.set(group.matchKey, enrich(items, group).name);
  }
  return [...names]
    .sort(
      ([key, name], [otherKey, otherName]) =>
        compareNames(name, otherName) || (key < otherKey ? -1 : 1),
    )
    .map(([key]) => key);
}
