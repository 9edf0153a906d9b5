import { currencyCodeOf, currencyOf } from './currencies.ts';
import type { FeeTerms } from './fees.ts';

/** "$1,234.56 USD", "1 234,56€ EUR", wherever a person reads it. */
export function writtenAmount(cents: number, currency: number | string | null | undefined): string {
  const known = currencyOf(currency);
  if (known === null) {
    return `${(cents / 100).toFixed(2)} ${currencyCodeOf(currency) || '(currency unknown)'}`;
  }
  const { code, symbol, symbolFirst, symbolSpaced, wholeUnits, decimal, thousands } = known;
  const absolute = Math.round(Math.abs(cents));
  const units = wholeUnits ? Math.floor(absolute / 100 + 0.5) : Math.floor(absolute / 100);
  const fraction = wholeUnits ? '' : decimal + String(absolute % 100).padStart(2, '0');
  const digits = String(units).replace(/\B(?=(\d{3})+$)/g, thousands);
  const amount = `${cents < 0 ? '-' : ''}${digits}${fraction}`;
  const space = symbolSpaced ? ' ' : '';
  return `${symbolFirst ? symbol + space + amount : amount + space + symbol} ${code}`;
}

/** Why Steam lists nothing that a buyer would pay so much for; null where it does, or has named no limit. */
export function priceLimitProblem(
  buyerCents: number,
  { walletCurrency, walletMostCents }: FeeTerms,
): string | null {
  if (!walletMostCents || buyerCents <= walletMostCents) return null;
  const [most, asked] = [walletMostCents, buyerCents].map((cents) =>
    writtenAmount(cents, walletCurrency),
  );
  return `Steam sells nothing for more than ${most}, and a buyer would pay ${asked}`;
}

/** "$1,234.56": a sentence about CSFloat speaks of no other dollars. */
export function writtenDollars(cents: number): string {
  return (cents / 100).toLocaleString('en-US', { style: 'currency', currency: 'USD' });
}
