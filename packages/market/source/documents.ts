/*
 * Turns decoded JSON bodies into typed price histories, exchange rates and curves. Each exported
 * parser checks the status first, then the fields in order, and answers with the first fault it
 * meets instead of throwing. One bad row refuses the whole document, so callers do not get a
 * partial list. The curve's parts go through small readers that pass a marker upwards when
 * something is malformed, and null when an optional part is missing.
 */
import type {
  CurveDocument,
  CurveListing,
  CurveSegments,
  CurveSeries,
  HistoryPoint,
  PriceHistory,
} from '#shared/answers/market-data.ts';
import { isObject } from '#shared/json.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import { type CurvePoint, centsOfUnits } from '#shared/money/prices.ts';
import { type Parsed, unknown, wholeNumberIn } from '#shared/venues/order-book.ts';

/**
 * An empty `prices` list is a valid history without points; a missing one is a fault.
 */
export function parsePriceHistory(status: number, body: unknown): Parsed<PriceHistory> {
  if (status !== 200) return unknown(`HTTP ${status}`);
  if (!isObject(body) || !isObject(body.data)) return unknown('no data envelope');
  const currency = wholeNumberIn(body.data.ecurrency);
  if (currency === null) return unknown('ecurrency missing');
  if (!Array.isArray(body.data.prices)) return unknown('prices missing');
  const points: HistoryPoint[] = [];
  for (const row of body.data.prices) {
    if (!isObject(row)) return unknown('a price row is not an object');
    const time = wholeNumberIn(row.time);
    const purchases = wholeNumberIn(row.purchases);
    // Time and purchases go through `wholeNumberIn`, which takes digits sent as text; the median
    // does not, so '1.5' is refused.
    if (time === null || purchases === null || !isNumber(row.price_median)) {
      return unknown('a price row did not parse');
    }
    // The median arrives in currency units: 0.125 is stored as 13 cents.
    points.push({ time, medianCents: centsOfUnits(row.price_median), purchases });
  }
  return { kind: 'ok', value: { currency, points } };
}

export function parseFxRates(status: number, body: unknown): Parsed<FxRates> {
  if (status !== 200) return unknown(`HTTP ${status}`);
  if (!isObject(body)) return unknown('not an object');
  if (body.base !== 'USD') return unknown('base is not USD');
  if (typeof body.as_of !== 'string') return unknown('as_of missing');
  if (!isObject(body.rates)) return unknown('rates missing');
  const rates: Record<string, number> = {};
  for (const [code, rate] of Object.entries(body.rates)) {
    if (!isNumber(rate) || rate <= 0) return unknown(`rate for ${code} is not a positive number`);
    // Codes that differ only in case share one key, and the later rate wins.
    rates[code.toUpperCase()] = rate;
  }
  // Checked after the loop, so that a rate sent as `usd` counts too.
  if (rates.USD !== 1) return unknown('USD is not 1');
  return {
    kind: 'ok',
    value: { base: 'USD', asOf: body.as_of, stale: body.stale === true, rates },
  };
}

export function parseCurve(status: number, body: unknown): Parsed<CurveDocument> {
  // A 404 is an answer about the item, that it has no curve, so it is kept apart from the
  // failures.
  if (status === 404) return { kind: 'absent' };
  if (status !== 200) return unknown(`HTTP ${status}`);
  if (!isObject(body)) return unknown('not an object');
  const { venue, market_hash_name: marketHashName, currency, float_range: range } = body;
  if (venue !== 'csfloat' && venue !== 'steam') return unknown('venue missing');
  if (typeof marketHashName !== 'string') return unknown('market_hash_name missing');
  if (typeof currency !== 'string') return unknown('currency missing');

  const fairPrice = seriesIn(body.fair_price);
  const lowestAsk = seriesIn(body.lowest_ask);
  const highestBid = segmentsIn(body.highest_bid);
  // Null passes here, since these parts are optional; only the marker refuses the document.
  if (fairPrice === MALFORMED || lowestAsk === MALFORMED || highestBid === MALFORMED) {
    return unknown('a series did not parse');
  }
  // Listings that are missing or no object count as none, but an object without an `entries` array
  // is refused on the next line.
  const offered = isObject(body.listings) ? body.listings : { entries: [] };
  if (!Array.isArray(offered.entries)) return unknown('listings.entries missing');
  const listings = listOf(offered.entries, listingIn);
  if (listings === MALFORMED) return unknown('a listing did not parse');

  // Both ends are needed: `{ min: 0 }` alone gives a null range, not a fault.
  const { min, max } = isObject(range) ? range : {};
  return {
    kind: 'ok',
    value: {
      venue,
      marketHashName,
      currency,
      floatRange: isNumber(min) && isNumber(max) ? { min, max } : null,
      computedAt: textIn(body.computed_at),
      fairPrice,
      lowestAsk,
      highestBid,
      listings,
      listingsAsOf: textIn(offered.as_of),
    },
  };
}

/** Null stands for a part that a document may leave out. */
const MALFORMED = Symbol('malformed');
/**
 * The marker's type is in the union, so the compiler makes callers rule it out before they use the
 * value.
 */
type Read<Value> = Value | typeof MALFORMED;

function seriesIn(field: unknown): Read<CurveSeries | null> {
  if (field === undefined || field === null) return null;
  if (!isObject(field)) return MALFORMED;
  const vertices = pointsIn(field.vertices);
  return vertices === MALFORMED ? MALFORMED : { vertices, asOf: textIn(field.as_of) };
}

/**
 * One level deeper than a series: `[[[0.1, 2]]]` is one segment of one point, while `[[0.1, 2]]`
 * is malformed, because 0.1 is then read as a point.
 */
function segmentsIn(field: unknown): Read<CurveSegments | null> {
  if (field === undefined || field === null) return null;
  if (!isObject(field)) return MALFORMED;
  const segments = listOf(field.segments, pointsIn);
  return segments === MALFORMED ? MALFORMED : { segments, asOf: textIn(field.as_of) };
}

function pointsIn(field: unknown): Read<CurvePoint[]> {
  return listOf(field, (point): Read<CurvePoint> => {
    // What is no array leaves both undefined and fails below. Further elements are ignored: `[0.1,
    // 2.5, 'more']` becomes `[0.1, 2.5]`.
    const [float, price] = Array.isArray(point) ? point : [];
    return isNumber(float) && isNumber(price) ? [float, price] : MALFORMED;
  });
}

/**
 * Only the price is required. A missing id becomes empty text, so ids need not be unique, and a
 * float that is no number becomes null.
 */
function listingIn(entry: unknown): Read<CurveListing> {
  if (!isObject(entry) || !isNumber(entry.price)) return MALFORMED;
  const { id, float, price } = entry;
  return { id: String(id ?? ''), float: isNumber(float) ? float : null, price };
}

/**
 * All or nothing: one malformed element spoils the list, while an empty array gives an empty list.
 */
function listOf<Value>(field: unknown, read: (element: unknown) => Read<Value>): Read<Value[]> {
  if (!Array.isArray(field)) return MALFORMED;
  const values = field.map(read);
  return values.every((value): value is Value => value !== MALFORMED) ? values : MALFORMED;
}

/**
 * Converts nothing, so '3' fails, as do NaN and the infinities.
 */
function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/**
 * For optional text, where a wrong type reads as missing and does not refuse the document.
 */
function textIn(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
