import { sellerReceivesFor } from '#shared/money/fees.ts';
import { fairCents } from '../prices/documents.ts';
import { allWares } from '../prices/wares.ts';
import type { SandboxWorld } from '../world.ts';

/** The best price of one side of Steam's book, in the money of the account's wallet. */
export function bestPrice(
  { market, prices }: SandboxWorld,
  accountName: string,
  hashName: string,
  side: 'bids' | 'asks',
): number | undefined {
  const { currency } = market.account(accountName).wallet;
  return prices.book(hashName, currency)?.[side][0]?.[0];
}

/** What a seller states who wants buyers to pay that much in all. */
export function statedFor({ market }: SandboxWorld, accountName: string, paidCents: number) {
  return sellerReceivesFor('steam', paidCents, market.termsOf(market.account(accountName)));
}

/** What CSFloat's buyers pay for a thing of this float, in US cents. */
export function csfloatValue(
  { prices }: SandboxWorld,
  hashName: string,
  float?: number,
): number | undefined {
  const ware = allWares().get(hashName);
  return ware && Math.round(fairCents(ware, 'csfloat', prices.marketMs(), float));
}
