/** How far one account's part of a transfer has come. */
type TransferPageState =
  | 'DONE'
  | 'ENDED'
  | 'FAILED'
  | 'RETRIEVING'
  | 'READY'
  | 'NEEDS_CONFIRMATION'
  | 'ESCROW'
  | 'AWAITING_DELIVERY'
  | 'ACTIVE'
  | 'AWAITING_OBSERVATION';

export interface TransferRow {
  /** The account that gives. */
  accountId: string;
  destinationAccountId: string;
  commandId: string;
  offerId: string | null;
  state: TransferPageState;
  reason: string | null;
  occurredAt: string;
  quantity: number;
  needsConfirmation: 0 | 1;
  complete: 0 | 1;
}

/** One event of the Steam market history. */
export interface HistoryRow {
  accountId: string;
  sourceKey: string;
  listingId: string | null;
  occurredAt: string;
  eventType: number;
  hashName: string | null;
  /** Null as long as no evidence gave it. */
  amountCents: number | null;
  currency: number | null;
}

/** When a sold or bought listing went live, as Steam's other history tells it. */
export interface HistoryTimeRow {
  accountId: string;
  sourceKey: string;
  listingId: string;
  eventType: 3 | 4;
  occurredAt: string;
  listedAt: string | null;
  hashName: string | null;
  amountCents: number | null;
  currency: number | null;
  observationId: number;
  /** What the market history says of the same event. */
  historyTime: 'absent' | 'agrees' | 'differs';
  /** 1 when two reads of Steam contradict each other here. */
  quarantined: 0 | 1;
  conflictObservationId: number | null;
  conflictOccurredAt: string | null;
  conflictListedAt: string | null;
}

export interface OrderRow {
  accountId: string;
  orderId: string;
  /** The venue's own number; null until it is known. An older engine host leaves it out. */
  venueOrderId?: string | null;
  venue: 'steam' | 'csfloat';
  state: string;
  side: 'SELL' | 'BUY';
  hashName: string | null;
  openedAt: string;
  priceCents: number | null;
  currency: number | null;
}

/** An offer and the trade it became are two rows here. */
export interface TradeRecordRow {
  accountId: string;
  kind: 'trade' | 'offer';
  rowId: string;
  offerId: string | null;
  counterparty: string;
  status: string;
  occurredAt: string;
  settledAt: string | null;
  lines: number;
}

export interface LedgerPageRow {
  accountId: string;
  sourceKey: string;
  kind: string;
  occurredAt: string;
  quantity: number;
  amountCents: number | null;
  feeCents: number | null;
  currency: number | null;
  amountBasis: 'EVIDENCED' | 'UNKNOWN';
  orderId: string | null;
  tradeId: string | null;
  listingId: string | null;
  correctsSourceKey: string | null;
}

export interface ActivityRow {
  accountId: string;
  id: string;
  kind: string;
  at: string;
}

export interface HistoryCoverage {
  accountId: string;
  surface: 'steam-market-history' | 'steam-trade-history';
  observedAt: string | null;
  complete: 0 | 1;
  error: string | null;
  /** How many events the record holds. */
  covered: number;
  total: number | null;
  remaining: number | null;
  /** Why reading further back ended for good. */
  stopped: string | null;
}

export interface TradeRecordLine {
  side: 'GIVE' | 'RECEIVE';
  assetId: string;
  newAssetId: string | null;
  quantity: number;
  marketHashName: string | null;
}

export type TradeRecordDetail =
  | {
      kind: 'trade';
      accountId: string;
      tradeId: string;
      offerId: string | null;
      counterparty: string;
      status: string;
      initiatedAt: string;
      settledAt: string | null;
      lines: TradeRecordLine[];
    }
  | {
      kind: 'offer';
      accountId: string;
      offerId: string;
      tradeId: string | null;
      counterparty: string;
      direction: 'SENT' | 'RECEIVED';
      status: string;
      createdAt: string;
      updatedAt: string;
      escrowUntil: string | null;
      lines: TradeRecordLine[];
    };

/** What "…detail" answers for each domain. Most rows keep the names that the record gives them. */
export interface RecordDetails {
  trades: TradeRecordDetail;
  ledger: LedgerPageRow;
  inventory: {
    local_id: string;
    account_id: string;
    def_index: number;
    paint_index: number | null;
    paint_wear: number | null;
    paint_seed: number | null;
    quality: number;
    location: string;
    casket_id: string | null;
    tradable_after: string | null;
    trade_protected_until: string | null;
  };
  orders: {
    account_id: string;
    order_id: string;
    venue: string;
    side: string;
    state: string;
    confidence: string;
    opened_at: string;
    price_cents: number | null;
    currency: number | null;
    local_id: string | null;
    asset_id: string | null;
    hash_name: string | null;
    venue_order_id: string | null;
    action_id: string | null;
    ended_at: string | null;
    end_reason: string | null;
  };
  history: {
    account_id: string;
    event_id: string;
    listing_id: string | null;
    purchase_id: string | null;
    event_type: number;
    occurred_at: string;
    hash_name: string | null;
    observation_id: number;
  };
  activity: { account_id: string; id: string; kind: string; at: string };
}
