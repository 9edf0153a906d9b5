import { type FeeTerms, statedCents } from '#shared/money/fees.ts';

interface HoldingsRow {
  currency?: number | null;
  walletMinimumCents?: number | null;
  walletIncrementCents?: number | null;
}

type WalletSteps = Required<Pick<FeeTerms, 'walletMinimumCents' | 'walletIncrementCents'>>;

/** What Steam's prices and fees keep to in each wallet currency, as the engine last stated it. */
const walletSteps = new Map<number, WalletSteps>();

export function noteWalletSteps(rows: readonly HoldingsRow[]): void {
  walletSteps.clear();
  for (const { currency, walletMinimumCents, walletIncrementCents } of rows) {
    if (typeof currency !== 'number') continue;
    const known = walletSteps.get(currency);
    walletSteps.set(currency, {
      walletMinimumCents: statedCents(walletMinimumCents) ?? known?.walletMinimumCents ?? null,
      walletIncrementCents:
        statedCents(walletIncrementCents) ?? known?.walletIncrementCents ?? null,
    });
  }
}

/** What a price field needs to know to reckon Steam's fee. */
export function feeTermsNow(
  currency: number | null,
  at: string = new Date().toISOString(),
): FeeTerms {
  const steps = currency === null ? undefined : walletSteps.get(currency);
  return { walletMinimumCents: null, ...steps, walletCurrency: currency, at };
}
