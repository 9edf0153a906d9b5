/*
 * Checks the parsers on small bodies in the shape that JSON decoding gives them. For each
 * document, one or two tests show what a good body becomes, and a table pairs broken bodies with
 * the exact refusal. The tables matter most: they fix which parts may be missing and which spoil
 * the whole document.
 */
import { describe, expect, test } from 'vitest';
import { parseCurve, parseFxRates, parsePriceHistory } from './documents.ts';
import { parsePriceSnapshot } from './price-snapshot.ts';

const refused = (detail: string) => ({ kind: 'unknown', detail });

describe('a price history', () => {
  // The currency comes as text here, and is still read as the number 3.
  const history = (...prices: unknown[]) => ({ data: { ecurrency: '3', prices } });

  test('is read in cents', () => {
    // 0.125 units are 12.5 cents, which round up to 13.
    const body = history({ time: 100, price_median: 0.125, purchases: '7' });
    expect(parsePriceHistory(200, body)).toEqual({
      kind: 'ok',
      value: { currency: 3, points: [{ time: 100, medianCents: 13, purchases: 7 }] },
    });
  });

  // A median must be a real number, so '1.5' is refused, although counts such as '7' may come as
  // text.
  test.each([
    [{ data: { prices: [] } }, 'ecurrency missing'],
    [{ data: { ecurrency: 1 } }, 'prices missing'],
    [history([100, 1, 1]), 'a price row is not an object'],
    [history({ time: 100, price_median: '1.5', purchases: 1 }), 'a price row did not parse'],
  ])('%j is refused: %s', (body, detail) => {
    expect(parsePriceHistory(200, body)).toEqual(refused(detail));
  });
});

describe('the rates', () => {
  // Only a literal true counts as stale, so 'yes' is read as false.
  const document = (rates: object) => ({ base: 'USD', as_of: '2026-03-02', stale: 'yes', rates });

  test('are kept by upper-case code', () => {
    expect(parseFxRates(200, document({ usd: 1, eur: 0.9 }))).toEqual({
      kind: 'ok',
      value: { base: 'USD', asOf: '2026-03-02', stale: false, rates: { USD: 1, EUR: 0.9 } },
    });
  });

  // The refusal names the code as it was sent, in lower case. Rates without USD fail as a wrong
  // USD rate does.
  test.each([
    [document({ USD: 1, eur: 0 }), 'rate for eur is not a positive number'],
    [document({ EUR: 0.9 }), 'USD is not 1'],
    [{ ...document({ USD: 1 }), base: 'EUR' }, 'base is not USD'],
  ])('%j are refused: %s', (body, detail) => {
    expect(parseFxRates(200, body)).toEqual(refused(detail));
  });
});

describe('a curve', () => {
  const curve = { venue: 'csfloat', market_hash_name: 'A', currency: 'USD' };

  test('may leave its parts out', () => {
    // A range with only one end becomes null, a third element of a vertex is dropped, and a
    // missing part reads like one that is null. The id 12 turns into text, and the listing without
    // a float is kept.
    const body = {
      ...curve,
      float_range: { min: 0 },
      fair_price: { vertices: [[0.1, 2.5, 'more']], as_of: 'noon' },
      lowest_ask: null,
      listings: { entries: [{ id: 12, price: 3 }] },
    };
    expect(parseCurve(200, body)).toMatchObject({
      value: {
        floatRange: null,
        fairPrice: { vertices: [[0.1, 2.5]], asOf: 'noon' },
        lowestAsk: null,
        highestBid: null,
        listings: [{ id: '12', float: null, price: 3 }],
      },
    });
    expect(parseCurve(404, null)).toEqual({ kind: 'absent' });
  });

  // A part that is present but broken refuses the whole curve, unlike one left out. The
  // `highest_bid` row lacks a level of nesting: a segment is itself a list of points.
  test.each([
    [null, 'not an object'],
    [{ ...curve, venue: 'other' }, 'venue missing'],
    [{ ...curve, fair_price: { vertices: [[0.1]] } }, 'a series did not parse'],
    [{ ...curve, highest_bid: { segments: [[0.1, 2]] } }, 'a series did not parse'],
    [{ ...curve, listings: {} }, 'listings.entries missing'],
    [{ ...curve, listings: { entries: [{ price: '3' }] } }, 'a listing did not parse'],
  ])('%j is refused: %s', (body, detail) => {
    expect(parseCurve(200, body)).toEqual(refused(detail));
  });
});

describe('a price snapshot', () => {
  // A consistent row: the first bid equals `highest_bid`, and the bids fall in price. The faults
  // below each break one such rule.
  const item = {
    name: 'A',
    absent: false,
    as_of: 'noon',
    lowest_ask: 12,
    highest_bid: 10,
    ask_units: 4,
    bid_units: 3,
    bids: [
      [10, 1],
      [9, 2],
    ],
    median_7d: 11,
    median_30d: null,
    volume_30d: 0,
  };
  const head = { venue: 'steam', currency: 'USD', schema: 1 };
  const times = { generated_at: 'g', exported_at: 'e', fx_as_of: 'f' };
  // `changes` is spread last, so it can replace the items as well as the head.
  const parse = (items: object[], changes = {}) =>
    parsePriceSnapshot(200, { ...head, ...times, items, ...changes });

  test('is read row by row', () => {
    const bids = [
      { priceCents: 10, quantity: 1 },
      { priceCents: 9, quantity: 2 },
    ];
    const row = {
      name: 'A',
      lowestAskCents: 12,
      highestBidCents: 10,
      bids,
      median7dCents: 11,
      median30dCents: null,
      volume30d: 0,
    };
    expect(parse([item], { count: 1 })).toMatchObject({ value: { generatedAt: 'g', rows: [row] } });
  });

  // Each fault is laid over a second, otherwise good item, so the refusal names index 1 and the
  // good first row is not kept either. Among them are a highest bid of 11 over a first bid of 10,
  // and bids that rise from 10 to 11.
  test.each([
    { absent: true, lowest_ask: null, bids: [] },
    { median_7d: undefined },
    { highest_bid: 11 },
    { lowest_ask: -1 },
    {
      bids: [
        [10, 1],
        [11, 1],
      ],
    },
    { bids: [[10, 1, 1]] },
    { bids: Array(6).fill([10, 1]) },
    { name: '' },
  ])('is refused whole for one row with %j', (fault) => {
    expect(parse([item, { ...item, name: 'B', ...fault }])).toEqual(
      refused('item 1 did not parse'),
    );
  });

  // `count` may be left out, but when given it must match the number of items.
  test.each([
    [{ items: [item, item] }, 'A appears twice'],
    [{ count: 2 }, 'count 2 does not match 1 items'],
    [{ schema: 2 }, 'schema 2 is not 1'],
    [{ currency: 'EUR' }, 'currency is not USD'],
    [{ fx_as_of: null }, 'a timestamp is missing'],
  ])('with %j is refused: %s', (changes, detail) => {
    expect(parse([item], changes)).toEqual(refused(detail));
  });
});
