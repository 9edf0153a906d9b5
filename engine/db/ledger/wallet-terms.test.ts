import { expect, test } from 'vitest';
import { noon, openTestRecord, putAccount, putObservation, putRow } from '../testing.ts';
import { feeTermsFor, latestWalletTerms } from './wallet-terms.ts';

test('what a wallet says of its prices holds in its own currency', () => {
  const record = openTestRecord();
  putAccount(record);
  expect(latestWalletTerms(record, 'anna')).toBeNull();
  for (const minimum of [5, 2]) {
    putRow(record, 'wallet_snapshot', {
      account_id: 'anna',
      observation_id: putObservation(record, 'anna', 'steam-wallet'),
      observed_at: noon,
      balance_cents: 1000,
      delayed_balance_cents: 0,
      currency: 21,
      market_minimum_cents: minimum,
      currency_increment_cents: 5,
      trade_max_cents: 280_000,
    });
  }
  const terms = latestWalletTerms(record, 'anna');
  expect(feeTermsFor(terms, noon)).toEqual({
    walletCurrency: 21,
    at: noon,
    walletMinimumCents: 2,
    walletIncrementCents: 5,
    walletMostCents: 280_000,
  });
  expect(feeTermsFor(terms, noon, 3)).toMatchObject({
    walletCurrency: 3,
    walletMinimumCents: null,
    walletIncrementCents: null,
    walletMostCents: null,
  });
  expect(feeTermsFor(null, noon).walletCurrency).toBeNull();
});
