import { CS2 } from '#shared/venues/steam-web.ts';
import type { SteamAccount } from '../accounts.ts';
import { RESULT } from '../results.ts';
import type { Reply } from './rules.ts';
import {
  type BuyOrder,
  EVENT,
  type HistoryEvent,
  type Listing,
  type MarketAccount,
  priceStepsOf,
  unitsLeft,
} from './state.ts';

// The pages as Steam writes them: which figure is a number and which a text differs from page to page.

/** Steam gives no longer page, however many rows are asked for. */
const LONGEST_PAGE = { listings: 100, history: 500 };
export const VISITORS_WALLET = { wallet_currency: 1 };
const STRANGER = '76561199998875359';

const secondsOf = (ms: number): number => Math.floor(ms / 1000);
const currencyId = (currency: number): number => 2000 + currency;
const purchaseIdOf = (listingId: string): string => String(BigInt(listingId) + 1n);

type Offered = Pick<Listing, 'appId' | 'assetId' | 'hashName'>;

function assetOf({ appId = CS2, assetId, hashName }: Offered) {
  return {
    currency: 0,
    appid: appId,
    contextid: '2',
    id: assetId,
    amount: '1',
    original_amount: '1',
    market_name: hashName,
    market_hash_name: hashName,
    marketable: 1,
  };
}

function assetsOf(rows: Offered[]) {
  if (rows.length === 0) return [];
  return { 730: { 2: Object.fromEntries(rows.map((row) => [row.assetId, assetOf(row)])) } };
}

/** Only the active listings are paged; every page carries all the rest. */
export function listingsPage(account: MarketAccount, start: number, count: number): object {
  const newestOf = (state: Listing['state']) =>
    account.listings.filter((listing) => listing.state === state).reverse();
  const row = (listing: Listing) => ({
    listingid: listing.id,
    time_created: secondsOf(listing.createdMs),
    asset: assetOf(listing),
    price: listing.priceCents,
    original_price: listing.priceCents,
    fee: listing.feeCents,
    currencyid: String(currencyId(listing.currency)),
    status: listing.state === 'to-confirm' ? 17 : 1,
    active: Number(listing.state === 'active'),
  });
  const active = newestOf('active');
  const pagesize = Math.min(count, LONGEST_PAGE.listings);
  const shown = active.slice(start, start + pagesize);
  return {
    success: true,
    pagesize,
    total_count: active.length,
    assets: assetsOf(shown),
    start,
    num_active_listings: active.length,
    listings: shown.map(row),
    listings_on_hold: newestOf('on-hold').map(row),
    listings_to_confirm: newestOf('to-confirm').map(row),
    buy_orders: account.buyOrders
      .filter((order) => order.active)
      .map((order) => ({
        appid: 730,
        hash_name: order.hashName,
        wallet_currency: order.currency,
        price: String(order.priceCents),
        quantity: String(order.quantity),
        quantity_remaining: String(unitsLeft(order)),
        buy_orderid: order.id,
        description: { appid: 730, market_hash_name: order.hashName },
      })),
  };
}

function newestEvents({ history }: MarketAccount, start: number, count: number): HistoryEvent[] {
  const end = Math.max(0, history.length - start);
  return history.slice(Math.max(0, end - count), end).reverse();
}

export function historyPage(
  account: MarketAccount,
  steamId64: string,
  start: number,
  count: number,
): object {
  const pagesize = Math.min(count, LONGEST_PAGE.history);
  const events = newestEvents(account, start, pagesize);
  const sales = events.filter(({ paid }) => paid !== null);
  return {
    success: true,
    pagesize,
    total_count: account.history.length,
    start,
    assets: assetsOf(events),
    events: events.map(({ listingId, type, atMs, paid }) => ({
      listingid: listingId,
      ...(paid && { purchaseid: purchaseIdOf(listingId) }),
      event_type: type,
      time_event: secondsOf(atMs),
      time_event_fraction: (atMs % 1000) * 1_000_000,
      steamid_actor: type === EVENT.sold ? STRANGER : steamId64,
    })),
    purchases: Object.fromEntries(
      sales.map((sale) => [`${sale.listingId}_${purchaseIdOf(sale.listingId)}`, purchaseOf(sale)]),
    ),
    // Of several events of one listing the newest tells how it stands.
    listings: Object.fromEntries(
      events.toReversed().map((event) => [event.listingId, pastListingOf(event)]),
    ),
  };
}

