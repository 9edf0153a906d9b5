import type { PricedPosition } from '#shared/answers/valuation.ts';
import { bandKey } from '#shared/items/wear.ts';
import { type FxRates, figureOf } from '#shared/money/amounts.ts';
import { centsInBase } from './value-positions.ts';

const COLLATOR = new Intl.Collator('en');

/** The kinds, each with its wear, cheapest unit first. One without a price or a rate is left out. */
export function priceOrderKeys(
  positions: readonly PricedPosition[],
  base: string,
  fx: FxRates | null,
): string[] {
  const kinds = new Map<string, { key: string; name: string; cents: number }>();
  for (const position of positions) {
    const key = bandKey(position.matchKey, position.wearBand);
    if (!position.priced || kinds.has(key)) continue;
    const { currency } = position.marketValue.native;
    const cents = centsInBase(figureOf(position.unitCents, currency, base, fx), base);
    if (cents !== null) kinds.set(key, { key, name: position.name ?? '', cents });
  }
  return [...kinds.values()]
    .sort(
      (one, other) =>
        one.cents - other.cents ||
        COLLATOR.compare(one.name, other.name) ||
        COLLATOR.compare(one.key, other.key),
    )
    .map(({ key }) => key);
}
