import { join } from 'node:path';
import { isoTime, wallClock } from '#market/clock.ts';
import { MARKET_DB_FILE } from '#market/host.ts';
import { MarketStore } from '#market/store/store.ts';
import type { BookLevel } from '#shared/venues/order-book.ts';
import { SimulatedPrices } from '../prices/prices.ts';
import { marketNameOf } from '../steam/market/names.ts';
import { act } from './door.ts';

/**
 * Gives a desk the books of all that these accounts hold, as Steam would tell them just now. It would
 * take the desk itself many minutes to read them.
 */
export async function storeBooks(userData: string, accountNames: readonly string[]): Promise<void> {
  const { accounts, prices: state } = await act(userData, 'state');
  const prices = new SimulatedPrices(wallClock, state);
  const currency = state.visitorCurrency;
  const names = accounts
    .filter(({ accountName }) => accountNames.includes(accountName))
    .flatMap(({ items }) => items.map(marketNameOf));
  const store = MarketStore.open(join(userData, MARKET_DB_FILE));
  for (const name of new Set(names)) {
    const book = prices.book(name, currency);
    if (!book) continue;
    const [bids, asks] = [book.bids, book.asks].map((side) =>
      side.map(([priceCents, quantity]): BookLevel => ({ priceCents, quantity })),
    ) as [BookLevel[], BookLevel[]];
    const unitsOf = (side: BookLevel[]) => side.reduce((sum, { quantity }) => sum + quantity, 0);
    const top = {
      highestBidCents: bids[0]?.priceCents ?? null,
      lowestAskCents: asks[0]?.priceCents ?? null,
      bidUnits: unitsOf(bids),
      askUnits: unitsOf(asks),
    };
    store.putBook(name, { currency, ...top, bids, asks, etag: null }, isoTime(Date.now()));
  }
  store.close();
}
