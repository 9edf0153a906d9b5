import { parseMatchKey } from '#catalogue/match-keys.ts';
import type { KnownItems } from '#catalogue/naming/known-items.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { compareNames } from '#shared/items/names.ts';
import type { Counts } from './counts.ts';
import { type AskGroups, groupsToOrder } from './groups.ts';

/**
 * The match keys of a view in the order of their names, which the engine does not know. Where it is
 * known what the accounts hold in all, the engine need not be asked what of it the view shows: a kind
 * too many in the order changes nothing.
 */
export async function nameOrder(
  items: KnownItems,
  ask: AskGroups,
  held: Counts | null,
  accountIds: readonly string[],
  filter: InventoryFilter | undefined,
): Promise<string[]> {
  const keys = held
    ? (filter?.matchKeys?.filter((key) => held.has(key)) ?? held.keys())
    : (await groupsToOrder(ask, accountIds, filter, 'name')).map(({ matchKey }) => matchKey);
  return [...new Set(keys)]
    .map((key) => ({ key, name: nameOfKind(items, key) }))
    .sort((one, other) => compareNames(one.name, other.name) || (one.key < other.key ? -1 : 1))
    .map(({ key }) => key);
}

function nameOfKind(items: KnownItems, matchKey: string): string {
  const kind = parseMatchKey(matchKey);
  return enrich(items, {
    matchKey,
    defIndex: kind?.def,
    paintIndex: kind?.paint,
    quality: kind?.quality,
  }).name;
}
