import type { RecordConnection } from '#engine/db/connection.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { FeeTerms } from '#shared/money/fees.ts';
import type { MarketWallet } from '#shared/venues/steam-market.ts';

/** What the account's wallet says of the fees it pays. */
interface WalletTerms {
  currency: number;
  marketMinimumCents: number | null;
}

/** The currency that the wallet of a row's account last had. */
export function walletCurrencySql(row: Sql): Sql {
  return sql`(
    SELECT currency FROM wallet_snapshot
    WHERE wallet_snapshot.account_id = ${row}.account_id ORDER BY id DESC LIMIT 1
  )`;
}

const LATEST_WALLET = sql`
  SELECT currency, market_minimum_cents FROM wallet_snapshot
  WHERE account_id = ? ORDER BY id DESC LIMIT 1
`;

export function latestWalletTerms(record: RecordConnection, accountId: string): WalletTerms | null {
  type Row = { currency: number; market_minimum_cents: number | null };
  const wallet = record.statement<[string], Row>(LATEST_WALLET).get(accountId);
  if (wallet === undefined) return null;
  return {
    currency: wallet.currency,
    marketMinimumCents: statedMinimum(wallet.market_minimum_cents),
  };
}

/** The market minimum that a wallet named, where it can be one. */
export function statedMinimum(cents: number | null): number | null {
  return cents !== null && Number.isInteger(cents) && cents >= 1 ? cents : null;
}

/** The fee terms of a price in a currency, or in the wallet's own. A minimum holds in one currency only. */
export function walletMinimumFor(
  terms: WalletTerms | null,
  at: string,
  currency: number | null = null,
): FeeTerms {
  const walletCurrency = currency ?? terms?.currency ?? null;
  return {
    walletCurrency,
    at,
    walletMinimumCents:
      terms !== null && terms.currency === walletCurrency ? terms.marketMinimumCents : null,
  };
}

const INSERT_SNAPSHOT = sql`
  INSERT INTO wallet_snapshot (
    account_id, observation_id, observed_at, balance_cents, delayed_balance_cents, currency,
    market_minimum_cents
  )
  VALUES (?, ?, ?, ?, ?, ?, ?)
`;

export function insertWalletSnapshot(
  record: RecordConnection,
  accountId: string,
  observationId: number,
  { observedAt, balanceCents, delayedBalanceCents, currency, marketMinimumCents }: MarketWallet,
): void {
  const minimum = statedMinimum(marketMinimumCents ?? null);
  record
    .statement(INSERT_SNAPSHOT)
    .run(
      accountId,
      observationId,
      observedAt,
      balanceCents,
      delayedBalanceCents,
      currency,
      minimum,
    );
}
