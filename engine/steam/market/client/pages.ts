import { fieldsOf, rowsOf } from '#engine/db/stored-json.ts';
import { type Fields, isObject } from '#shared/json.ts';
import { countIn } from '#shared/venues/order-book.ts';
import type {
  BuyOrderStatus,
  MarketBuyOrder,
  MarketHistoryAction,
  MarketHistoryActionsPage,
  MarketHistoryEvent,
  MarketHistoryPage,
  MarketListing,
  MarketListingsPage,
  TradeFeeTaxRate,
} from '#shared/venues/steam-market.ts';
import { CS2 } from '#shared/venues/steam-web.ts';

// Steam writes the same member as a number on one page and as a text on the next.

/** What Steam answered. The body is null where there was none, or none in JSON. */
export interface JsonAnswer {
  status: number;
  body: unknown;
}

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

const filledText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined;

/** As a number, without taking null or an empty text for 0. */
const numberOf = (value: unknown): number =>
  typeof value === 'number' || filledText(value) ? Number(value) : Number.NaN;

/** Without one, the row would pass for an order that nobody has, and its own order for gone. */
function idOf(value: unknown): string {
  const id = String(value ?? '');
  if (id === '') throw new Error('mylistings malformed: a row without its id');
  return id;
}

export function readListingsPage({ status, body }: JsonAnswer, start: number): MarketListingsPage {
  const page = fieldsOf(body);
  if (!isSuccess(status) || page.success !== true) {
    throw new Error(`mylistings failed: HTTP ${status}`);
  }
  return {
    success: true,
    start: Number(page.start ?? start),
    // A total that is missing must not pass for an empty market.
    totalCount: numberOf(page.total_count),
    listings: rowsOf(page.listings).map(listingOf),
    listingsOnHold: rowsOf(page.listings_on_hold).map(listingOf),
    listingsToConfirm: rowsOf(page.listings_to_confirm).map(listingOf),
    numActiveListings: Number(page.num_active_listings ?? 0),
    buyOrders: rowsOf(page.buy_orders).map(buyOrderOf),
  };
}

function listingOf(row: Fields): MarketListing {
  const asset = fieldsOf(row.asset);
  const assetId = asset.assetid ?? asset.id ?? null;
  const priceReceiveCents = Number(row.price ?? 0);
  const feeCents = Number(row.fee ?? 0);
  return {
    listingId: idOf(row.listingid),
    asset: {
      appId: Number(asset.appid ?? CS2),
      assetId: assetId === null ? null : String(assetId),
      marketHashName: String(asset.market_hash_name ?? asset.market_name ?? ''),
    },
    priceReceiveCents,
    feeCents,
    buyerPriceCents: priceReceiveCents + feeCents,
    currency: Number(row.currencyid ?? 0),
    active: Boolean(row.active ?? true),
    ...(row.status != null && { status: Number(row.status) }),
  };
}

function buyOrderOf(row: Fields): MarketBuyOrder {
  return {
    buyOrderId: idOf(row.buy_orderid),
    appId: Number(row.appid ?? CS2),
    hashName: String(row.hash_name ?? fieldsOf(row.description).market_hash_name ?? ''),
    currency: Number(row.wallet_currency ?? 0),
    priceCents: Number(row.price ?? 0),
    quantity: Number(row.quantity ?? 0),
    quantityRemaining: Number(row.quantity_remaining ?? row.quantity ?? 0),
  };
}

export function readHistoryPage({ status, body }: JsonAnswer, start: number): MarketHistoryPage {
  const page = fieldsOf(body);
  const { success, events } = page;
  const totalCount = countIn(page.total_count);
  const succeeded = isSuccess(status) && (success === true || success === 1);
  if (!succeeded || !Array.isArray(events) || totalCount === null) {
    throw new Error(`myhistory failed or malformed: HTTP ${status}`);
  }
  return {
    success: true,
    start: Number(page.start ?? start),
    totalCount,
    events: rowsOf(events).map((event) => historyEventOf(event, page)),
  };
}

