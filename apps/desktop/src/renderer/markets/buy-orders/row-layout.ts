import { readLocal, writeLocal } from '../../lib/local-storage.ts';

const LAYOUT_KEY = 'kestrova.buy-orders.details';

/** Which rows show their details: all or none, but for those that were toggled one by one. */
interface RowLayout {
  open: boolean;
  overrides: ReadonlySet<string>;
}

export function setAllRows(open: boolean): RowLayout {
  return { open, overrides: new Set() };
}

export function rowOpen({ open, overrides }: RowLayout, key: string): boolean {
  return open !== overrides.has(key);
}

export function toggleRow(layout: RowLayout, key: string): RowLayout {
  const overrides = new Set(layout.overrides);
  if (!overrides.delete(key)) overrides.add(key);
  return { ...layout, overrides };
}

export function rememberedRowLayout(): RowLayout {
  return setAllRows(readLocal(LAYOUT_KEY) === 'shown');
}

export function rememberRowLayout({ open }: RowLayout): void {
  writeLocal(LAYOUT_KEY, open ? 'shown' : 'hidden');
}
