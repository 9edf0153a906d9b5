/*
 * Joins the store's entry keys to definition indices, for showing the store and for buying from
 * it. Both ways use the same table but treat a missing key differently: a sheet still shows the
 * entry, marked as not purchasable, while a purchase is refused with an error.
 */
import { enrich } from '#catalogue/naming/rows.ts';
import type {
  NamedStoreEntry,
  NamedStoreSheet,
  StoreSheetEntry,
  StoreSheetRecord,
} from '#shared/answers/store.ts';
import { unpaintedMatchKey } from '#shared/items/keys.ts';
import rows from './def-indices.json' with { type: 'json' };

type Catalogue = Parameters<typeof enrich>[0];

/** The store names its offers by keys of its own, and sells by definition index. */
const STORE_DEF_INDICES = new Map(Object.entries(rows));
const STORE_ITEM_QUALITY = 4;
const NOT_IN_TABLE =
  'No def index is known for this store entry; the name table needs regenerating';

/**
 * Null means that the key is not in the table. A Map has no inherited keys, so `constructor` is as
 * unknown as any other missing word.
 */
function storeDefIndexOf(entryKey: string): number | null {
  return STORE_DEF_INDICES.get(entryKey) ?? null;
}

/**
 * Makes a readable name from a key: `_crate--of  keys` becomes ` crate of keys`, is trimmed, and
 * ends as `Crate Of Keys`.
 */
function titleCaseKey(entryKey: string): string {
  return entryKey
    .replace(/[\s_-]+/g, ' ')
    .trim()
    .replace(/(?<=^| )./gu, (initial) => initial.toUpperCase());
}

export function nameStoreSheet(
  catalogue: Catalogue,
  sheet: StoreSheetRecord | null,
): NamedStoreSheet | null {
  return sheet && { ...sheet, entries: sheet.entries.map((entry) => nameEntry(catalogue, entry)) };
}

function nameEntry(catalogue: Catalogue, entry: StoreSheetEntry): NamedStoreEntry {
  const defIndex = storeDefIndexOf(entry.entryKey);
  // The name made from the key is the fallback, and is replaced below only when the catalogue
  // resolves the item. An unresolved item can still be bought, since buying needs only its index.
  const unnamed = { ...entry, defIndex, name: titleCaseKey(entry.entryKey), imageUrl: null };
  if (defIndex === null) return { ...unnamed, purchasable: false, reason: NOT_IN_TABLE };
  const matchKey = unpaintedMatchKey({ defIndex, quality: STORE_ITEM_QUALITY });
  const { name, imageUrl, unresolved } = enrich(catalogue, { matchKey });
  return { ...unnamed, ...(!unresolved && { name, imageUrl }), purchasable: true, reason: null };
}

/** The table says what is bought, whatever a page has sent. */
export function withStoreDefIndices<Line extends { entryKey: string }>(
  lines: Line[],
): (Line & { defIndex: number })[] {
  return lines.map((line) => {
    const defIndex = storeDefIndexOf(line.entryKey);
    if (defIndex === null) {
      throw new Error(`No def index is known for store entry ${line.entryKey}`);
    }
    // `defIndex` comes after the spread, so it overrides an index that the line already carried.
    return { ...line, defIndex };
  });
}
