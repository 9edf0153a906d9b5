import type { OfferTerms, SimulatedTrades } from './trades.ts';

/** What traders and Steam do with offers, for a test in another process. */
export function tradeActs(trades: SimulatedTrades) {
  return {
    offers: (who: string) => trades.offers(who),
    sendOffer: (terms: OfferTerms) => trades.send(terms),
    confirmOffer: (offerId: string) => trades.confirm(offerId),
    acceptOffer: (offerId: string) => trades.accept(offerId),
  };
}
