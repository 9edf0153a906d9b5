import type { FeeTerms } from '#shared/money/fees.ts';
import { type WalletSteps, walletStepsOf } from '#shared/money/wallet-steps.ts';

/** As the engine last stated them. */
let walletSteps: WalletSteps = new Map();

export function noteWalletSteps(rows: Parameters<typeof walletStepsOf>[0]): void {
  walletSteps = walletStepsOf(rows);
}

/** What a price field needs to know to reckon Steam's fee. */
export function feeTermsNow(
  currency: number | null,
  at: string = new Date().toISOString(),
): FeeTerms {
  const steps = currency === null ? undefined : walletSteps.get(currency);
  return { walletMinimumCents: null, ...steps, walletCurrency: currency, at };
}
