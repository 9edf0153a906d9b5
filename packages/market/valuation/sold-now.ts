import type { ObservedBook } from '#shared/answers/market-data.ts';
import { convert, type FxRates } from '#shared/money/amounts.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { sellerReceivesFor } from '#shared/money/fees.ts';
import type { WalletSteps } from '#shared/money/wallet-steps.ts';
import type { BookLevel } from '#shared/venues/order-book.ts';
import { DAY_MS, timeBetween } from '../clock.ts';
import type { PriceRow } from '../source/price-snapshot.ts';
import { isCredible, type PriceSource, sourceOfBook } from './position.ts';

/** Units of one name, by the currency of the wallets that the money would go to. */
export type ForSale = ReadonlyMap<number | null, number>;

interface SellerTerms {
  fx: FxRates | null;
  /** Of the wallets that the holders have. */
  walletSteps?: WalletSteps;
}

interface Sold {
  cents: number;
  currency: string;
  units: number;
}

const unitsOf = (bids: readonly BookLevel[]) =>
  bids.reduce((units, { quantity }) => units + quantity, 0);

/** The hourly prices hold only the best bids of each name. Steam has more, which may take these units. */
export function exceedsKnownBids({ bids, bidUnits }: PriceRow, units: number): boolean {
  return units > unitsOf(bids) && bidUnits > unitsOf(bids);
}

/** The source itself, or Steam's own book where that takes more of the units and its money has a rate. */
export function deepestOf(
  source: PriceSource,
  book: ObservedBook | undefined,
  units: number,
  fx: FxRates | null,
): PriceSource {
  const known = unitsOf(source.bids);
  if (source.source === 'book' || !book || units <= known) return source;
  const apartMs = timeBetween(Date.parse(book.observedAt), Date.parse(source.observedAt));
  const own = sourceOfBook(book);
  const hasRate =
    own.currency === source.currency ||
    convert(1, currencyCodeOf(own.currency), currencyCodeOf(source.currency), fx) !== null;
  const isBetter = apartMs < DAY_MS && hasRate && unitsOf(own.bids) > known && isCredible(own);
  return isBetter ? own : source;
}

/** What the sellers keep when the units go to the buy orders, best first, as far as those reach. */
export function soldNow(
  { bids, currency, observedAt: at }: PriceSource,
  forSale: ForSale,
  { fx, walletSteps }: SellerTerms,
): Sold[] {
  const left = bids.map(({ quantity }) => quantity);
  return [...forSale].map(([wallet, units]) => {
    // Steam takes its fees in whole units where a wallet has no cents. Of cheap things that is most.
    const hasCents = (walletSteps?.get(wallet ?? currency)?.walletIncrementCents ?? 1) === 1;
    const rate = hasCents ? null : convert(1, currencyCodeOf(currency), currencyCodeOf(wallet), fx);
    const paidIn = rate ? wallet : currency;
    const terms = { ...walletSteps?.get(paidIn ?? 0), walletCurrency: paidIn, at };
    const sold = { cents: 0, currency: currencyCodeOf(paidIn), units: 0 };
    for (const [level, { priceCents }] of bids.entries()) {
      const taken = Math.min(units - sold.units, left[level] ?? 0);
      if (taken === 0) continue;
      left[level] = (left[level] ?? 0) - taken;
      const price = Math.round(priceCents * (rate?.rate ?? 1));
      sold.cents += sellerReceivesFor('steam', price, terms) * taken;
      sold.units += taken;
    }
    return sold;
  });
}