function purchaseOf(event: HistoryEvent) {
  const { listingId, atMs, assetId, asked, paid, receivedCents, isTakenBack } = event;
  if (paid === null) return undefined;
  return {
    listingid: listingId,
    purchaseid: purchaseIdOf(listingId),
    time_sold: secondsOf(atMs),
    needs_rollback: 0,
    failed: Number(isTakenBack ?? false),
    funds_revoked: Number(isTakenBack ?? false),
    funds_returned: 0,
    asset: { currency: 0, appid: 730, contextid: '2', id: assetId, amount: '1' },
    paid_amount: paid.cents,
    paid_fee: paid.feeCents,
    currencyid: String(currencyId(paid.currency)),
    received_amount: receivedCents ?? asked.cents,
    received_currencyid: String(currencyId(asked.currency)),
  };
}

/** Its currency is the seller's, and what has ended has no fee any more. */
function pastListingOf({ listingId, type, assetId, asked, paid }: HistoryEvent) {
  return {
    listingid: listingId,
    price: paid ? 0 : asked.cents,
    fee: type === EVENT.listed ? asked.feeCents : 0,
    currencyid: currencyId(asked.currency),
    asset: { currency: 0, appid: 730, contextid: '2', id: assetId, amount: paid ? '0' : '1' },
    original_price: asked.cents,
  };
}

/** QueryMyHistory: the same events, in milliseconds and with the time of their listing. */
export function historyQuery(account: MarketAccount, start: number, count: number): Reply {
  const isTooDeep = start >= (account.historyQueryDepth ?? Number.POSITIVE_INFINITY);
  if (isTooDeep || count > (start === 0 ? 50 : 25)) {
    return { status: 400, body: { data: { eResult: RESULT.invalidParameter } } };
  }
  const rgEvents = newestEvents(account, start, count).map((event) => {
    const purchase = purchaseOf(event);
    return {
      event_type: event.type,
      time_event: event.atMs,
      time_listing: event.listedMs ?? 0,
      listing: { listingid: event.listingId, asset: { id: event.assetId, original_amount: '1' } },
      description: { market_hash_name: event.hashName },
      ...(purchase && { purchase: { ...purchase, paid_amount: String(purchase.paid_amount) } }),
    };
  });
  const bMore = start + count < account.history.length;
  return { status: 200, body: { data: { eResult: RESULT.ok, bMore, rgEvents } } };
}

export function buyOrderStatus(order: BuyOrder | undefined): object {
  if (!order) return { success: RESULT.invalidParameter };
  return {
    success: RESULT.ok,
    active: Number(order.active),
    // So it is on Steam, whatever was bought.
    purchased: 0,
    quantity: String(order.quantity),
    quantity_remaining: String(unitsLeft(order)),
    purchases: order.purchases.map(({ listingId, assetId, priceCents, feeCents }) => ({
      listingid: listingId,
      price_subtotal: priceCents,
      price_fee: feeCents,
      price_total: priceCents + feeCents,
      currency: order.currency,
      appid: 730,
      assetid: assetId,
      contextid: '2',
    })),
  };
}

export function walletInfo({ wallet }: MarketAccount): object {
  const { leastCents, stepCents } = priceStepsOf(wallet);
  return {
    wallet_currency: wallet.currency,
    wallet_country: 'US',
    wallet_state: 'WA',
    ...(wallet.marketMinimumCents !== null && {
      wallet_market_minimum: String(leastCents),
      wallet_currency_increment: String(stepCents),
    }),
    wallet_balance: String(wallet.balanceCents),
    wallet_delayed_balance: String(wallet.delayedBalanceCents),
    wallet_max_balance: String(wallet.maxBalanceCents),
    wallet_trade_max_balance: String(wallet.maxBalanceCents),
    success: true,
  };
}

/** Who has no wallet is shown the same as a visitor, but for his own id. */
export function marketPage(
  account: MarketAccount,
  { steamId64, lacksWallet = false }: Pick<SteamAccount, 'steamId64'> & { lacksWallet?: boolean },
): string {
  const { balanceCents, delayedBalanceCents, currency } = account.wallet;
  const data = lacksWallet
    ? { has_wallet: false }
    : {
        has_wallet: true,
        balance: String(balanceCents),
        delayed_balance: String(delayedBalanceCents),
        currency_code: currency,
      };
  const info = lacksWallet ? VISITORS_WALLET : walletInfo(account);
  const queries = [{ queryKey: ['CurrentUserWalletDetails'], state: { status: 'success', data } }];
  const script =
    account.walletPage === 'variable'
      ? `<script>var g_steamID = "${steamId64}"; var g_rgWalletInfo = ${JSON.stringify(info)};</script>`
      : `<script type="application/json">${JSON.stringify({ queryData: JSON.stringify({ queries }) })}</script>`;
  return `<!DOCTYPE html><html><head><title>Steam Community Market</title></head><body>${script}</body></html>`;
}
