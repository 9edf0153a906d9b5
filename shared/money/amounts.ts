/** A day's exchange rates: units of each currency for one US dollar, by upper-case code. */
export interface FxRates {
  base: 'USD';
  asOf: string;
  stale: boolean;
  rates: Readonly<Record<string, number>>;
}

/** An amount in another currency, with where it came from. */
export interface Conversion {
  cents: number;
  currency: string;
  native: { cents: number; currency: string };
  /** Units of the target for one unit of the source. */
  rate: number;
  rateAsOf: string;
}

/** A value as it was observed and in the base currency. */
export interface MoneyFigure {
  native: { cents: number; currency: string };
  /** Null when the value is in the base currency already, and when no rate is known. */
  converted: Conversion | null;
}

/** A `MoneyFigure` laid flat, for an amount per currency. */
export interface CurrencyAmount {
  cents: number;
  currency: string;
  converted: Conversion | null;
}

/** A sum in the base currency that owns up to what it could not add. */
export interface BaseSum {
  /** Null when there was nothing to add. */
  cents: number | null;
  complete: boolean;
  missingCurrencies: string[];
}

export interface BaseTotals extends BaseSum {
  base: string;
  subtotals: (CurrencyAmount & { units: number })[];
}

export function convert(
  cents: number,
  from: string,
  to: string,
  rates: FxRates | null,
): Conversion | null {
  const source = rates?.rates[from];
  const target = rates?.rates[to];
  if (!rates || !source || !target) return null;
  const rate = target / source;
  return {
    cents: Math.round(cents * rate),
    currency: to,
    native: { cents, currency: from },
    rate,
    rateAsOf: rates.asOf,
  };
}

function convertToBase(cents: number, currency: string, base: string, rates: FxRates | null) {
  return currency === base ? null : convert(cents, currency, base, rates);
}

export function figureOf(
  cents: number,
  currency: string,
  base: string,
  rates: FxRates | null,
): MoneyFigure {
  return {
    native: { cents, currency },
    converted: convertToBase(cents, currency, base, rates),
  };
}

export function currencyAmountOf(
  cents: number,
  currency: string,
  base: string,
  rates: FxRates | null,
): CurrencyAmount {
  return { cents, currency, converted: convertToBase(cents, currency, base, rates) };
}

export function sumInBase(amounts: readonly CurrencyAmount[], base: string): BaseSum {
  let cents: number | null = null;
  const missingCurrencies: string[] = [];
  for (const amount of amounts) {
    // Nothing is nothing in every currency, so a zero needs no rate.
    if (amount.currency === base || amount.cents === 0) cents = (cents ?? 0) + amount.cents;
    else if (amount.converted) cents = (cents ?? 0) + amount.converted.cents;
    else missingCurrencies.push(amount.currency);
  }
  return { cents, complete: missingCurrencies.length === 0, missingCurrencies };
}

/** A second sum that is missing leaves the result incomplete. */
export function addSums(first: BaseSum, second: BaseSum | null): BaseSum {
  const known = [first.cents, second?.cents ?? null].filter((cents) => cents !== null);
  const missing = new Set([...first.missingCurrencies, ...(second?.missingCurrencies ?? [])]);
  return {
    cents: known.length > 0 ? known.reduce((total, cents) => total + cents, 0) : null,
    complete: first.complete && second?.complete === true,
    missingCurrencies: [...missing].sort(),
  };
}

export function totalsInBase(
  base: string,
  rates: FxRates | null,
  totals: ReadonlyMap<string, { cents: number; units: number }>,
): BaseTotals {
  const subtotals = [...totals]
    .map(([currency, { cents, units }]) => ({
      currency,
      cents,
      units,
      converted: convertToBase(cents, currency, base, rates),
    }))
    .sort((one, other) => (one.currency < other.currency ? -1 : 1));
  return { base, ...sumInBase(subtotals, base), subtotals };
}
