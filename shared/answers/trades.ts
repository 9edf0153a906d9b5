export type TradePhase = 'current' | 'past';

export type TradeStage = 'to-be-confirmed' | 'reversal-period' | 'finalized' | 'reversed' | 'ended';

/** "transfers" are trades between the trader's own accounts. */
export type TradeOriginClass = 'transfers' | 'marketplace' | 'other';

/** What the trade does to the account: it gives, it receives, or both. */
export type TradeFlow = 'out' | 'in' | 'both' | 'none';

/** One trade offer, or an executed trade that no known offer carried. */
export interface TradeEntry {
  accountId: string;
  /** "offer:" or "trade:" and the id. */
  entryKey: string;
  offerId: string | null;
  tradeId: string | null;
  direction: 'SENT' | 'RECEIVED' | null;
  offerStatus: string | null;
  tradeStatus: string | null;
  counterpartySteamId64: string;
  /** The other party, when it is an account of this desk too. */
  peerAccountId: string | null;
  phase: TradePhase;
  stage: TradeStage;
  originClass: TradeOriginClass;
  flow: TradeFlow;
  /** 0 when the latest whole read of the offers no longer showed it. */
  listed: 0 | 1;
  sortAt: string;
  createdAt: string;
  acceptedAt: string | null;
  settlesAt: string | null;
  reversesTradeId: string | null;
  transferState: string | null;
  /** What its sender is to do about an offer that Steam still wants confirmed, as a listing's state says it. */
  toConfirm?:
    | 'PENDING_CONFIRMATION'
    | 'CONFIRM_BY_EMAIL'
    | 'TO_DECLINE'
    | 'TO_IGNORE_BY_EMAIL'
    | null;
  /** Its sender has taken the offer back, and Steam still lets the other party accept it. */
  isBeingCancelled?: 0 | 1;
}

/** What told us which item a line was. */
export type IdentitySource =
  'holding' | 'peer-holding' | 'csfloat-listing' | 'market-name' | 'none';

/** What a tile needs to know of an item that was traded. */
export interface TradedItem {
  identitySource: IdentitySource;
  /** Empty when the kind of the item is not known. */
  matchKey: string;
  defIndex: number | null;
  paintIndex: number | null;
  quality: number | null;
  paintWear: number | null;
  hashName: string | null;
}

export type TradeOriginWord =
  'own-transfer' | 'csfloat-sale' | 'csfloat-purchase' | 'csfloat-mixed' | 'own-accounts' | 'other';

/** Why CSFloat was not found behind a trade: it was not, or its trades were not read since. */
export type CsfloatCheck = 'unmatched' | 'not-connected' | 'incomplete' | 'not-yet-covered';

/** One row of "trades.list". The item fields are those of the first line. */
export interface TradeListRow extends TradeEntry, Omit<TradedItem, 'identitySource'> {
  giveQuantity: number;
  receiveQuantity: number;
  origin: TradeOriginWord;
  csfloatCheck: CsfloatCheck | null;
  csfloatTrades: number;
  /** Null as soon as one of them has no known price. */
  csfloatPriceCents: number | null;
  transferCommandId: string | null;
  identitySource: IdentitySource | null;
  second: (TradedItem & { side: 'GIVE' | 'RECEIVE' }) | null;
}

export interface TradeSummaryCount {
  phase: TradePhase;
  stage: TradeStage;
  origin: TradeOriginClass;
  flow: TradeFlow;
  count: number;
}

export interface OwnTransfer {
  commandId: string;
  sourceAccountId: string;
  destinationAccountId: string;
  state: string;
  reason: string | null;
  evidence: 'offer-id' | 'message';
}

/** A CSFloat trade that a Steam trade carried. */
export interface CsfloatTradeMatch {
  tradeId: string;
  listingId: string;
  role: 'sale' | 'purchase';
  state: string;
  /** Of a refunded sale. "reversed": Steam returned the item. "unpaid": the buyer has it. */
  ending: 'reversed' | 'unpaid' | null;
  priceCents: number | null;
  hashName: string | null;
  floatValue: number | null;
  paintSeed: number | null;
  assetId: string;
  evidence: 'offer-id' | 'own-delivery' | 'asset';
}

export interface TradeCoverage {
  accountId: string;
  surface: string;
  observedAt: string | null;
  complete: 0 | 1;
  error: string | null;
}

export interface TradeTimelineEvent {
  at: string;
  source: 'offer' | 'trade';
  /** Steam's own number for the state. */
  raw: number;
  status: string;
}

export interface TradeItemGroup {
  accountId: string;
  side: 'GIVE' | 'RECEIVE';
  groupKey: string;
  quantity: number;
  lines: number;
  minWear: number | null;
  maxWear: number | null;
  missing: 0 | 1;
  identitySource: IdentitySource;
  matchKey: string;
  defIndex: number | null;
  paintIndex: number | null;
  quality: number | null;
  hashName: string | null;
}

/** Everything the record knows of one trade, as "trades.entry" answers it. */
export interface TradeEntryDetail extends TradeListRow {
  /** The key of the offer that carried the trade, when it was asked for by the trade. */
  canonicalKey: string;
  message: string | null;
  rawOfferState: number | null;
  confirmationMethod: number | null;
  expiresAt: string | null;
  escrowUntil: string | null;
  offerUpdatedAt: string | null;
  rawTradeStatus: number | null;
  initiatedAt: string | null;
  tradeUpdatedAt: string | null;
  settledAt: string | null;
  reversedByTradeId: string | null;
  firstSeenAt: string | null;
  lastSeenAt: string | null;
  lineSource: 'trade' | 'offer' | null;
  tradeProtectedUntil: string | null;
  transfer: OwnTransfer | null;
  csfloat: CsfloatTradeMatch[];
  coverage: TradeCoverage[];
  timeline: TradeTimelineEvent[];
  groups: TradeItemGroup[];
  groupsTruncated: boolean;
}

/** One line of a trade with the item it was, as "trades.items" answers it. */
export interface TradeLineIdentity extends TradedItem {
  accountId: string;
  lineKey: string;
  side: 'GIVE' | 'RECEIVE';
  assetId: string;
  newAssetId: string | null;
  classId: string;
  instanceId: string;
  quantity: number;
  /** 1 when Steam marked the asset as gone from the offer. */
  missing: 0 | 1;
  localId: string | null;
  holderAccountId: string | null;
  location: string | null;
  casketId: string | null;
  endReason: string | null;
  tradeProtectedUntil: string | null;
  tradableAfter: string | null;
  paintSeed: number | null;
  csfloatTradeId: string | null;
  csfloatPriceCents: number | null;
  groupKey: string;
}
