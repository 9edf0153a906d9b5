import type { FilterChip, InventoryFilter } from '#shared/commands/types.ts';
import type { CatalogueEntry } from '../entries.ts';

// Where a float stands within the range of its skin: 0 is the best copy there can be, 1 the worst.

/** A condition on that place. */
export interface Norm {
  op: NonNullable<FilterChip['op']>;
  value: number;
}

export type WearBand = NonNullable<InventoryFilter['wearBands']>[number];

/** Leaves the bound itself out. */
const NORM_STRICT_STEP = 0.000000001;
const NORM_EQUAL_TOLERANCE = 0.0005;

/** What all conditions leave, or null when they leave nothing. */
function normInterval(norms: readonly Norm[]): { low: number; high: number } | null {
  let low = 0;
  let high = 1;
  for (const { op, value } of norms) {
    switch (op) {
      case '>':
        low = Math.max(low, value + NORM_STRICT_STEP);
        break;
      case '>=':
        low = Math.max(low, value);
        break;
      case '<':
        high = Math.min(high, value - NORM_STRICT_STEP);
        break;
      case '<=':
        high = Math.min(high, value);
        break;
      case '=':
        low = Math.max(low, value - NORM_EQUAL_TOLERANCE);
        high = Math.min(high, value + NORM_EQUAL_TOLERANCE);
        break;
    }
  }
  return low <= high ? { low, high } : null;
}

/** The floats that meet the conditions, for each float range that skins have. */
export function wearBandsForNorms(
  entries: readonly CatalogueEntry[],
  norms: readonly Norm[],
  keys: ReadonlySet<string> | null,
): WearBand[] {
  const interval = normInterval(norms);
  if (!interval) return [];
  const ranges = new Map<string, { min: number; max: number; matchKeys: string[] }>();
  for (const { key, minFloat: min, maxFloat: max } of entries) {
    if (min === null || max === null || max <= min || (keys && !keys.has(key))) continue;
    const id = `${min} ${max}`;
    const range = ranges.get(id) ?? { min, max, matchKeys: [] };
    ranges.set(id, range);
    range.matchKeys.push(key);
  }
  return [...ranges.values()]
    .sort((one, other) => one.min - other.min || one.max - other.max)
    .map(({ min, max, matchKeys }) => ({
      matchKeys,
      minWear: min + interval.low * (max - min),
      maxWear: min + interval.high * (max - min),
    }));
}