function historyEventOf(event: Fields, page: Fields): MarketHistoryEvent {
  const { event_type: eventType, time_event: seconds, purchaseid } = event;
  const listingId = filledText(event.listingid);
  const nanoseconds = event.time_event_fraction ?? 0;
  const at = new Date(Number(seconds) * 1000 + Math.floor(Number(nanoseconds) / 1_000_000));
  const isTimed = typeof seconds === 'number' && seconds >= 0 && !Number.isNaN(at.getTime());
  if (listingId === undefined || !Number.isInteger(eventType) || !isTimed) {
    throw new Error('Malformed market history event');
  }
  const purchaseId = typeof purchaseid === 'string' ? purchaseid : undefined;
  const listing = fieldsOf(page.listings)[listingId];
  const listed = fieldsOf(fieldsOf(listing).asset);
  const assetId = filledText(listed.id);
  const asset = [listed.appid, listed.contextid, listed.id].reduce<unknown>(
    (table, key) => fieldsOf(table)[String(key)],
    page.assets,
  );
  return {
    eventId: [listingId, purchaseId ?? '', eventType, seconds, nanoseconds].join(':'),
    listingId,
    ...(purchaseId !== undefined && { purchaseId }),
    ...(assetId !== undefined && { assetId }),
    eventType: eventType as number,
    occurredAt: at.toISOString(),
    raw: {
      event,
      listing,
      purchase: purchaseId ? fieldsOf(page.purchases)[`${listingId}_${purchaseId}`] : undefined,
      asset,
    },
  };
}

/** Steam will not go further back, or not answer this route for the account at all. */
export class HistoryQueryRefused extends Error {
  override readonly name = 'HistoryQueryRefused';

  constructor() {
    super('query-my-history-refused');
  }
}

const INVALID_PARAMETER = 8;

export function readHistoryActionsPage(
  { status, body }: JsonAnswer,
  start: number,
  count: number,
): MarketHistoryActionsPage {
  const { eResult, bMore: more, rgEvents } = fieldsOf(fieldsOf(body).data);
  if (status === 400 && numberOf(eResult) === INVALID_PARAMETER) {
    throw new HistoryQueryRefused();
  }
  if (!isSuccess(status)) throw new Error(`QueryMyHistory failed: HTTP ${status}`);
  if (numberOf(eResult) !== 1 || typeof more !== 'boolean' || !Array.isArray(rgEvents)) {
    throw new Error(`QueryMyHistory malformed: HTTP ${status}`);
  }
  return { start, count, more, events: rowsOf(rgEvents).map(historyActionOf) };
}

function historyActionOf(event: Fields): MarketHistoryAction {
  const { event_type: eventType } = event;
  const atMs = countIn(event.time_event);
  const listedMs = countIn(event.time_listing);
  const listing = fieldsOf(event.listing);
  const listingId = filledText(listing.listingid);
  if (listingId === undefined || !Number.isInteger(eventType) || atMs === null) {
    throw new Error('QueryMyHistory malformed: an event without a listing, a type or a time');
  }
  const listingUnits = numberOf(fieldsOf(listing.asset).original_amount);
  const hashName = filledText(fieldsOf(event.description).market_hash_name);
  return {
    listingId,
    eventType: eventType as number,
    occurredAt: new Date(atMs).toISOString(),
    ...(listedMs !== null && listedMs > 0 && { listedAt: new Date(listedMs).toISOString() }),
    ...(Number.isSafeInteger(listingUnits) && { listingUnits }),
    ...(hashName !== undefined && { hashName }),
    raw: event,
  };
}

export function readBuyOrderStatus({ status, body }: JsonAnswer): BuyOrderStatus {
  const order = fieldsOf(body);
  if (!isSuccess(status) || Number(order.success) !== 1) {
    throw new Error(`getbuyorderstatus failed: HTTP ${status}`);
  }
  return {
    active: Boolean(order.active),
    // Steam has been seen to say 0 here while it lists every purchase.
    purchased: Math.max(Number(order.purchased ?? 0), rowsOf(order.purchases).length),
    quantity: Number(order.quantity ?? 0),
    quantityRemaining: Number(order.quantity_remaining ?? 0),
  };
}

export function readTradeFeeTaxRate({ status, body }: JsonAnswer): TradeFeeTaxRate {
  const rate = numberOf(fieldsOf(body).tradefee_taxrate);
  const isWhole = isObject(body) && 'tradefee_addtax' in body && Number.isFinite(rate);
  if (!isSuccess(status) || !isWhole) throw new Error(`gettradefeetaxrate failed: HTTP ${status}`);
  return { addTax: Boolean(Number(body.tradefee_addtax)), rate };
}
