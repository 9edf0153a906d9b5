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
export function sieveOf(filter: InventoryFilter): Sieve | null {
  const { location, casketId, listed, matchKeys, minWear, maxWear, paintSeed, wearBands, ...rest } =
    filter;
  if (hasInventoryFilter(rest)) return null;

  const individualOnly = hasWearFilter(filter);
  const passes = (unit: HeldUnit) =>
    (location === undefined || unit.location === location) &&
    (casketId === undefined || unit.casketId === casketId) &&
    (listed === undefined || (unit.listedOnSteam || unit.listedOnCsfloat) === listed) &&
    (!individualOnly || unit.isIndividual) &&
    (minWear === undefined || (unit.wear !== null && unit.wear >= minWear)) &&
    (maxWear === undefined || (unit.wear !== null && unit.wear <= maxWear)) &&
    (paintSeed === undefined || unit.seed === paintSeed);
  const named = matchKeys && new Set(matchKeys);
  const bands = wearBands && bandsByKind(wearBands);

  return (kinds) =>
    kinds.flatMap((kind) => {
      if (named && !named.has(kind.matchKey)) return [];
      let units = kind.units.filter(passes);
      if (bands) units = units.filter(liesIn(bands.get(kind.matchKey) ?? []));
      return units.length > 0 ? [{ ...kind, units }] : [];
    });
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
