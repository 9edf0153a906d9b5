import type { SimulatedWeb } from '../../web/simulated-web.ts';
import type { SimulatedMarket } from './market.ts';
import { ODD_ANSWERS, type OddAnswer } from './routes.ts';
import type { MarketAccount } from './state.ts';

/** What people do on the Community Market, for a test in another process. */
export function marketActs(market: SimulatedMarket, web: SimulatedWeb) {
  return {
    market: market.account.bind(market),
    setWallet: (accountName: string, wallet: Partial<MarketAccount['wallet']>) =>
      Object.assign(market.account(accountName).wallet, wallet),
    setConfirms: (accountName: string, confirms: Partial<MarketAccount['confirms']>) =>
      Object.assign(market.account(accountName).confirms, confirms),
    marketAnswers: (route: string, answer: OddAnswer, times?: number) =>
      web.arrange(route, ODD_ANSWERS[answer], times),
    listElsewhere: market.list.bind(market),
    delistElsewhere: market.delist.bind(market),
    placeBuyOrderElsewhere: market.placeBuyOrder.bind(market),
    cancelBuyOrderElsewhere: market.cancelBuyOrder.bind(market),
    purchase: market.purchase.bind(market),
    buyerBuys: market.buyerBuys.bind(market),
    sellerFills: market.sellerFills.bind(market),
    confirmOnMarket: market.confirm.bind(market),
    declineOnMarket: market.decline.bind(market),
  };
}
