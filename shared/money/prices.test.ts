import { expect, test } from 'vitest';
import { bookUnitPrice, type CurvePoint, centsOfUnits, priceAtFloat } from './prices.ts';

test.each([
  [1001, 950, { cents: 976, basis: 'mid' }],
  [1001, null, { cents: 1001, basis: 'ask-only' }],
  [null, 950, { cents: 950, basis: 'bid-only' }],
  [null, null, null],
])('ask %s and bid %s give %j', (lowestAskCents, highestBidCents, price) => {
  expect(bookUnitPrice({ lowestAskCents, highestBidCents })).toEqual(price);
});

const withStep: CurvePoint[] = [
  [0.125, 40],
  [0.25, 30],
  [0.25, 20],
  [0.5, 10],
  [1, 8],
];

test.each([
  [0, 40],
  [0.1875, 35],
  [0.25, 20],
  [0.375, 15],
  [0.75, 9],
  [1.2, 8],
])('a float of %s costs %s', (float, price) => {
  expect(priceAtFloat(withStep, float)).toBe(price);
});

test('a curve of one vertex is level, and one of none has no price', () => {
  expect(priceAtFloat([[0.2, 5]], 0.9)).toBe(5);
  expect(priceAtFloat([], 0.9)).toBeNull();
});

test('half a cent is rounded up, also where binary numbers fall short of it', () => {
  expect([0.125, 1.005, 1.0049, 19.99].map(centsOfUnits)).toEqual([13, 101, 100, 1999]);
});
