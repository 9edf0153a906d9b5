import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import { type FeeTerms, statedCents } from '#shared/money/fees.ts';
import type { MarketWallet } from '#shared/venues/steam-market.ts';

/** What the account's wallet says of the fees it pays. */
interface WalletTerms {
  currency: number;
  marketMinimumCents: number | null;
  incrementCents: number | null;
  tradeMaxCents: number | null;
}

/** The currency that the wallet of a row's account last had. */
export function walletCurrencySql(row: Sql): Sql {
  return sql`(
    SELECT currency FROM wallet_snapshot
    WHERE wallet_snapshot.account_id = ${row}.account_id ORDER BY id DESC LIMIT 1
  )`;
}

/** Orders from before the wallet got another currency draw on none of its money. */
export function ofWalletMoneySql(order: Sql): Sql {
  return sql`COALESCE(${order}.currency = ${walletCurrencySql(order)}, TRUE)`;
}

const LATEST_WALLET = sql`
  SELECT currency, market_minimum_cents AS marketMinimumCents,
    currency_increment_cents AS incrementCents, trade_max_cents AS tradeMaxCents
  FROM wallet_snapshot
  WHERE account_id = ? ORDER BY id DESC LIMIT 1
`;

export function latestWalletTerms(record: RecordConnection, accountId: string): WalletTerms | null {
  return record.statement<[string], WalletTerms>(LATEST_WALLET).get(accountId) ?? null;
}

/** The fee terms of a price in a currency, or in the wallet's own. What a wallet says holds in one currency only. */
export function feeTermsFor(
  terms: WalletTerms | null,
  at: string,
  currency: number | null = null,
): FeeTerms {
  const walletCurrency = currency ?? terms?.currency ?? null;
  const stated = terms?.currency === walletCurrency ? terms : null;
  return {
    walletCurrency,
    at,
    walletMinimumCents: stated?.marketMinimumCents ?? null,
    walletIncrementCents: stated?.incrementCents ?? null,
    walletMostCents: stated?.tradeMaxCents ?? null,
  };
}

const INSERT_SNAPSHOT = sql`
  INSERT INTO wallet_snapshot (
    account_id, observation_id, observed_at, balance_cents, delayed_balance_cents, currency,
    market_minimum_cents, currency_increment_cents, trade_max_cents
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
`;

/** What the wallet has stated of its prices holds until it states something else, or is in other money. */
export function insertWalletSnapshot(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  wallet: MarketWallet,
): void {
  const known = latestWalletTerms(record, accountId);
  const earlier = known?.currency === wallet.currency ? known : null;
  record
    .statement(INSERT_SNAPSHOT)
    .run(
      accountId,
      observationId,
      wallet.observedAt,
      wallet.balanceCents,
      wallet.delayedBalanceCents,
      wallet.currency,
      statedCents(wallet.marketMinimumCents) ?? earlier?.marketMinimumCents ?? null,
      statedCents(wallet.incrementCents) ?? earlier?.incrementCents ?? null,
      statedCents(wallet.tradeMaxCents) ?? earlier?.tradeMaxCents ?? null,
    );
}
