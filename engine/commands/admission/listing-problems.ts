import { feeTermsFor, latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { lastSteamPriceChangeAt } from '#engine/db/orders/last-price-change.ts';
import { priceChangeIntervalRefusal } from '#engine/db/orders/price-changes.ts';
import { isItemAskedFor } from '#engine/db/work/newest-wish.ts';
import { priceOnItsWay } from '#engine/db/work/open-requests.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { quoteFromReceive } from '#shared/money/fees.ts';
import { priceLimitProblem } from '#shared/money/written.ts';
import type { CommandContext } from '../context.ts';
import type { MemberInput } from './members.ts';

export const NO_PRICE = 'Enter a price first';

/** Steam would list at another price than the one that was asked for, or at none. */
function impossiblePriceProblem(
  { database, now }: CommandContext,
  accountId: string,
  askedCents: number,
): string | null {
  const wallet = latestWalletTerms(database, accountId);
  if (wallet === null) return null;
  const terms = feeTermsFor(wallet, now());
  const { receiveCents, buyerCents } = quoteFromReceive('steam', askedCents, terms);
  const tooHigh = priceLimitProblem(buyerCents, terms);
  if (tooHigh !== null || receiveCents === askedCents) return tooHigh;
  return askedCents < (wallet.marketMinimumCents ?? 1)
    ? `Steam's lowest seller price in this wallet is ${receiveCents} cents, and ${askedCents} was asked for`
    : `Steam rounds prices in this wallet: ${askedCents} cents would be listed as ${receiveCents}`;
}

export function newListingProblem(
  context: CommandContext,
  { accountId, priceReceiveCents }: MemberInput,
): string | null {
  if (!priceReceiveCents) return NO_PRICE;
  return impossiblePriceProblem(context, accountId, priceReceiveCents);
}

export function delistChainProblem(
  context: CommandContext,
  kind: 'RELIST' | 'DELIST_TO_STORE',
  { accountId, localId, priceReceiveCents, force }: MemberInput,
): string | null {
  const { database, orders, now } = context;
  const listing = orders.openSteamListingFor(accountId, localId);
  if (listing === undefined) return `Item ${localId} has no open listing`;
  if (kind === 'DELIST_TO_STORE') return null;
  if (!priceReceiveCents) return NO_PRICE;
  const rounded = impossiblePriceProblem(context, accountId, priceReceiveCents);
  if (rounded !== null) return rounded;
  return priceChangeIntervalRefusal({
    venue: 'steam',
    lastChangedAt: lastSteamPriceChangeAt(database, listing),
    currentCents: listing.price_cents ?? 0,
    requestedCents: priceReceiveCents,
    now: now(),
    forced: force === true,
    inPlace: false,
  });
}

export function priceEditProblem(context: CommandContext, member: MemberInput): string | null {
  const { accountId, localId, priceReceiveCents: asked } = member;
  const { database, orders } = context;
  if (!asked) return NO_PRICE;
  const listing = orders.openSteamListingFor(accountId, localId);
  if (listing === undefined) return `Item ${localId} has no open listing`;
  if (listing.raw_bucket !== 'ACTIVE') {
    const isToConfirm = listing.raw_bucket === 'PENDING_CONFIRMATION';
    const why = isToConfirm ? 'still waiting for its confirmation' : 'on hold';
    // Once live, an item at a mistyped price may sell before anyone can correct it.
    const wayOut = isToConfirm ? '. Do not confirm a wrong price: delist it and list it again' : '';
    return `The listing of item ${localId} is ${why}; its price can change once it is live${wayOut}`;
  }
  const wallet = latestWalletTerms(database, accountId);
  if (wallet === null) {
    return `The wallet of ${accountId} has not been read yet, so the currency of its listings is not known; refresh the wallet and ask again`;
  }
  if (listing.currency !== null && listing.currency !== wallet.currency) {
    return `The listing of item ${localId} is in ${currencyCodeOf(listing.currency)} and the wallet is now in ${currencyCodeOf(wallet.currency)}; take it off the market and list it again`;
  }
  return impossiblePriceProblem(context, accountId, asked);
}

/** The price that a listing has is asked for only to take back what else is wanted of its item. */
export function standingPriceProblem(
  { database, orders }: CommandContext,
  member: MemberInput,
): string | null {
  const { accountId, localId, priceReceiveCents: asked } = member;
  const takesBack = () =>
    isItemAskedFor(database, accountId, localId) ||
    priceOnItsWay(database, 'REPRICE', member) !== 'none';
  return orders.openSteamListingFor(accountId, localId)?.price_cents !== asked || takesBack()
    ? null
    : `The listing of item ${localId} is already at that price`;
}
