export type PriceBasis = 'mid' | 'ask-only' | 'bid-only';

interface UnitPrice {
  cents: number;
  basis: PriceBasis;
}

/** What one unit goes for: the middle of a book, or the one side that it has. */
export function bookUnitPrice(book: {
  lowestAskCents: number | null;
  highestBidCents: number | null;
}): UnitPrice | null {
  const { lowestAskCents: ask, highestBidCents: bid } = book;
  if (ask !== null && bid !== null) return { cents: Math.round((ask + bid) / 2), basis: 'mid' };
  if (ask !== null) return { cents: ask, basis: 'ask-only' };
  return bid === null ? null : { cents: bid, basis: 'bid-only' };
}

/** So much more than buyers bid, or more, is a price that only its seller believes in. */
const FAR_ABOVE = 4;

/** Whether sellers ask so much more than anyone bids that the middle of both says little. */
export function isFarApart({
  lowestAskCents: ask,
  highestBidCents: bid,
}: Parameters<typeof bookUnitPrice>[0]): boolean {
  return ask !== null && ask >= FAR_ABOVE * (bid ?? 0);
}

/** A price is in units of the currency with a fraction here, not in cents. */
export type CurvePoint = readonly [float: number, price: number];

/** The price on the line through vertices in order of their floats; level beyond its ends. */
export function priceAtFloat(vertices: readonly CurvePoint[], float: number): number | null {
  let [low, high] = [vertices[0], vertices.at(-1)];
  if (!low || !high) return null;
  if (float <= low[0]) return low[1];
  if (float >= high[0]) return high[1];
  for (let from = 0, to = vertices.length - 1; to - from > 1; ) {
    const middle = (from + to) >> 1;
    const vertex = vertices[middle] as CurvePoint;
    if (vertex[0] <= float) [from, low] = [middle, vertex];
    else [to, high] = [middle, vertex];
  }
  return low[1] + ((high[1] - low[1]) * (float - low[0])) / (high[0] - low[0]);
}

/** To the nearest cent, halves up. In binary 1.005 times 100 falls just short of its half. */
export function centsOfUnits(units: number): number {
  return Math.round(units * 100 + 1e-7);
}
