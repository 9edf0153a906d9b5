import type { FeeTerms } from '#shared/money/fees.ts';

interface HoldingsRow {
  currency?: number | null;
  walletMinimumCents?: number | null;
}

/** The smallest Steam fee of each wallet currency, as the engine last stated it. */
const walletMinimums = new Map<number, number>();

export function noteWalletMinimums(rows: readonly HoldingsRow[]): void {
  walletMinimums.clear();
  for (const { currency, walletMinimumCents } of rows) {
    if (typeof currency !== 'number' || typeof walletMinimumCents !== 'number') continue;
    if (Number.isSafeInteger(walletMinimumCents) && walletMinimumCents >= 1) {
      walletMinimums.set(currency, walletMinimumCents);
    }
  }
}

function walletMinimumOf(currency: number | string | null | undefined): number | null {
  return typeof currency === 'number' ? (walletMinimums.get(currency) ?? null) : null;
}

/** What a price field needs to know to reckon Steam's fee. */
export function feeTermsNow(
  currency: number | null,
  at: string = new Date().toISOString(),
): FeeTerms {
  return { walletCurrency: currency, at, walletMinimumCents: walletMinimumOf(currency) };
}
