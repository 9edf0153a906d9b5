import { randomUUID } from 'node:crypto';
import type { KnownItems } from '#catalogue/naming/known-items.ts';
import { enrich } from '#catalogue/naming/rows.ts';
import type { Named } from '#shared/answers/catalogue.ts';
import type { InventoryGroupRow, InventoryPage } from '#shared/answers/inventory.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { compareNames } from '#shared/items/names.ts';
import { bandKey, type WearBand, wearBandOf } from '#shared/items/wear.ts';
import { type AskGroups, readGroups } from './groups.ts';

type GroupsCommand = CommandOf<'inventory.groups'>;

const USUAL_PAGE = 100;

/**
 * Pages of a view's groups in an order that their names decide. Later pages are cut from what was put
 * in order for the first, which their cursor names.
 */
export function groupPager(items: KnownItems, ask: AskGroups): AskGroups {
  let last: InventoryPage<InventoryGroupRow> | null = null;
  return async ({ cursor, pageSize = USUAL_PAGE, ...asked }) => {
    if (!cursor) {
      const answer = await readGroups(ask, asked.accountIds, asked.filter);
      if (answer.kind !== 'page') return answer;
      const rows = inGroupOrder(items, answer.rows, asked);
      last = { ...answer, requestId: randomUUID(), rows };
    }
    const [requestId, place = 0] = cursor ? cursor.split(' ') : [last?.requestId];
    if (last === null || last.requestId !== requestId) {
      return { kind: 'stale-page', reason: 'the groups were put in order anew since' };
    }
    const start = Number(place);
    const end = start + pageSize;
    const hasNext = end < last.rows.length;
    const nextCursor = hasNext ? `${requestId} ${end}` : null;
    return { ...last, rows: last.rows.slice(start, end), hasNext, nextCursor };
  };
}

/** The wear that all copies of a group share, if they do. */
function sharedWear({ minWear, maxWear }: InventoryGroupRow): WearBand | null {
  const band = wearBandOf(minWear);
  return band === wearBandOf(maxWear) ? band : null;
}

/** The catalogue names a group by its best copy, so the wear is left out where not all share it. */
export function nameGroup(items: KnownItems, group: InventoryGroupRow): Named<InventoryGroupRow> {
  const named = enrich(items, group);
  if (group.minWear !== null && sharedWear(group) === null) {
    named.name = enrich(items, { ...group, minWear: null }).name;
  }
  return named;
}

const compareTexts = (left: string, right: string) => (left < right ? -1 : left > right ? 1 : 0);

function inGroupOrder(
  items: KnownItems,
  groups: readonly InventoryGroupRow[],
  { sort, direction }: Pick<GroupsCommand, 'sort' | 'direction'>,
): InventoryGroupRow[] {
  const sign = direction === 'desc' ? -1 : 1;
  // Many accounts hold the same kinds, and it takes long to compare names.
  const names = new Map<string, string>();
  const kinds = groups.map((group) => {
    const kind = bandKey(group.matchKey, sharedWear(group));
    if (!names.has(kind)) names.set(kind, nameGroup(items, group).name);
    return kind;
  });
  const order = [...new Set(names.values())].sort(compareNames);
  const places = new Map(order.map((name, place) => [name, place]));
  const placeOf = (kind = '') => places.get(names.get(kind) ?? '') ?? 0;
  return groups
    .map((group, at) => ({ group, place: placeOf(kinds[at]) }))
    .sort((left, right) => {
      const byName = left.place - right.place;
      const wanted =
        sort === 'count'
          ? (left.group.quantity - right.group.quantity) * sign || byName
          : byName * sign;
      return (
        wanted ||
        compareTexts(left.group.accountId, right.group.accountId) ||
        compareTexts(left.group.matchKey, right.group.matchKey)
      );
    })
    .map(({ group }) => group);
}
