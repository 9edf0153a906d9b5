/** What CSFloat made of a read that gave no value. */
export type CsfloatReadFailure =
  | {
      kind: 'rejected';
      reason: 'invalid-key' | 'forbidden' | 'not-found' | 'refused';
      /** The HTTP status; 0 when the request was refused before it was sent. */
      status: number;
      code?: number | null;
      message?: string | null;
      raw?: unknown;
    }
  | { kind: 'throttled'; retryAfterMs: number | null; raw?: unknown }
  | {
      kind: 'unavailable';
      cause: 'timeout' | 'transport' | 'redirected' | 'malformed';
      raw?: unknown;
    };

export type CsfloatReadResult<Value> = { kind: 'ok'; value: Value } | CsfloatReadFailure;
export type CsfloatMeResult = { kind: 'ok'; me: CsfloatMe } | CsfloatReadFailure;
export type CsfloatStallResult = { kind: 'ok'; page: CsfloatStallPage } | CsfloatReadFailure;
export type CsfloatUpdateResult = { kind: 'ok'; raw: unknown } | CsfloatReadFailure;

/** An item as CSFloat describes it. What it left out is absent, never zero. */
export interface CsfloatItem {
  assetId: string;
  defIndex: number;
  marketHashName: string;
  paintIndex?: number;
  paintSeed?: number;
  floatValue?: number;
  quality?: number;
  isStatTrak?: boolean;
  isSouvenir?: boolean;
  /** 1 means tradable. */
  tradable?: number;
}

export interface CsfloatListing {
  listingId: string;
  /** Empty when CSFloat did not say. */
  createdAt: string;
  type: string;
  /** CSFloat's own word, such as listed, sold or delisted. */
  state: string;
  priceCents: number;
  item: CsfloatItem;
  raw: unknown;
}

/** What a listing that can't be read tells all the same. */
export interface CsfloatUnreadListing {
  listingId: string | null;
  assetId: string | null;
  defIndex: number | null;
}

export interface CsfloatStallPage {
  listings: CsfloatListing[];
  unread: CsfloatUnreadListing[];
  totalCount: number | null;
  nextCursor: string | null;
  raw: unknown;
}

export interface CsfloatMe {
  steamId64: string;
  availableCents: number | null;
  pendingCents: number | null;
  flags: Record<string, unknown>;
  userId?: string;
  username?: string;
  raw: unknown;
}

export interface CsfloatPastRestriction {
  createdAt: string;
  category: string;
}

export interface CsfloatStanding {
  standing: string;
  penaltyProgress: number | null;
  recentRestrictions: CsfloatPastRestriction[];
  raw: unknown;
}

export interface CsfloatBuyOrder {
  orderId: string;
  /** Empty when CSFloat did not say. */
  createdAt: string;
  /** Null for an order that says by an expression what it buys. */
  marketHashName: string | null;
  /** The most paid for one unit. */
  priceCents: number;
  quantity: number;
  bought: number | null;
  /** The order's filters under CSFloat's own keys. */
  properties: Record<string, unknown> | null;
  raw: unknown;
}

export interface CsfloatBuyOrderPage {
  orders: CsfloatBuyOrder[];
  /** Orders of which no more than that can be read. */
  unreadIds: string[];
  count: number | null;
  raw: unknown;
}

export interface CsfloatTrade {
  tradeId: string;
  listingId: string;
  sellerSteamId: string;
  buyerSteamId: string;
  listing: CsfloatListing;
  /** CSFloat's own word: queued, pending, verified, failed or cancelled. */
  state: string;
  createdAt: string;
  acceptedAt: string | null;
  /** The Steam offer that carries the trade. */
  offerId: string | null;
  offerState: number | null;
  deadlineAt: string | null;
  verificationMode: string | null;
  verifySaleAt: string | null;
  /** The buyer has asked CSFloat to end the sale, and nothing may be sent to him any more. */
  isCancelAsked?: true;
  /** The buyer's Steam trade token. It is needed to send the offer and never stored. */
  tradeToken: string | null;
}

/** How a trade stands, without what it is about. What CSFloat left out is absent. */
export type CsfloatTradeStanding = Pick<
  CsfloatTrade,
  'tradeId' | 'sellerSteamId' | 'buyerSteamId' | 'state' | 'isCancelAsked'
> &
  Partial<
    Pick<
      CsfloatTrade,
      'acceptedAt' | 'offerId' | 'offerState' | 'deadlineAt' | 'verificationMode' | 'verifySaleAt'
    >
  >;

/** What a trade that can't be read tells all the same. */
export interface CsfloatUnreadTrade {
  tradeId: string | null;
  buyerSteamId: string | null;
}

/** Open trades. */
export interface CsfloatTradeList<Told = CsfloatTrade> {
  trades: Told[];
  unread: CsfloatUnreadTrade[];
  count: number;
}

/** Some may be told whole. */
export type CsfloatStandings = CsfloatTradeList<CsfloatTradeStanding | CsfloatTrade>;

export interface CsfloatPastTrades {
  trades: CsfloatTrade[];
  hasMore: boolean;
}

/**
 * What narrows a buy order beyond the item's name. Null means no such filter.
 * A sticker or charm is named by its `sId`; CSFloat's own entries may say more of it.
 */
export interface CsfloatConstraints {
  minFloat: number | null;
  maxFloat: number | null;
  paintSeeds: number[] | null;
  minKeychainPattern: number | null;
  maxKeychainPattern: number | null;
  appliedStickers: Record<string, unknown>[] | null;
  appliedKeychains: Record<string, unknown>[] | null;
}
