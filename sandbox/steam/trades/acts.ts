import type { Trader } from './state.ts';
import type { OfferTerms, SimulatedTrades } from './trades.ts';

/** What traders and Steam do with offers, for a test in another process. */
export function tradeActs(trades: SimulatedTrades) {
  return {
    offers: (who: string) => trades.offers(who),
    setTrader: (who: string, habits: Partial<Trader>) => Object.assign(trades.trader(who), habits),
    sendOffer: (terms: OfferTerms) => trades.send(terms),
    confirmOffer: (offerId: string) => trades.confirm(offerId),
    denyOffer: (offerId: string) => trades.deny(offerId),
    acceptOffer: (offerId: string) => trades.accept(offerId),
    declineOffer: (offerId: string) => trades.decline(offerId),
    cancelOffer: (offerId: string) => trades.cancel(offerId),
    counterOffer: (offerId: string, terms: Omit<OfferTerms, 'from' | 'to'>) =>
      trades.counter(offerId, terms),
    reverseTrade: (tradeId: string) => trades.reverse(tradeId),
  };
}
