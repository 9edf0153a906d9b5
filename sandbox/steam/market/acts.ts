/*
 * Gathers the deeds of one simulated market into a plain object of functions, bound because the
 * market's methods reach its books through `this`.
 */
import type { SimulatedMarket } from './market.ts';
import type { MarketAccount } from './state.ts';

/** What people do on the Community Market, for a test in another process. */
export function marketActs(market: SimulatedMarket) {
  return {
    market: market.account.bind(market),
    // `account` hands out the stored record and no copy, so later calls see the change; fields
    // left out of `wallet` keep their values.
    setWallet: (accountName: string, wallet: Partial<MarketAccount['wallet']>) =>
      Object.assign(market.account(accountName).wallet, wallet),
    setConfirms: (accountName: string, confirms: Partial<MarketAccount['confirms']>) =>
      Object.assign(market.account(accountName).confirms, confirms),
    listElsewhere: market.list.bind(market),
    placeBuyOrderElsewhere: market.placeBuyOrder.bind(market),
    purchase: market.purchase.bind(market),
    buyerBuys: market.buyerBuys.bind(market),
    sellerFills: market.sellerFills.bind(market),
    confirmOnMarket: market.confirm.bind(market),
  };
}
