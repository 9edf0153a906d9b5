import type { InventoryFilter } from '#shared/commands/types.ts';
import type { HeldKind, HeldUnit } from './held.ts';
import { hasInventoryFilter, hasWearFilter } from './units.ts';

/**
 * Those of the units that the filter lets through, or null when it asks for something that only the
 * record can tell. It has to agree with `selectUnits`, and is some fifty times as quick.
 */
export function sieve(kinds: readonly HeldKind[], filter: InventoryFilter): HeldKind[] | null {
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
  const bands = wearBands?.map((band) => ({ ...band, named: new Set(band.matchKeys) }));

  return kinds.flatMap((kind) => {
    if (named && !named.has(kind.matchKey)) return [];
    const itsBands = bands?.filter((band) => band.named.has(kind.matchKey));
    const isInBand = ({ wear }: HeldUnit) =>
      itsBands === undefined ||
      (wear !== null && itsBands.some((band) => wear >= band.minWear && wear <= band.maxWear));
    const units = kind.units.filter((unit) => passes(unit) && isInBand(unit));
    return units.length > 0 ? [{ ...kind, units }] : [];
  });
}
