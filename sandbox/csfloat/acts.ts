import type { SimulatedCsfloat } from './csfloat.ts';
import type { CsfloatAccount } from './state.ts';

/** What people do on CSFloat, for a test in another process. */
export function csfloatActs(csfloat: SimulatedCsfloat) {
  return {
    csfloat: csfloat.account.bind(csfloat),
    setOnCsfloat: (accountName: string, changes: Partial<CsfloatAccount>) =>
      Object.assign(csfloat.account(accountName), changes),
    listOnCsfloat: csfloat.list.bind(csfloat),
    delistOnCsfloat: csfloat.delist.bind(csfloat),
    placeBuyOrderOnCsfloat: csfloat.placeBuyOrder.bind(csfloat),
    cancelBuyOrderOnCsfloat: csfloat.cancelBuyOrder.bind(csfloat),
    csfloatBuyerBuys: csfloat.buyerBuys.bind(csfloat),
    csfloatSaleEnds: csfloat.endSale.bind(csfloat),
    csfloatSellerFills: csfloat.sellerFills.bind(csfloat),
  };
}
