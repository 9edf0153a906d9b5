export type ListingVenue = 'STEAM' | 'CSFLOAT';

/** One listing that the latest read of its venue showed, on either venue. */
export interface ListingRow {
  accountId: string;
  venue: ListingVenue;
  listingId: string;
  hashName: string | null;
  /**
   * Steam's bucket, such as ACTIVE, or CSFloat's own word. TO_DECLINE is one of Steam's that waits for
   * the phone though it was taken off, or in other money than its price was meant in. Where Steam has
   * sent a link instead, the two that wait are CONFIRM_BY_EMAIL and TO_IGNORE_BY_EMAIL.
   */
  state: string | null;
  buyerPriceCents: number | null;
  /** What the seller gets; CSFloat does not say. */
  receiveCents: number | null;
  currency: number | null;
  /** For an item that only Steam's market has shown, the number of its listing. */
  localId: string | null;
  /** Null for what belongs to another game. */
  assetId: string | null;
  /** Empty when nobody told more of the item than its name. */
  matchKey: string;
  defIndex: number | null;
  paintIndex: number | null;
  quality: number | null;
  paintWear: number | null;
  paintSeed: number | null;
  /** Until then nobody can buy it. */
  holdUntil: string | null;
  awaitingConfirmation: 0 | 1;
  /** The item has left the account, so a buyer of this listing would wait for it in vain. */
  isItemGone: 0 | 1;
  isAuction: 0 | 1;
  /** The stall is set so, and no buyer sees the listing. */
  hiddenBy?: 'away' | 'private';
  createdAt: string | null;
  firstSeenAt: string | null;
  observedAt: string | null;
  /** Whether the read that last showed it was whole. */
  observationComplete: 0 | 1;
  lastPriceChangeAt: string | null;
  /** When the desk may change the price again. */
  nextPriceChangeAt: string | null;
  /** When Steam takes a new price again, as far as is known. */
  repriceReadyAt: string | null;
  /** Who decides about the item. */
  authority: 'HUMAN' | 'STRATEGY' | null;
  pendingPriceChange: PendingPriceChange | null;
}

/** A new price that Steam takes over once the seller has confirmed it. */
export interface PendingPriceChange {
  receiveCents: number;
  buyerCents: number;
  askedAt: string;
  confirmBy: 'phone' | 'email';
  /** Its seller has cancelled it, and it is to be declined until Steam has forgotten it. */
  isTakenBack?: true;
}

export interface ListingsSummary {
  accountIds: string[];
  /** What is listed, by venue and currency. */
  money: {
    venue: ListingVenue;
    currency: number | null;
    listings: number;
    buyerPriceCents: number;
    receiveCents: number | null;
  }[];
  /** Counted without regard to the venue and state that the filter asks for. */
  states: { venue: ListingVenue; state: string | null; listings: number }[];
  coverage: VenueCoverage[];
}

/** When a venue was last read for an account. */
export interface VenueCoverage {
  accountId: string;
  venue: ListingVenue;
  observedAt: string | null;
  complete: 0 | 1;
}
