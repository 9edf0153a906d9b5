import { convert, type FxRates } from '#shared/money/amounts.ts';
import { currencyById } from '#shared/money/currencies.ts';
import { type MarketEvidence, priceSourceOf } from './position.ts';

/**
 * The currency in which most of these names can be compared and added. That is the base, unless no
 * exchange rate leads there from the money of the place in which Steam sees this computer.
 */
export function toldCurrency(
  names: readonly string[],
  evidence: MarketEvidence,
  base: string,
  fx: FxRates | null,
): string {
  const kinds = new Map<string, number>();
  for (const name of names) {
    const source = priceSourceOf(evidence, name);
    const code = source && source !== 'absent' && currencyById(source.currency)?.code;
    if (code) kinds.set(code, (kinds.get(code) ?? 0) + 1);
  }
  const comparableIn = (target: string) =>
    [...kinds].reduce(
      (sum, [code, count]) => (code === target || convert(1, code, target, fx) ? sum + count : sum),
      0,
    );
  return [...kinds.keys()].reduce(
    (best, next) => (comparableIn(next) > comparableIn(best) ? next : best),
    base,
  );
}
