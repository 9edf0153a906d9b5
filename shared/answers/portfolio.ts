/** When a surface was last walked, and whether that walk saw all of it. */
export interface EvidenceStamp {
  observedAt: string | null;
  settled: boolean;
  /** This walk or one before it saw all. An engine host may not tell. */
  everSettled?: boolean;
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

/** What listings and buy orders come to that are still in a currency which the wallet had before. */
export interface EarlierMoney {
  currency: number;
  listedReceiveCents: number;
  onHoldReceiveCents: number;
  buyOrderOpenCents: number;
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
  /** The most that Steam lets a buyer pay in this wallet, where it has named that. */
  walletMostCents?: number | null;
  wallet: { balanceCents: number; delayedBalanceCents: number; observedAt: string } | null;
  /** Steam has said that this account has no wallet yet. */
  lacksWallet?: true;
  csfloatWallet: {
    currency: number;
    availableCents: number;
    /** Money of sales that CSFloat has not released, and what was paid for items on their way. */
    pendingCents: number;
    /** Of that, what was paid for items that their sellers have yet to send. */
    boughtCents?: number;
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
  /** Absent where all is in the wallet's currency. */
  earlierMoney?: EarlierMoney[];
  counts: HoldingsCounts;
  /**
   * Items that Steam holds for days on their way from another of the trader's accounts, so that neither
   * has them. Absent where there are none.
   */
  heldInTrades?: number;
  /** Another one once a list of the account's items would show something else. */
  itemsRevision: string;
  inventory: EvidenceStamp;
  market: EvidenceStamp;
}

/** Something that the desk has not seen of some accounts, so that their total is not whole. */
export type HoldingsGap =
  | { kind: 'market' | 'wallet' | 'inventory' }
  /** Storage units that nobody has looked into yet tell how much lies in them. */
  | { kind: 'storage'; items: number }
  /** Steam holds a trade between the trader's own accounts. */
  | { kind: 'held'; items: number };

export function gapsIn(rows: readonly AccountHoldings[]): HoldingsGap[] {
  const gaps: HoldingsGap[] = [];
  if (rows.some(({ market }) => !market.settled)) gaps.push({ kind: 'market' });
  // Steam can have shown the listings and kept the wallet, whose money is then missing.
  else if (rows.some(({ wallet, lacksWallet }) => wallet === null && !lacksWallet))
    gaps.push({ kind: 'wallet' });
  if (rows.some(({ inventory }) => !inventory.settled)) gaps.push({ kind: 'inventory' });
  const items = rows.reduce((sum, { counts }) => sum + unreadStoredItems(counts), 0);
  if (items > 0) gaps.push({ kind: 'storage', items });
  const held = rows.reduce((sum, { heldInTrades = 0 }) => sum + heldInTrades, 0);
  if (held > 0) gaps.push({ kind: 'held', items: held });
  return gaps;
}

function unreadStoredItems(counts: HoldingsCounts): number {
  return Math.max(0, counts.storedItems - counts.itemsCrated - counts.commodityCrated);
}
