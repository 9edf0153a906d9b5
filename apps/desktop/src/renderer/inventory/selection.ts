import type { InventoryFilter } from '#shared/commands/types.ts';
import { type HoldingRow, isDisplayOnly } from './holding.ts';

/** A set of holdings that the engine keeps, so that later changes do not add to it. */
export interface FrozenSelection {
  token: string;
  revision: number;
  counts: { handles: number; quantity: number };
  /** They are different items. */
  isMixed: boolean;
  /** The accounts it was frozen from; those in view may change while it lives. */
  accountIds: readonly string[];
  /** What its items were found by. */
  filter: InventoryFilter;
}

/**
 * Whether an item of a list is in the frozen set, as far as the window can tell: the list is narrowed by
 * all that the set was found by.
 */
export function mayStandFor(
  { accountIds, filter }: FrozenSelection,
  row: HoldingRow,
  listFilter: InventoryFilter,
): boolean {
  const isMet = ([field, asked]: [string, unknown]) => {
    // A group was frozen from a list that shows others too.
    if (field === 'matchKeys') return filter.matchKeys?.includes(row.matchKey);
    const text = JSON.stringify(asked);
    return text === '[]' || text === JSON.stringify(Reflect.get(listFilter, field));
  };
  return (
    accountIds.includes(row.accountId) && !isDisplayOnly(row) && Object.entries(filter).every(isMet)
  );
}

/** What is picked: rows with how many units of each, or one frozen set. Every change makes a new one. */
export interface InventorySelection {
  rows: ReadonlyMap<string, { row: HoldingRow; quantity: number }>;
  manifest?: FrozenSelection;
}

export const EMPTY_SELECTION: InventorySelection = { rows: new Map() };

export function selectionKey({ accountId, rowKey }: Pick<HoldingRow, 'accountId' | 'rowKey'>) {
  return `${accountId}:${rowKey}`;
}

export function isSelected({ rows }: InventorySelection, row: HoldingRow): boolean {
  return rows.has(selectionKey(row));
}

export function selectedRows({ rows }: InventorySelection): HoldingRow[] {
  return [...rows.values()].map(({ row }) => row);
}

export function selectionQuantity({ rows, manifest }: InventorySelection): number {
  if (manifest) return manifest.counts.quantity;
  return [...rows.values()].reduce((sum, { quantity }) => sum + quantity, 0);
}

/** Every row whole. */
export function withPage(rows: readonly HoldingRow[]): InventorySelection {
  return { rows: new Map(rows.map((row) => [selectionKey(row), { row, quantity: row.quantity }])) };
}

export function withRow(
  selection: InventorySelection,
  row: HoldingRow,
  quantity: number,
): InventorySelection {
  if (!Number.isInteger(quantity) || quantity < 0 || quantity > row.quantity) return selection;
  const rows = new Map(selection.rows);
  if (quantity === 0) rows.delete(selectionKey(row));
  else rows.set(selectionKey(row), { row, quantity });
  return { rows };
}

interface Press {
  /** Ctrl, Meta or the check button. */
  toggle: boolean;
  /** Shift. */
  range: boolean;
}

interface Pressed {
  selection: InventorySelection;
  /** The tile that the next range counts from. */
  anchor: string | null;
}

/** What one press on a tile makes of the selection; `rows` are the tiles in the order shown. */
export function pressTile(
  selection: InventorySelection,
  rows: readonly HoldingRow[],
  row: HoldingRow,
  anchor: string | null,
  { toggle, range }: Press,
): Pressed {
  const key = selectionKey(row);
  if (range && anchor !== null) {
    const positions = [anchor, key].map((wanted) =>
      rows.findIndex((candidate) => selectionKey(candidate) === wanted),
    );
    const [from, to] = [Math.min(...positions), Math.max(...positions)];
    if (from >= 0) {
      const start = toggle ? selection : EMPTY_SELECTION;
      const span = new Map(start.rows);
      for (const member of rows.slice(from, to + 1)) {
        span.set(selectionKey(member), { row: member, quantity: 1 });
      }
      return { selection: { rows: span }, anchor };
    }
  }
  if (toggle) {
    const quantity = isSelected(selection, row) ? 0 : 1;
    return { selection: withRow(selection, row, quantity), anchor: key };
  }
  return { selection: withRow(EMPTY_SELECTION, row, 1), anchor: key };
}
