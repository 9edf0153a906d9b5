import type {
  PortfolioValuation,
  UnpricedReason,
  ValuationTotals,
} from '#shared/answers/valuation.ts';
import { formatClock, formatDay } from '../lib/time/format.ts';
import { plural } from '../lib/words/text.ts';
import type { CardLine } from './figure-card.tsx';
import { timeOrLater } from './pricing-words.ts';

const REASON_LABEL: Record<UnpricedReason, string> = {
  'display-only': 'not market items',
  unresolved: 'not in the catalogue yet',
  'storage-unit': 'storage units',
  'no-book': 'not priced yet',
  'read-failed': 'could not be read; asked again later',
  absent: 'no market listing exists',
  'empty-book': 'no bids or asks',
  'no-rate': 'no exchange rate',
};

const OLD_RATES_MS = 2 * 86_400_000;

/** Said beside what was converted at rates that are no longer of these days. */
export function oldRates(answer: PortfolioValuation): string | null {
  const asOf = answer.valuation?.fx?.asOf;
  if (!asOf || Date.now() - Date.parse(asOf) <= OLD_RATES_MS) return null;
  return `at exchange rates of ${formatDay(asOf)}`;
}

export type Curves = NonNullable<PortfolioValuation['curves']>;

/** None when nothing that is held has a float. */
export function heldCurves(answer: PortfolioValuation | null): Curves | null {
  return answer?.curves && answer.curves.skins > 0 ? answer.curves : null;
}

export function howValued(answer: PortfolioValuation | null): string {
  const sentences = [
    "Market value is each item at the midpoint of Steam's lowest ask and highest bid; an item with only one side uses that side. A listed item is valued as an item, not at its asking price.",
  ];
  if (heldCurves(answer)) {
    sentences.push(
      "Float value is the same items with each skin at its own float on the Steam float curve, which Kestrova fits each day to Steam's listings, so two skins of one name can be worth different amounts. It sits beside the market value and never replaces it; the curves are in US dollars and convert at Kestrova's daily rate.",
    );
  }
  return [...sentences, ...(answer ? priceOrigins(answer) : [])].join(' ');
}

function priceOrigins({ base, prices, observedIn, valuation }: PortfolioValuation): string[] {
  const fx = valuation?.fx;
  const converted = fx
    ? `, converted to ${base} at Kestrova's rate of ${fx.asOf}${fx.stale ? ' (stale)' : ''}`
    : `, and left out of sums in ${base} until exchange rates have come`;
  const origins: string[] = [];
  if (prices) {
    origins.push(
      `${prices.coveredKinds.toLocaleString()} of the kinds held are priced from Kestrova's hourly snapshot of Steam's books, in US dollars from ${formatClock(prices.generatedAt)}${base === 'USD' ? '' : converted}.`,
    );
  }
  if (observedIn) {
    const ending =
      observedIn === base ? '' : `${converted}${fx ? '; Steam converts at its own' : ''}`;
    origins.push(`Steam prices read from this connection are in ${observedIn}${ending}.`);
  }
  return origins;
}

export function marketValueTip({ prices }: PortfolioValuation, { units }: ValuationTotals): string {
  const books = prices?.bookKinds
    ? ` and ${plural(prices.bookKinds, 'kind')} from Steam's book`
    : '';
  const origin = prices ? `, from Kestrova's hourly snapshot${books}` : '';
  return `${plural(units.priced, 'unit')} at the midpoint of the lowest ask and the highest bid${origin}.`;
}

export function pricedLines({ unpricedUnitsByReason, phaseUnits }: ValuationTotals): CardLine[] {
  const unpriced = Object.entries(unpricedUnitsByReason).map(([reason, units]) => ({
    label: REASON_LABEL[reason as UnpricedReason],
    value: plural(units, 'unit'),
  }));
  if (phaseUnits === 0) return unpriced;
  const ofPhases = {
    label: 'at the price of their whole name',
    value: plural(phaseUnits, 'unit'),
    tip: 'Steam sells all phases of a skin under one name, so these stand at the price of the cheapest phase.',
  };
  return [ofPhases, ...unpriced];
}

/** The change from `of` to `value`: "+5%", "−1.2%", "0%". */
export function signedPercent(value: number, of: number): string {
  const tenths = Math.round(((value - of) / of) * 1000);
  const sign = tenths > 0 ? '+' : tenths < 0 ? '−' : '';
  return `${sign}${(Math.abs(tenths) / 10).toLocaleString()}%`;
}

export function floatLines(valuation: ValuationTotals, curves: Curves): (CardLine | false)[] {
  const { fill, withoutCurve, notAsked } = curves;
  const atMid = valuation.units.priced - curves.units;
  const resumes = timeOrLater(fill.resumesAt);
  const atFloats = valuation.floatValue.cents;
  const marketCents = valuation.marketValue.cents ?? 0;
  return [
    {
      label: 'At their float',
      value: plural(curves.units, 'unit'),
      tip: "Each skin at its own float on Kestrova's Steam float curve.",
    },
    atMid > 0 && {
      label: 'At the mid price',
      value: plural(atMid, 'unit'),
      tip: 'Items without a float, and skins with no Steam curve, as Market value prices them.',
    },
    withoutCurve.units > 0 && {
      label: 'No Steam curve',
      value: plural(withoutCurve.units, 'skin'),
      tip: 'Kestrova publishes no Steam float curve for these skins, so they stay at the mid price.',
    },
    fill.state === 'deferred' &&
      notAsked.units > 0 && {
        label: `Curves after ${resumes}`,
        value: plural(notAsked.units, 'skin'),
        tip:
          fill.deferredBy === 'sign-in'
            ? 'Float curves need your Kestrova sign-in. Until it is confirmed these skins stay at the mid price.'
            : `Kestrova serves a limited number of float curves an hour. The rest are asked for at ${resumes}; until then these skins stay at the mid price.`,
      },
    atFloats !== null &&
      marketCents > 0 && {
        label: 'Against market value',
        value: signedPercent(atFloats, marketCents),
      },
  ];
}
