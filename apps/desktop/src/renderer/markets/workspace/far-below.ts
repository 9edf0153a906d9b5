import type { ItemWatchAnswer } from '#shared/answers/market-data.ts';
import { isFarApart } from '#shared/money/prices.ts';
import { inMoneyOf } from './applied-worth.ts';
import type { PlannedRow } from './plan.ts';
import { typedPricing } from './pricing.ts';

/** Whether a row would be sent at so much less than Steam's buyers bid that its price may be a slip. */
export function isFarBelowBids(
  { row, currency, plan }: PlannedRow,
  quote: ItemWatchAnswer | undefined,
): boolean {
  const { book } = quote ?? {};
  if (plan.kind !== 'price' || currency === null || !book?.highestBidCents) return false;
  const buyerCents = typedPricing(row, currency).quote?.buyerCents ?? null;
  const bid = { cents: book.highestBidCents, currency: book.currency };
  const lowestAskCents = inMoneyOf(currency, bid);
  return isFarApart({ lowestAskCents, highestBidCents: buyerCents });
}

/** Whether a row is priced before Steam's bids are known, so that a slip would not be seen. */
export function isUncompared(
  { row, plan }: PlannedRow,
  quote: ItemWatchAnswer | undefined,
): boolean {
  const hasMarket = row.entry.marketHashName !== null && quote?.status?.kind !== 'absent';
  return plan.kind === 'price' && hasMarket && !quote?.book;
}
