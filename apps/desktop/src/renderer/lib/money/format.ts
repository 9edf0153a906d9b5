import type { Conversion, MoneyFigure } from '#shared/money/amounts.ts';
import { CSFLOAT_CURRENCY, currencyById, currencyOf } from '#shared/money/currencies.ts';
import { LARGEST_CENTS } from '#shared/money/fees.ts';
import { writtenAmount } from '#shared/money/written.ts';

/** A Steam wallet currency id, an ISO code, or nothing known. */
type CurrencyName = number | string | null | undefined;

/** "$1,234.56 USD", "1 234,56€ EUR"; "—" for no amount. */
export function formatAmount(cents: number | null | undefined, currency: CurrencyName): string {
  if (typeof cents !== 'number' || !Number.isFinite(cents)) return '—';
  return writtenAmount(cents, currency);
}

/** The same sentence, which breaks within no "1 234,56€". */
export function unbroken(sentence: string): string {
  return sentence.replace(/(?<=\d) (?=\d{3}\b)/g, '\u00a0');
}

interface AmountParts {
  amount: string;
  code: string;
}

/** The same text in two pieces, so that the code can step back behind the digits. */
export function amountParts(cents: number | null | undefined, currency: CurrencyName): AmountParts {
  const whole = formatAmount(cents, currency);
  const code = currencyOf(currency)?.code;
  return code !== undefined && whole.endsWith(` ${code}`)
    ? { amount: whole.slice(0, -code.length - 1), code }
    : { amount: whole, code: '' };
}

/** The least difference that two amounts in the currency show when they are written. */
export function writtenStepCents(currency: CurrencyName): number {
  return currencyOf(currency)?.wholeUnits ? 100 : 1;
}

/** Chart ticks and compact figures. */
export function formatTick(cents: number, currency: CurrencyName): string {
  return amountParts(cents, currency).amount;
}

export function formatConverted({ cents, currency }: Conversion): string {
  return `≈ ${formatAmount(cents, currency)}`;
}

export function conversionNote({ native, rate, rateAsOf }: Conversion): string {
  const amount = formatAmount(native.cents, native.currency);
  return `${amount} at ${rate.toPrecision(5)} on ${rateAsOf}, Kestrova daily rate; Steam converts at its own`;
}

/** A figure is an estimate in either currency. */
export function formatFigure(
  figure: MoneyFigure,
  prefer: 'converted' | 'native' = 'converted',
): string {
  if (prefer === 'converted' && figure.converted) return formatConverted(figure.converted);
  return `≈ ${formatAmount(figure.native.cents, figure.native.currency)}`;
}

export function formatObservedAmount(
  cents: number | null | undefined,
  basis: string | null | undefined,
  currency: CurrencyName,
): string {
  const known = basis === 'EVIDENCED' && typeof cents === 'number';
  return known ? formatAmount(cents, currency) : 'Amount unknown';
}

/** CSFloat trades in US dollars alone. */
export function formatUsd(cents: number | null | undefined): string {
  return formatAmount(cents, CSFLOAT_CURRENCY);
}

export const HOW_TO_WRITE_A_PRICE =
  'Write the price with a point or a comma before the cents and no other mark, such as 12.50.';

/** Every dollar may be written with the bare "$". */
function isSignOf(sign: string, currency: number | null): boolean {
  const known = currency === null ? undefined : currencyById(currency);
  if (sign === '' || !known) return true;
  const { symbol, code } = known;
  return sign === symbol || sign.toUpperCase() === code || (sign === '$' && symbol.endsWith('$'));
}

/**
 * The cents of a price a person typed, or nothing where it is no price that fees can be taken of. "€5"
 * is none in a field that counts in dollars.
 */
export function parseMoney(text: string, currency: number | null = null): number | null {
  // A currency's sign may lead. A comma or a minus may not: ",50" is no 50.00, and "-5" no 5.00.
  // With three digits behind it, a comma or a point may stand for thousands.
  const match = /^([^\d.,−-]*)(\d+)(?:[.,](\d{0,2}))?$/.exec(text.trim());
  if (match === null) return null;
  const [, sign = '', units = '', fraction = ''] = match;
  if (!isSignOf(sign.trim(), currency)) return null;
  const cents = Number(units) * 100 + Number(fraction.padEnd(2, '0'));
  return cents > 0 && cents <= LARGEST_CENTS ? cents : null;
}
