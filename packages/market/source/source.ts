import type { CurveDocument, CurveVenue, PriceHistory } from '#shared/answers/market-data.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import type { OrderBook, Parsed } from '#shared/venues/order-book.ts';
import type { PriceDocument } from './price-snapshot.ts';

export interface MarketAnswer<Value> {
  parsed: Parsed<Value>;
  /** None when no answer came. */
  status: number | null;
  latencyMs: number;
  etag: string | null;
  retryAfterSeconds: number | null;
}

/** Where market data comes from. A read that fails is an answer too. */
export interface MarketSource {
  book(name: string): Promise<MarketAnswer<OrderBook>>;
  history(name: string): Promise<MarketAnswer<PriceHistory>>;
  fx(): Promise<MarketAnswer<FxRates>>;
  curve(
    venue: CurveVenue,
    name: string,
    bearer: string,
    etag: string | null,
  ): Promise<MarketAnswer<CurveDocument>>;
  prices(request: { bearer: string; etag: string | null }): Promise<MarketAnswer<PriceDocument>>;
}
