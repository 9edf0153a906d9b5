/**
 * What one US dollar bought of each currency in 2026, in round figures. They tell a cheap thing from a
 * dear one where no exchange rate is known. No amount that a person sees or a venue gets is ever
 * converted by them.
 */
// biome-ignore format: a table
export const ROUGH_RATES: Readonly<Record<string, number>> = {
  USD: 1, GBP: 0.75, EUR: 0.87, CHF: 0.8, RUB: 80, PLN: 3.7, BRL: 5.5, JPY: 150, NOK: 10,
  IDR: 16_500, MYR: 4.2, PHP: 57, SGD: 1.3, THB: 33, VND: 26_000, KRW: 1400, TRY: 43, UAH: 42,
  MXN: 18.5, CAD: 1.4, AUD: 1.5, NZD: 1.7, CNY: 7.1, INR: 88, CLP: 950, PEN: 3.5, COP: 4000,
  ZAR: 17.5, HKD: 7.8, TWD: 31, SAR: 3.75, AED: 3.67, SEK: 9.5, ARS: 1400, ILS: 3.3, BYN: 3.2,
  KZT: 530, KWD: 0.31, QAR: 3.64, CRC: 505, UYU: 40,
};

/** What an amount comes to in another currency, to tell whether two can be alike at all. */
export function roughlyIn(cents: number, from: string, to: string): number | null {
  const [source, target] = [ROUGH_RATES[from], ROUGH_RATES[to]];
  return source && target ? (cents * target) / source : null;
}
