/** One of the account's own sell listings. */
export interface MarketListing {
  listingId: string;
  asset: {
    appId: number;
    /** Null when Steam's row named no asset. */
    assetId: string | null;
    marketHashName: string;
  };
  priceReceiveCents: number;
  feeCents: number;
  buyerPriceCents: number;
  currency: number;
}

export interface MarketBuyOrder {
  buyOrderId: string;
  hashName: string;
  currency: number;
  /** What one unit may cost at most. */
  priceCents: number;
  quantity: number;
  quantityRemaining: number;
}

/** A row of the listings page that can't be read. One that tells neither may be any of its section. */
export interface UnreadOrder {
  section: 'ACTIVE' | 'ON_HOLD' | 'PENDING_CONFIRMATION' | 'BUY_ORDERS';
  id: string | null;
  assetId: string | null;
}

export interface MarketListingsPage {
  start: number;
  totalCount: number;
  listings: MarketListing[];
  listingsOnHold: MarketListing[];
  listingsToConfirm: MarketListing[];
  buyOrders: MarketBuyOrder[];
  unread: UnreadOrder[];
  unreadBuyOrders: UnreadOrder[];
}

export interface MarketHistoryPage {
  start: number;
  totalCount: number;
  events: MarketHistoryEvent[];
}

/** One line of the market history, with the four objects Steam spreads it over. */
export interface MarketHistoryEvent {
  eventId: string;
  listingId: string;
  purchaseId?: string;
  assetId?: string;
  eventType: number;
  occurredAt: string;
  raw: { event: unknown; listing?: unknown; purchase?: unknown; asset?: unknown };
}

/** A page of the newer history route, which also knows when a listing went live. */
export interface MarketHistoryActionsPage {
  start: number;
  count: number;
  more: boolean;
  events: MarketHistoryAction[];
}

export interface MarketHistoryAction {
  listingId: string;
  eventType: number;
  occurredAt: string;
  listedAt?: string;
  /** Units the listing was placed with. */
  listingUnits?: number;
  hashName?: string;
  raw: unknown;
}

export interface BuyOrderStatus {
  active: boolean;
  purchased: number;
}

export interface MarketWallet {
  balanceCents: number;
  delayedBalanceCents: number;
  currency: number;
  /** The least fee and the least seller price of this wallet; left out when Steam did not say. */
  marketMinimumCents?: number;
  /** The step in which its prices go up; left out when Steam did not say. */
  incrementCents?: number;
  /** The most that anything may cost on the market in this wallet; left out when Steam did not say. */
  tradeMaxCents?: number;
  observedAt: string;
}

/** What Steam's answer to a price change, or to its withdrawal, says. Null where it is silent. */
export interface PriceChangeAnswer {
  venueCode: number | null;
  priceReceiveCents: number | null;
  confirmation: 'phone' | 'email' | null;
  cooldownSeconds: number | null;
}

export interface BuyOrderRequest {
  appId: number;
  currency: number;
  marketHashName: string;
  /** The price of all units together. */
  priceTotalCents: number;
  quantity: number;
  tradeFeeTax: number;
  billing: BillingAddress;
  /** Only when an order that Steam asked to confirm goes on. */
  confirmationId?: string;
}

export interface BillingAddress {
  firstName?: string;
  lastName?: string;
  address1?: string;
  address2?: string;
  country?: string;
  city?: string;
  state: string;
  postalCode?: string;
}
