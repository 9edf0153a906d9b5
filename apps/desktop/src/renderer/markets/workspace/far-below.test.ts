import { expect, test } from 'vitest';
import { bookQuote } from '../../testing/listings.ts';
import { isFarBelowBids } from './far-below.ts';
import { NO_STRATEGY_VIEW } from './hand-over.ts';
import { planOf } from './plan.ts';
import { entry, staged, WALLETS } from './testing.ts';

test.each([
  ['1.50 for 150.00', '1.50', 1, true],
  ['a bargain', '60', 1, false],
  ['no price', '', 1, false],
  ["the same where Steam's bids are in yen", '0.20', 8, true],
  ['a fair price where they are in yen', '1.00', 8, false],
])('%s is far below a bid: case %#', (_case, price, currency, isFarBelow) => {
  const { rows } = staged([entry('a')], { kind: 'price', key: 'a', price, basis: 'buyer' });
  const planned = rows.map((row) => planOf(row, WALLETS, NO_STRATEGY_VIEW));
  const quote = bookQuote([[15_000, 1]], 16_000, currency);
  expect(planned.map((one) => isFarBelowBids(one, quote))).toEqual([isFarBelow]);
});
