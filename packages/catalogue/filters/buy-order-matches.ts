/*
 * Marks the rows of an order book by whether a filter means them. The filter's chips are first
 * resolved into match keys, once for all rows; each row then has to pass the tests for search
 * text, keys, floats and pattern in turn. No row is dropped or changed, and the order stays the
 * same.
 */
import type { BookRow, OrderConstraint } from '#shared/answers/orders.ts';
import type { BuyOrderFilter, ListingFilter } from '#shared/commands/types.ts';
import { hasWords, nameWords, wordedName } from '#shared/items/names.ts';
import { WEAR_TIER_LIMITS } from '#shared/items/wear.ts';
import { accessoryKeys } from '../naming/buy-orders.ts';
import { type KnownItems, keysByName } from '../naming/known-items.ts';
import { wearSuffixOf } from '../naming/names.ts';
import { resolveListingFilter } from './filters.ts';

type OrderRow = Pick<BookRow, 'buyOrderId' | 'hashName' | 'filters'>;

/** Says of each buy order whether the filter means it; without a filter the rows stay unmarked. */
export function markBuyOrderMatches<Row extends OrderRow>(
  items: KnownItems,
  rows: readonly Row[],
  filter: BuyOrderFilter | undefined,
): (Row & { matches?: boolean })[] {
  if (!filter) return [...rows];
  const resolved = resolveListingFilter(items.catalogue, filter) ?? {};
  // An empty list of keys still makes a set, so chips that name no item match no order. Only an
  // absent list skips the test.
  const wanted = resolved.matchKeys && new Set(resolved.matchKeys);
  return rows.map((row) => ({
    ...row,
    matches:
      matchesSearch(row, resolved) &&
      (!wanted || keysOfOrder(items, row).some((key) => wanted.has(key))) &&
      matchesFloat(row, resolved) &&
      matchesSeed(row, resolved),
  }));
}

function matchesSearch({ hashName, buyOrderId }: OrderRow, { search = [] }: ListingFilter) {
  const terms = search.map((term) => term.trim()).filter(Boolean);
  const name = wordedName(hashName ?? '');
  const isNamed = (term: string) => hasWords(name, nameWords(term));
  // An id has to be given whole: 77 does not find order 777.
  return terms.length === 0 || terms.some((term) => isNamed(term) || term === buyOrderId);
}

/** The kinds that the order buys, and the stickers and charms that it wants on them. */
function keysOfOrder(items: KnownItems, { hashName, filters }: OrderRow): string[] {
  return [...keysByName(items, hashName ?? ''), ...accessoryKeys(filters)];
}

function matchesFloat(row: OrderRow, { minWear, maxWear }: ListingFilter): boolean {
  if (minWear === undefined && maxWear === undefined) return true;
  const floats = floatWindowOf(row);
  if (!floats) return false;
  // Bounds that merely touch do not count: an order reaching to 0.38 fails a minimum of 0.38 and
  // passes one of 0.37.
  return (
    (minWear === undefined || floats.max > minWear) &&
    (maxWear === undefined || floats.min < maxWear)
  );
}

/** The floats that the order takes: those of its wear, within what it asks for. */
function floatWindowOf({ hashName, filters }: OrderRow): { min: number; max: number } | null {
  const wear = wearSuffixOf(hashName ?? '');
  const tier = WEAR_TIER_LIMITS.findIndex(({ label }) => label === wear);
  const asked = firstOf(filters, 'float');
  if (tier < 0 && !asked) return null;
  // Without a wear the tier is -1, and both lookups fall back to 0 and 1. A Field-Tested order
  // that asks for 0.2 to 0.5 gets 0.2 to 0.38, where its tier ends.
  const min = Math.max(WEAR_TIER_LIMITS[tier - 1]?.max ?? 0, asked?.min ?? 0);
  const max = Math.min(WEAR_TIER_LIMITS[tier]?.max ?? 1, asked?.max ?? 1, 1);
  return min <= max ? { min, max } : null;
}

function matchesSeed({ filters }: OrderRow, { paintSeed }: ListingFilter): boolean {
  if (paintSeed === undefined) return true;
  // An order that names no pattern fails once a seed is asked for.
  return firstOf(filters, 'pattern')?.seeds.includes(paintSeed) ?? false;
}

function firstOf<Kind extends OrderConstraint['kind']>(
  filters: readonly OrderConstraint[] | null,
  kind: Kind,
) {
  return filters?.find(
    (filter): filter is Extract<OrderConstraint, { kind: Kind }> => filter.kind === kind,
  );
}
