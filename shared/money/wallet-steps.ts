import { type FeeTerms, statedCents } from './fees.ts';

/** What is known of an account's wallet. */
interface WalletRow {
  currency?: number | null;
  walletMinimumCents?: number | null;
  walletIncrementCents?: number | null;
  walletMostCents?: number | null;
}

/** By Steam's number for the currency: what its prices and fees keep to there. */
export type WalletSteps = ReadonlyMap<
  number,
  Required<Pick<FeeTerms, 'walletMinimumCents' | 'walletIncrementCents' | 'walletMostCents'>>
>;

export function walletStepsOf(rows: readonly WalletRow[]): WalletSteps {
  const steps = new Map<number, NonNullable<ReturnType<WalletSteps['get']>>>();
  for (const { currency, walletMinimumCents, walletIncrementCents, walletMostCents } of rows) {
    if (typeof currency !== 'number') continue;
    const known = steps.get(currency);
    steps.set(currency, {
      walletMinimumCents: statedCents(walletMinimumCents) ?? known?.walletMinimumCents ?? null,
      walletIncrementCents:
        statedCents(walletIncrementCents) ?? known?.walletIncrementCents ?? null,
      // The limit of one account bars no price of another.
      walletMostCents:
        Math.max(statedCents(walletMostCents) ?? 0, known?.walletMostCents ?? 0) || null,
    });
  }
  return steps;
}
