import type { CsfloatPastRestriction } from '../venues/csfloat.ts';
import type { RefusedMember } from './commands.ts';

export type MarketplaceConnectionStatus =
  | 'NOT_CONNECTED'
  | 'CONNECTED'
  | 'CHECKING'
  | 'INVALID_KEY'
  | 'RESTRICTED'
  | 'THROTTLED'
  | 'UNAVAILABLE'
  | 'DISCONNECTED';

/** "stale": it has run out since CSFloat was last read. */
export interface CsfloatRestriction {
  kind: 'suspended';
  until: string;
  state: 'ended' | 'stale' | 'suspended';
}

/** How an account stands with CSFloat, as "marketplace.status" answers it. */
export interface MarketplaceStatus {
  venue: 'csfloat';
  status: MarketplaceConnectionStatus;
  remoteSteamId: string | null;
  /** Counts the keys this account was connected and disconnected with. */
  generation: number;
  checkedAt: string | null;
  reason: string | null;
  availableCents: number | null;
  pendingCents: number | null;
  flags: Record<string, unknown>;
  observedAt: string | null;
  restriction: CsfloatRestriction | null;
  stall: { away: boolean | null; public: boolean | null };
  /** What is sold there and still to be delivered, by name: without a key, those sales lapse. */
  openSales?: string[];
  standing: {
    standing: string;
    penaltyProgress: number | null;
    recentRestrictions: CsfloatPastRestriction[];
    observedAt: string;
  } | null;
}

/** What came of a key that a person gave. Only "connected" has changed anything. */
export type MarketplaceConnectResult =
  | { kind: 'connected'; remoteSteamId: string; generation: number }
  | { kind: 'identity-mismatch'; remoteSteamId: string; expectedSteamId: string }
  | { kind: 'rejected' | 'unavailable'; reason: string };

/** A change on CSFloat as it stood when it was admitted. */
export interface CsfloatHop {
  id: string;
  accountId: string;
  state: string;
  /** Its item was left out of a request that went on for others. An older engine host does not say. */
  refused?: RefusedMember;
}

/** The deliveries that were made or found, and the sales for which there is none. */
export interface CsfloatDeliveries {
  queued: string[];
  refused: { tradeId: string; reason: string }[];
}

export type CsfloatDeliveryState =
  | 'DONE'
  | 'CANCELLED'
  | 'BLOCKED'
  | 'QUEUED'
  | 'RUNNING'
  | 'RETRYING'
  | 'AWAITING_CONFIRMATION'
  | 'AWAITING_VERIFICATION'
  | 'AWAITING_BUYER'
  | 'AWAITING_OBSERVATION';

/** Where the delivery of one CSFloat sale stands. */
export interface CsfloatDeliveryView {
  /** The command that delivers it. */
  id: string;
  account_id: string;
  trade_id: string | null;
  listing_id: string | null;
  local_id: string | null;
  asset_id: string | null;
  /** The Steam offer that carries the item. */
  offer_id: string | null;
  action_id: string | null;
  updated_at: string;
  state: CsfloatDeliveryState;
  error: string | null;
}

export type CsfloatBook = 'inventory' | 'listings' | 'sales' | 'operations';

/** One row of any book; a book leaves null what its rows do not have. */
export interface CsfloatBookRow {
  id: string;
  name: string;
  localId: string | null;
  /** CSFloat's own word for it, or the state of our operation. */
  state: string;
  priceCents: number | null;
  observedAt: string;
  deadlineAt: string | null;
  offerId: string | null;
  tradable: boolean;
  reason: string | null;
  /** Of a refunded sale. "reversed": Steam returned the item. "unpaid": the buyer has it. */
  ending: 'reversed' | 'unpaid' | null;
}

export interface CsfloatPage {
  accountId: string;
  book: CsfloatBook;
  rows: CsfloatBookRow[];
  /** CSFloat or Steam was read since the first page: begin again. */
  stalePage: boolean;
  nextCursor: string | null;
}

export interface CsfloatOverview {
  accountId: string;
  policy: { preventDuplicates: boolean; version: number };
  observations: {
    surface: string;
    observedAt: string | null;
    complete: boolean;
    reason: string | null;
  }[];
  conflicts: { reason: string; observedAt: string }[];
}

export interface CsfloatEligibility {
  localId: string;
  /** "absent": CSFloat does not hold the item. "unknown": it was never asked. */
  state: 'eligible' | 'ineligible' | 'absent' | 'unknown';
  reason: string | null;
}
