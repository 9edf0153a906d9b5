/** When a surface was last walked, and whether that walk saw all of it. */
export interface EvidenceStamp {
  observedAt: string | null;
  settled: boolean;
}

export interface HoldingsCounts {
  itemsMain: number;
  itemsCrated: number;
  itemsListed: number;
  commodityMain: number;
  commodityCrated: number;
  commodityListed: number;
  fungibleUnits: number;
  listingsActive: number;
  listingsOnHold: number;
  listingsAwaitingConfirmation: number;
  buyOrdersActive: number;
  csfloatBuyOrdersActive: number;
  storageUnits: number;
  storedItems: number;
}

/** How many items lie in storage units that nobody has looked into yet. */
export function unreadStoredItems({
  storedItems,
  itemsCrated,
  commodityCrated,
}: Pick<HoldingsCounts, 'storedItems' | 'itemsCrated' | 'commodityCrated'>): number {
  return Math.max(0, storedItems - itemsCrated - commodityCrated);
}

/** The money and the counts of one account, as "portfolio.read" answers them. */
export interface AccountHoldings {
  accountId: string;
  accountName: string;
  steamId64: string;
  /** The Steam wallet's currency id; none until a wallet was read. */
  currency: number | null;
  walletMinimumCents: number | null;
  /** The step in which prices go up in this wallet; a cent where Steam named none. */
  walletIncrementCents: number | null;
  wallet: { balanceCents: number; delayedBalanceCents: number; observedAt: string } | null;
  csfloatWallet: {
    currency: number;
    availableCents: number;
    pendingCents: number;
    observedAt: string;
  } | null;
  reservedCents: number;
  externalCommitmentCents: number;
  availableToCommitCents: number | null;
  commitmentMultiple: number;
  reserveCents: number;
  commitmentCapCents: number | null;
  commitmentHeadroomCents: number | null;
  openOrderCount: number;
  openOrderCap: number | null;
  listedReceiveCents: number;
  onHoldReceiveCents: number;
  awaitingConfirmationReceiveCents: number;
  buyOrderOpenCents: number;
  counts: HoldingsCounts;
  inventory: EvidenceStamp;
  market: EvidenceStamp;
}
