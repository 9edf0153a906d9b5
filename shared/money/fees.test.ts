import { expect, test } from 'vitest';
import {
  buyerPaysFor,
  type FeeTerms,
  LARGEST_CENTS,
  listPriceOf,
  quoteFromBuyer,
  quoteFromReceive,
  sellerReceivesFor,
  steamFeeMinimumCents,
} from './fees.ts';

const dollars: FeeTerms = { walletCurrency: 1, at: '2027-01-01T00:00:00Z' };
const australian: FeeTerms = { walletCurrency: 21, at: '2026-11-20 13:00' };
const yen: FeeTerms = {
  walletCurrency: 8,
  at: dollars.at,
  walletMinimumCents: 100,
  walletIncrementCents: 100,
};
const lastMoment: FeeTerms = { walletCurrency: 21, at: '2026-11-20T12:59:59Z' };

test.each([
  [dollars, 0, 0, 0, []],
  [dollars, 1, 1, 3, [1, 1]],
  [dollars, 19, 19, 21, [1, 1]],
  [dollars, 20, 20, 23, [1, 2]],
  [dollars, 100, 100, 115, [5, 10]],
  [dollars, 12345, 12345, 14196, [617, 1234]],
  [australian, 1, 2, 6, [2, 2]],
  [australian, 3, 3, 7, [2, 2]],
  [australian, 100, 100, 115, [5, 10]],
  [lastMoment, 1, 1, 3, [1, 1]],
  [{ ...dollars, walletMinimumCents: 3 }, 1, 3, 9, [3, 3]],
  [{ ...australian, walletMinimumCents: 0 }, 1, 2, 6, [2, 2]],
  [yen, 20, 100, 300, [100, 100]],
  [yen, 1449, 1400, 1600, [100, 100]],
  [yen, 1450, 1500, 1800, [100, 200]],
  [yen, 100_000, 100_000, 115_000, [5000, 10_000]],
])(
  'on Steam, with %o, asking for %i brings %i and costs %i',
  (terms, asked, receive, buyer, fees) => {
    const quote = quoteFromReceive('steam', asked, terms);
    expect([quote.receiveCents, quote.buyerCents]).toEqual([receive, buyer]);
    expect(quote.fees.map((fee) => fee.cents)).toEqual(fees);
  },
);

test.each([
  [dollars, 2, 0, 0, []],
  [dollars, 3, 1, 3, [1, 1]],
  [dollars, 116, 101, 116, [5, 10]],
  [dollars, 1000, 870, 1000, [43, 87]],
  [australian, 5, 0, 0, []],
  [australian, 6, 2, 6, [2, 2]],
  [yen, 299, 0, 0, []],
  [yen, 1799, 1400, 1600, [100, 100]],
  [yen, 1899, 1500, 1800, [100, 200]],
])(
  'on Steam, with %o, a price of %i brings %i and snaps to %i',
  (terms, asked, receive, buyer, fees) => {
    const quote = quoteFromBuyer('steam', asked, terms);
    expect([quote.receiveCents, quote.buyerCents]).toEqual([receive, buyer]);
    expect(quote.fees.map((fee) => fee.cents)).toEqual(fees);
  },
);

test.each([
  [1, 2, 1],
  [49, 50, 1],
  [50, 52, 2],
  [100, 103, 3],
  [1000, 1021, 21],
])('on CSFloat, receiving %i costs the buyer %i', (receive, buyer, fee) => {
  const quote = quoteFromReceive('csfloat', receive);
  expect(quote).toMatchObject({ buyerCents: buyer, fees: [{ cents: fee }] });
});

test.each([
  [1, 0, 1],
  [51, 49, 2],
  [1000, 980, 20],
])('on CSFloat, a price of %i brings %i', (buyer, receive, fee) => {
  const quote = quoteFromBuyer('csfloat', buyer);
  expect(quote).toMatchObject({ receiveCents: receive, buyerCents: buyer, fees: [{ cents: fee }] });
});

test('the two directions agree for every price, up to the largest', () => {
  const prices = [...Array(3000).keys(), 123_456_789, LARGEST_CENTS - 1, LARGEST_CENTS];
  for (const [marketplace, terms, step] of [
    ['steam', dollars, 1],
    ['steam', yen, 100],
    ['csfloat', dollars, 1],
  ] as const) {
    const astray = prices.filter((price) => {
      const receive = sellerReceivesFor(marketplace, price, terms);
      const asked = buyerPaysFor(marketplace, receive, terms);
      return asked > price || buyerPaysFor(marketplace, receive + step, terms) <= price;
    });
    expect(astray).toEqual([]);
  }
});

test.each([-1, 1.5, LARGEST_CENTS + 1, Number.NaN])('a price of %d is refused', (price) => {
  expect(() => quoteFromBuyer('csfloat', price)).toThrow(
    `a price must be a whole number of cents from 0 to 900719925474, not ${price}`,
  );
});

test('terms that cannot be used are refused by name', () => {
  expect(() => buyerPaysFor('steam', 100)).toThrow(/^Steam Community Market charges by/);
  for (const at of ['soon', 'week 3', null as never]) {
    expect(() => buyerPaysFor('steam', 100, { walletCurrency: 21, at })).toThrow(
      `a fee's time must be an instant, not ${at}`,
    );
  }
});

test('a listing states what its marketplace asks for', () => {
  const quote = { receiveCents: 100, buyerCents: 115, fees: [] };
  expect(listPriceOf('steam', quote)).toBe(100);
  expect(listPriceOf('csfloat', quote)).toBe(115);
  expect(steamFeeMinimumCents(21, australian.at)).toBe(2);
  expect(steamFeeMinimumCents(1, australian.at)).toBe(1);
});
