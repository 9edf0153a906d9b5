import { expect, test } from 'vitest';
import { bookQuote } from '../../testing/listings.ts';
import { isFarBelowBids, isUncompared } from './far-below.ts';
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

const unread = { ...bookQuote([], null), book: null };
const status = { name: '', lastAttempt: '', attempts: 1, notBefore: null, detail: null };

test.each([
  ['while its book is being read', '1.50', undefined, true],
  [
    'while Steam does not answer',
    '1.50',
    { ...unread, status: { ...status, kind: 'unknown' } },
    true,
  ],
  [
    'where Steam has no market for it',
    '1.50',
    { ...unread, status: { ...status, kind: 'absent' } },
    false,
  ],
  ['beside a book without bids', '1.50', bookQuote([], null), false],
  ['before it has one', '', undefined, false],
] as const)('a price %s may hide a slip: case %#', (_when, price, quote, isHidden) => {
  const { rows } = staged([entry('a')], { kind: 'price', key: 'a', price, basis: 'buyer' });
  const planned = rows.map((row) => planOf(row, WALLETS, NO_STRATEGY_VIEW));
  expect(planned.map((one) => isUncompared(one, quote))).toEqual([isHidden]);
});
