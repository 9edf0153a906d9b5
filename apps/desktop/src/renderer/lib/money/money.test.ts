import { expect, onTestFinished, test, vi } from 'vitest';
import { deskOf } from '../../testing/fixtures.ts';
import { StandIn } from '../../testing/stand-in.ts';
import { chooseBaseCurrency, currencyStore, refreshCurrency } from './currency.ts';
import { feeTermsNow, noteWalletSteps } from './fee-terms.ts';
import {
  amountParts,
  conversionNote,
  formatAmount,
  formatFigure,
  formatObservedAmount,
  parseMoney,
  unbroken,
} from './format.ts';

test.each([
  [123456, 1, '$1,234.56 USD'],
  [123456, 'EUR', '1 234,56€ EUR'],
  [123456, 4, 'CHF 1 234.56 CHF'],
  [123456, 8, '¥ 1,235 JPY'],
  [123450, 8, '¥ 1,235 JPY'],
  [123456, 5, '1234,56 руб. RUB'],
  [-500, 1, '$-5.00 USD'],
  [5, 1, '$0.05 USD'],
  [199.5, 1, '$2.00 USD'],
  [1234, 99, '12.34 code 99'],
  [-1234, 'xyz', '-12.34 XYZ'],
  [1234, null, '12.34 (currency unknown)'],
  [null, 1, '—'],
])('%s cents in %s read %s', (cents, currency, text) => {
  expect(formatAmount(cents, currency)).toBe(text);
});

test('a sentence breaks in no amount', () => {
  expect(unbroken('A buyer pays 1 234 567,89€ EUR for 12 cases.').split(' ')).toHaveLength(8);
});

test('an amount comes apart into digits and code', () => {
  expect(amountParts(123456, 1)).toEqual({ amount: '$1,234.56', code: 'USD' });
  expect(amountParts(1234, 99)).toEqual({ amount: '12.34 code 99', code: '' });
});

test.each([
  ['12.5', 1250],
  ['$ 12.50', 1250],
  ['€5', 500],
  ['1.', 100],
  ['0.01', 1],
  ['0', null],
  ['0.00', null],
  ['.5', null],
  [',50', null],
  ['-5', null],
  ['12.345', null],
  ['15,62', 1562],
  ['1,5', 150],
  ['1,234', null],
  ['1,234.56', null],
  ['12 USD', null],
  ['', null],
  ['9007199254.74', 900_719_925_474],
  ['9007199254.75', null],
  ['99999999999999999', null],
])('a person who types "%s" means %s cents', (text, cents) => {
  expect(parseMoney(text)).toBe(cents);
});

test.each([
  ['€5', 1, null],
  ['€5', 3, 500],
  ['$5', 1, 500],
  ['$5', 20, 500],
  ['usd 5', 1, 500],
  ['¥5', 1, null],
])('"%s" typed in currency %i means %s cents', (text, currency, cents) => {
  expect(parseMoney(text, currency)).toBe(cents);
});

test('a converted figure tells its rate, and without one stays in its own currency', () => {
  const native = { cents: 1000, currency: 'USD' };
  const converted = { cents: 900, currency: 'EUR', native, rate: 0.9, rateAsOf: '2025-01-02' };
  expect(conversionNote(converted)).toBe(
    '$10.00 USD at 0.90000 on 2025-01-02, Kestrova daily rate; Steam converts at its own',
  );
  expect(formatFigure({ native, converted })).toBe('≈ 9,00€ EUR');
  expect(formatFigure({ native, converted }, 'native')).toBe('≈ $10.00 USD');
  expect(formatFigure({ native, converted: null })).toBe('≈ $10.00 USD');
});

test('an amount without evidence is not shown', () => {
  expect(formatObservedAmount(500, 'EVIDENCED', 1)).toBe('$5.00 USD');
  expect(formatObservedAmount(500, 'ASSUMED', 1)).toBe('Amount unknown');
  expect(formatObservedAmount(null, 'EVIDENCED', 1)).toBe('Amount unknown');
});

test('the minimum fee of a wallet is forgotten when the engine no longer states it', () => {
  noteWalletSteps([{ currency: 21, walletMinimumCents: 2 }]);
  expect(feeTermsNow(21).walletMinimumCents).toBe(2);
  noteWalletSteps([{ currency: 21, walletMinimumCents: 0 }]);
  expect(feeTermsNow(21).walletMinimumCents).toBeNull();
});

test('a slow read does not take back the currency that was chosen meanwhile', async () => {
  let answerRates = (_rates: null) => {};
  const rates = new Promise<null>((resolve) => (answerRates = resolve));
  vi.stubGlobal('window', { trading: new StandIn({ ...deskOf([]), 'market.fx': () => rates }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const read = refreshCurrency();
  await chooseBaseCurrency('EUR');
  answerRates(null);
  await read;
  expect(currencyStore.read().base).toBe('EUR');
});
