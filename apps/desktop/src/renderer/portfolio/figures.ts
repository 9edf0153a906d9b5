import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import type { PortfolioValuation, WalletFigure } from '#shared/answers/valuation.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { conversionNote, formatAmount } from '../lib/money/format.ts';

/** What an account's Steam listings bring, and those from before its wallet had another currency. */
export function listedMoney(row: AccountHoldings): { cents: number; currency: number | null }[] {
  return [row, ...(row.earlierMoney ?? [])]
    .map(({ currency, listedReceiveCents: listed, onHoldReceiveCents: onHold }) => ({
      cents: listed + onHold,
      currency,
    }))
    .filter(({ cents }, at) => at === 0 || cents > 0);
}

interface ViewAmount {
  cents: number;
  /** A three-letter code or a Steam currency id. */
  currency: string | number;
  /** A conversion, or a sum that holds one. */
  approx: boolean;
}

/** One kind of money, in the form that tells the most without adding what cannot be added. */
interface FigureView {
  main: ViewAmount[];
  /** The same money in its other form. */
  beside: ViewAmount[];
  /** Currencies that are left out for want of a rate. */
  missing: string[];
  notes: string[];
}

export interface FigureText {
  code: string;
  text: string;
}

/** What a card draws. */
export interface ShownValue {
  figures: FigureText[];
  beside?: string;
  missing?: string[];
  notes?: string[];
}

export function quantity(answer: PortfolioValuation, key: WalletFigure): FigureView {
  const parts = answer.observed.map((entry) => entry[key]).filter(({ cents }) => cents !== 0);
  const natives = parts.map(({ cents, currency }) => ({ cents, currency, approx: false }));
  const conversions = parts.flatMap(({ converted }) => converted ?? []);
  const notes = conversions.map(conversionNote);
  if (parts.length <= 1) {
    // One native figure is the whole truth, with a rate or without.
    const beside = conversions.map(({ cents, currency }) => ({ cents, currency, approx: true }));
    return { main: natives, beside, missing: [], notes };
  }
  const { cents, missingCurrencies: missing } = answer.observedInBase[key];
  // Each of them stands there in its own money, so nothing is left out.
  if (cents === null) return { main: natives, beside: [], missing: [], notes };
  const approx = parts.some(({ currency }) => currency !== answer.base);
  return { main: [{ cents, currency: answer.base, approx }], beside: natives, missing, notes };
}

export function figureText({ cents, currency, approx }: ViewAmount): FigureText {
  const text = `${approx ? '≈ ' : ''}${formatAmount(cents, currency)}`;
  return { code: currencyCodeOf(currency), text };
}

/** What items are worth is an estimate in any currency. */
export function estimate(cents: number | null, currency: string): FigureText {
  return cents === null ? NO_FIGURE : figureText({ cents, currency, approx: true });
}

const NO_FIGURE: FigureText = { code: '', text: '—' };

/** A view without money shows a zero in the `home` currency. */
export function shown(view: FigureView, home: string | number | null): ShownValue {
  if (view.main.length === 0) {
    const zero = home ? figureText({ cents: 0, currency: home, approx: false }) : NO_FIGURE;
    return { figures: [zero] };
  }
  const beside = view.beside.map((amount) => figureText(amount).text).join(' + ');
  const { missing, notes } = view;
  return { figures: view.main.map(figureText), ...(beside && { beside }), missing, notes };
}
