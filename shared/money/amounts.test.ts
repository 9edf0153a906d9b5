import { expect, test } from 'vitest';
import {
  addSums,
  convert,
  currencyAmountOf,
  type FxRates,
  sumInBase,
  totalsInBase,
} from './amounts.ts';
import { currencyByCode, currencyById, currencyCodeOf } from './currencies.ts';

const rates: FxRates = {
  base: 'USD',
  asOf: '2025-01-02',
  stale: false,
  rates: { USD: 1, EUR: 0.9, GBP: 0.75 },
};

test('currencies are found by either name, and unknown ones still have a label', () => {
  expect(currencyByCode('aud')?.id).toBe(21);
  expect([currencyById(0), currencyById(42), currencyByCode('XYZ')]).toEqual([null, null, null]);
  expect([99, 'xyz', 3, null].map(currencyCodeOf)).toEqual(['code 99', 'XYZ', 'EUR', '']);
});

test.each([
  [1000, 'USD', 'EUR', 900],
  [5, 'USD', 'EUR', 5],
  [-5, 'USD', 'EUR', -4],
  [900, 'EUR', 'GBP', 750],
  [1000, 'USD', 'SEK', undefined],
])('%i %s in %s is %s', (cents, from, to, converted) => {
  expect(convert(cents, from, to, rates)?.cents).toBe(converted);
  expect(convert(cents, from, to, null)).toBeNull();
});

test('a sum says what it could not add', () => {
  const amounts = [
    currencyAmountOf(500, 'USD', 'USD', rates),
    currencyAmountOf(90, 'EUR', 'USD', rates),
    currencyAmountOf(300, 'SEK', 'USD', rates),
  ];
  const sum = sumInBase(amounts, 'USD');
  expect(sum).toEqual({ cents: 600, complete: false, missingCurrencies: ['SEK'] });
  expect(sumInBase([], 'USD')).toEqual({ cents: null, complete: true, missingCurrencies: [] });
  expect(sumInBase([currencyAmountOf(0, 'SEK', 'USD', null)], 'USD')).toMatchObject({
    cents: 0,
    complete: true,
  });
});

test('sums join without losing or repeating a missing currency', () => {
  const one = { cents: 500, complete: true, missingCurrencies: [] };
  const other = { cents: null, complete: false, missingCurrencies: ['SEK', 'NOK'] };
  expect(addSums(one, null)).toEqual({ cents: 500, complete: false, missingCurrencies: [] });
  expect(addSums(other, addSums(one, other))).toEqual({
    cents: 500,
    complete: false,
    missingCurrencies: ['NOK', 'SEK'],
  });
});

test('totals keep a subtotal for each currency, by code', () => {
  const totals = new Map([
    ['USD', { cents: 100, units: 2 }],
    ['EUR', { cents: 90, units: 1 }],
  ]);
  const { cents, subtotals } = totalsInBase('USD', rates, totals);
  expect(cents).toBe(200);
  expect(subtotals.map(({ currency, units }) => [currency, units])).toEqual([
    ['EUR', 1],
    ['USD', 2],
  ]);
  expect(subtotals[1]?.converted).toBeNull();
});
