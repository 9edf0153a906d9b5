import type { InventoryFilter } from '#shared/commands/types.ts';
import type { HeldKind, HeldUnit } from './held.ts';
import { hasInventoryFilter, hasWearFilter } from './units.ts';

type WearBand = NonNullable<InventoryFilter['wearBands']>[number];

/** Answers those of the units that a filter lets through. */
export type Sieve = (kinds: readonly HeldKind[]) => HeldKind[];

/**
 * The filter as a sieve, or null when it asks for something that only the record can tell. It has to
 * agree with `selectUnits`.
 */
export function sieveOf(filter: InventoryFilter, now: string): Sieve | null {
  const { location, casketId, listed, matchKeys, minWear, maxWear, paintSeed, wearBands, ...more } =
    filter;
  const { tradableOnly, lock, excludeMatchKeys, excludeCannotTrade, applied = [], ...rest } = more;
  // Which stickers a unit carries only the record knows.
  if (hasInventoryFilter(rest) || applied.some((wanted) => 'kits' in wanted)) return null;
  const slots = applied.flatMap((wanted) => ('slot' in wanted ? wanted.slot : []));
  const needsSticker = slots.includes('sticker-slot');
  const needsCharm = slots.includes('charm-slot');

  const individualOnly = hasWearFilter(filter);
  const lockKindOf = ({ tradableAfter, protectedUntil }: HeldUnit) => {
    if (protectedUntil !== null && protectedUntil > now) return 'trade';
    return tradableAfter !== null && tradableAfter > now ? 'market' : undefined;
  };
  const passes = (unit: HeldUnit) =>
    (location === undefined || unit.location === location) &&
    (casketId === undefined || unit.casketId === casketId) &&
    (listed === undefined || (unit.listedOnSteam || unit.listedOnCsfloat) === listed) &&
    (!individualOnly || unit.isIndividual) &&
    (minWear === undefined || (unit.wear !== null && unit.wear >= minWear)) &&
    (maxWear === undefined || (unit.wear !== null && unit.wear <= maxWear)) &&
    (paintSeed === undefined || unit.seed === paintSeed) &&
    (!excludeCannotTrade || !unit.cannotTrade) &&
    (!tradableOnly || !(unit.cannotTrade || unit.heldBack || lockKindOf(unit))) &&
    (lock === undefined || lockKindOf(unit) === lock) &&
    (!needsSticker || unit.hasSticker) &&
    (!needsCharm || unit.hasCharm);
  const make = () => {
    const named = matchKeys && new Set(matchKeys);
    const excluded = new Set(excludeMatchKeys);
    const bands = wearBands && bandsByKind(wearBands);

    return keeping(({ matchKey, units }) => {
      if (named && !named.has(matchKey)) return [];
      const passing = units.filter(passes);
      const passed = excluded.has(matchKey)
        ? passing.filter(({ marketable }) => marketable === 1)
        : passing;
      return bands ? passed.filter(liesIn(bands.get(matchKey) ?? [])) : passed;
    });
  };
  // A filter may name most kinds of the game, and where its sums are remembered nothing is sieved.
  let sieve: Sieve | undefined;
  // One page needs both the sums and the single units of each account.
  const sieved = new Map<readonly HeldKind[], HeldKind[]>();
  return (kinds) => {
    sieve ??= make();
    const passed = sieved.get(kinds) ?? sieve(kinds);
    sieved.set(kinds, passed);
    return passed;
  };
}

/** Lets the units with those row numbers through. */
export function sieveOfNumbers(numbers: readonly number[]): Sieve {
  const wanted = new Set(numbers);
  return keeping(({ units }) => units.filter(({ number }) => wanted.has(number)));
}

function keeping(unitsOf: (kind: HeldKind) => HeldUnit[]): Sieve {
  return (kinds) =>
    kinds
      .map((kind) => ({ ...kind, units: unitsOf(kind) }))
      .filter(({ units }) => units.length > 0);
}

function bandsByKind(wearBands: readonly WearBand[]): Map<string, WearBand[]> {
  const byKind = new Map<string, WearBand[]>();
  for (const band of wearBands) {
    for (const key of band.matchKeys) byKind.set(key, [...(byKind.get(key) ?? []), band]);
  }
  return byKind;
}

function liesIn(bands: readonly WearBand[]): (unit: HeldUnit) => boolean {
  return ({ wear }) =>
    wear !== null && bands.some(({ minWear, maxWear }) => wear >= minWear && wear <= maxWear);
}
