import type { SimulatedCsfloat } from './csfloat.ts';
import type { CsfloatAccount } from './state.ts';

/** What people do on CSFloat, for a test in another process. */
export function csfloatActs(csfloat: SimulatedCsfloat) {
  return {
    csfloat: csfloat.account.bind(csfloat),
    setOnCsfloat: (accountName: string, changes: Partial<CsfloatAccount>) =>
      Object.assign(csfloat.account(accountName), changes),
    placeBuyOrderOnCsfloat: csfloat.placeBuyOrder.bind(csfloat),
    csfloatBuyerBuys: csfloat.buyerBuys.bind(csfloat),
    csfloatSellerFills: csfloat.sellerFills.bind(csfloat),
    deliverOnCsfloat: csfloat.deliver.bind(csfloat),
    endCsfloatSale: csfloat.endSale.bind(csfloat),
  };
}
