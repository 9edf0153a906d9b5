import { convert, type FxRates } from '#shared/money/amounts.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import type { VenueId } from '../../lib/marketplaces.ts';
import { feeTermsNow } from '../../lib/money/fee-terms.ts';
import { formatAmount, formatConverted } from '../../lib/money/format.ts';
import { buyerCentsOf, currencyOfRow, type Wallets } from './pricing.ts';
import { isShown, type WorkspaceRow } from './staged-row.ts';

/** A staged item as a float curve sees it. */
export interface StagedUnit {
  key: string;
  marketHashName: string;
  imageUrl: string | null;
  float: number;
  venue: VenueId;
  buyerCents: number | null;
  currency: number | null;
}

/** A staged unit on the curve of its item. */
export interface CurveMark extends Pick<StagedUnit, 'key' | 'imageUrl' | 'float' | 'venue'> {
  title: string;
  /** In units of the chart's currency; none without a figure, or without a rate for it. */
  price: number | null;
  /** The amount in the unit's own currency. */
  figure: string | null;
  /** The amount in the chart's currency, where that is another. */
  placed: string | null;
}

export function stagedUnits(
  rows: readonly WorkspaceRow[],
  wallets: Wallets,
  now: string,
): StagedUnit[] {
  return rows.filter(isShown).flatMap((row) => {
    const { key, venue, price, basis } = row;
    const { marketHashName, imageUrl, paintWear: float } = row.entry;
    if (!marketHashName || float === null) return [];
    const currency = currencyOfRow(row, wallets);
    const buyerCents = buyerCentsOf(venue, price, basis, feeTermsNow(currency, now));
    return { key, marketHashName, imageUrl, float, venue, buyerCents, currency };
  });
}

/** `chartCurrency` is a three-letter code. */
export function stagedMarks(
  units: readonly StagedUnit[],
  name: string,
  chartCurrency: string,
  fx: FxRates | null,
): CurveMark[] {
  return units
    .filter(({ marketHashName }) => marketHashName === name)
    .map(({ marketHashName: title, buyerCents, currency, ...unit }) => {
      const mark = { ...unit, title, price: null, figure: null, placed: null };
      if (buyerCents === null) return mark;
      const figure = formatAmount(buyerCents, currency);
      const code = currencyCodeOf(currency);
      if (code === chartCurrency) return { ...mark, figure, price: buyerCents / 100 };
      const converted = convert(buyerCents, code, chartCurrency, fx);
      return converted
        ? { ...mark, figure, price: converted.cents / 100, placed: formatConverted(converted) }
        : { ...mark, figure };
    });
}
