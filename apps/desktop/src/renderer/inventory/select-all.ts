import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';
import { invoke } from '../lib/engine.ts';
import { type HoldingRow, isDisplayOnly } from './holding.ts';
import type { FrozenSelection } from './selection.ts';

/** More rows than this are not held in the window; the engine keeps them as a frozen set. */
export const HIGHLIGHT_CAP = 1000;
const LARGEST_PAGE = 250;

type Selected =
  | { kind: 'rows'; rows: HoldingRow[] }
  /** `rows` are those that were read before it was plain that there are too many. */
  | { kind: 'frozen'; rows: HoldingRow[]; manifest: FrozenSelection };

/** Everything that matches, but for display items. */
export async function selectMatching(
  accountIds: readonly string[],
  pageFilter: InventoryFilter,
): Promise<Selected> {
  const filter = { ...pageFilter, excludeDisplayOnly: true };
  const found = (await collect(accountIds, filter)) ?? (await collect(accountIds, filter));
  if (found === null) throw new Error('Inventory changed while selecting. Try again.');
  const { rows, isOver } = found;
  if (!isOver) return { kind: 'rows', rows };
  const matching = { accountIds: [...accountIds], filter };
  const [status, isMixed] = await Promise.all([
    invoke({ type: 'selection.matching', ...matching }),
    areMixed(matching),
  ]);
  return { kind: 'frozen', rows, manifest: { ...status, isMixed, accountIds, filter: pageFilter } };
}

/** Whether these are different items. A page of items does not always tell, and each account has its own groups. */
async function areMixed(
  matching: Pick<CommandOf<'inventory.groups'>, 'accountIds' | 'filter'>,
): Promise<boolean> {
  const groups = await invoke({ type: 'inventory.groups', ...matching, pageSize: LARGEST_PAGE });
  return groups.kind !== 'page' || new Set(groups.rows.map(({ matchKey }) => matchKey)).size > 1;
}

/** An item of a frozen set, of which the window knows none. Its place and float single it out. */
export async function findItem(
  accountIds: readonly string[],
  id: string,
): Promise<HoldingRow | undefined> {
  for (const accountId of accountIds) {
    const stored = await invoke({ type: 'inventory.detail', accountId, id });
    if (!stored) continue;
    const { casket_id: casketId, paint_wear: float } = stored;
    const found = await collect([accountId], {
      ...(casketId ? { casketId } : { location: 'MAIN' }),
      ...(float !== null && { minWear: float, maxWear: float }),
    });
    return found?.rows.find(({ localId }) => localId === id);
  }
  return undefined;
}

/** Walks all pages; nothing when the inventory changed meanwhile. */
async function collect(
  accountIds: readonly string[],
  filter: InventoryFilter,
): Promise<{ rows: HoldingRow[]; isOver: boolean } | null> {
  const rows: HoldingRow[] = [];
  let cursor: string | null = null;
  do {
    const page: Awaited<ReturnType<typeof readPage>> = await readPage(accountIds, filter, cursor);
    if (page.kind === 'stale-page') return null;
    if (page.kind !== 'page') {
      throw new Error('Could not read the items that match these filters.');
    }
    const walked = rows.length + page.rows.length;
    const isFirst = cursor === null;
    const isOver =
      walked > HIGHLIGHT_CAP ||
      (page.hasNext && (walked === HIGHLIGHT_CAP || (isFirst && page.total.rows > HIGHLIGHT_CAP)));
    rows.push(...page.rows.filter((row) => !isDisplayOnly(row)));
    if (isOver) return { rows, isOver };
    cursor = page.hasNext ? page.nextCursor : null;
  } while (cursor);
  return { rows, isOver: false };
}

const readPage = (accountIds: readonly string[], filter: InventoryFilter, cursor: string | null) =>
  invoke({
    type: 'inventory.page',
    accountIds: [...accountIds],
    filter,
    pageSize: LARGEST_PAGE,
    ...(cursor && { cursor }),
  });
