import { historyEventTypes } from '#engine/db/orders/market-history.ts';
import { fieldsOf, rowsOf } from '#engine/db/stored-json.ts';
import type { Fields } from '#shared/json.ts';
import { faultAt, oddAnswer } from '#shared/venues/odd-answers.ts';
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

/** A status that tells of a failure says enough. */
function failure(words: string, { status, body }: JsonAnswer, ...field: string[]): Error {
  const fault = isSuccess(status) ? `: ${faultAt(body, ...field)}` : '';
  return new Error(`${words}: HTTP ${status}${fault}`);
}

/** Without one, the row would pass for an order that nobody has, and its own order for gone. */
function idOf(value: unknown): string {
  const id = String(value ?? '');
  if (id === '') throw new Error('mylistings malformed: a row without its id');
  return id;
}

export function readListingsPage(answer: JsonAnswer, start: number): MarketListingsPage {
  const page = fieldsOf(answer.body);
  if (!isSuccess(answer.status) || page.success !== true) {
    throw failure('mylistings failed', answer, 'success');
  }
  const totalCount = countIn(page.total_count);
  // One that is missing must not pass for an empty market.
  if (totalCount === null) throw failure('mylistings malformed', answer, 'total_count');
  const isListed = Array.isArray(page.listings) || totalCount === 0;
  if (!isListed) throw failure('mylistings malformed', answer, 'listings');
  return {
    success: true,
    start: Number(page.start ?? start),
    totalCount,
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

export function readHistoryPage(answer: JsonAnswer, start: number): MarketHistoryPage {
  const page = fieldsOf(answer.body);
  const { success, events } = page;
  const totalCount = countIn(page.total_count);
  const odd = (field: string) => failure('myhistory failed or malformed', answer, field);
  const succeeded = isSuccess(answer.status) && (success === true || success === 1);
  if (!succeeded) throw odd('success');
  if (!Array.isArray(events)) throw odd('events');
  if (totalCount === null) throw odd('total_count');
  return {
    success: true,
    start: Number(page.start ?? start),
    totalCount,
    events: rowsOf(events).map((event) => historyEventOf(event, page)),
  };
}

const TRADED = new Set<unknown>([historyEventTypes.sold, historyEventTypes.bought]);

function historyEventOf(event: Fields, page: Fields): MarketHistoryEvent {
  const { event_type: eventType, time_event: seconds, purchaseid } = event;
  const listingId = filledText(event.listingid);
  const nanoseconds = event.time_event_fraction ?? 0;
  const at = new Date(Number(seconds) * 1000 + Math.floor(Number(nanoseconds) / 1_000_000));
  const isTimed = typeof seconds === 'number' && seconds >= 0 && !Number.isNaN(at.getTime());
  const odd = (field: string) => oddAnswer('Malformed market history event', event, field);
  if (listingId === undefined) throw odd('listingid');
  if (!Number.isInteger(eventType)) throw odd('event_type');
  if (!isTimed) throw odd('time_event');
  const purchaseId = typeof purchaseid === 'string' ? purchaseid : undefined;
  // Without it, a sale that is known would count as another one.
  if (TRADED.has(eventType) && !purchaseId) throw odd('purchaseid');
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
  answer: JsonAnswer,
  start: number,
  count: number,
): MarketHistoryActionsPage {
  const { status, body } = answer;
  const { eResult, bMore: more, rgEvents } = fieldsOf(fieldsOf(body).data);
  if (status === 400 && numberOf(eResult) === INVALID_PARAMETER) {
    throw new HistoryQueryRefused();
  }
  if (!isSuccess(status)) throw new Error(`QueryMyHistory failed: HTTP ${status}`);
  const odd = (field: string) => failure('QueryMyHistory malformed', answer, 'data', field);
  if (numberOf(eResult) !== 1) throw odd('eResult');
  if (typeof more !== 'boolean') throw odd('bMore');
  if (!Array.isArray(rgEvents)) throw odd('rgEvents');
  return { start, count, more, events: rowsOf(rgEvents).map(historyActionOf) };
}

function historyActionOf(event: Fields): MarketHistoryAction {
  const { event_type: eventType } = event;
  const atMs = countIn(event.time_event);
  const listedMs = countIn(event.time_listing);
  const listing = fieldsOf(event.listing);
  const listingId = filledText(listing.listingid);
  const odd = (...field: string[]) => oddAnswer('QueryMyHistory malformed', event, ...field);
  if (listingId === undefined) throw odd('listing', 'listingid');
  if (!Number.isInteger(eventType)) throw odd('event_type');
  if (atMs === null) throw odd('time_event');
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

export function readBuyOrderStatus(answer: JsonAnswer): BuyOrderStatus {
  const order = fieldsOf(answer.body);
  const active = numberOf(order.active);
  const odd = (field: string) => failure('getbuyorderstatus failed', answer, field);
  if (!isSuccess(answer.status) || Number(order.success) !== 1) throw odd('success');
  // What is missing must not pass for an order that has ended, or that has bought nothing.
  if (Number.isNaN(active)) throw odd('active');
  if (!Array.isArray(order.purchases)) throw odd('purchases');
  return {
    active: active !== 0,
    // Steam has been seen to say 0 here while it lists every purchase.
    purchased: Math.max(countIn(order.purchased) ?? 0, order.purchases.length),
    quantity: Number(order.quantity ?? 0),
    quantityRemaining: Number(order.quantity_remaining ?? 0),
  };
}

export function readTradeFeeTaxRate(answer: JsonAnswer): TradeFeeTaxRate {
  const { tradefee_addtax: addTax, tradefee_taxrate } = fieldsOf(answer.body);
  const rate = numberOf(tradefee_taxrate);
  const odd = (field: string) => failure('gettradefeetaxrate failed', answer, field);
  if (!isSuccess(answer.status) || !Number.isFinite(rate)) throw odd('tradefee_taxrate');
  if (addTax === undefined) throw odd('tradefee_addtax');
  return { addTax: Boolean(Number(addTax)), rate };
}
