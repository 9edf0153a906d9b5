/** The open orders for one item on the Steam Community Market, best price first on each side. */
export interface OrderBook {
  /** Steam wallet currency id of every price below. */
  currency: number;
  highestBidCents: number | null;
  lowestAskCents: number | null;
  bidUnits: number;
  askUnits: number;
  bids: OrderBookLevel[];
  asks: OrderBookLevel[];
  etag: string | null;
}

interface OrderBookLevel {
  priceCents: number;
  quantity: number;
}
