import type { ListingVenue, VenueCoverage } from './listings.ts';

/** One thing that a CSFloat buy order asks of the units it takes. */
export type OrderConstraint =
  | { kind: 'float'; min: number | null; max: number | null }
  | { kind: 'pattern'; seeds: number[] }
  | { kind: 'stickers'; stickers: { stickerId: number; slot: number | null }[] }
  | { kind: 'charms'; charms: { charmId: number }[] }
  | { kind: 'charm-pattern'; min: number | null; max: number | null }
  | { kind: 'unrecognised'; key: string; value: string };

/** One buy order on either venue. */
export interface BookRow {
  accountId: string;
  venue: ListingVenue;
  buyOrderId: string;
  hashName: string | null;
  /** The most paid for one unit. */
  priceCents: number | null;
  quantity: number;
  /** Units bought so far, under two names. */
  purchased: number | null;
  filled: number | null;
  quantityRemaining: number | null;
  /** What the order may still cost. */
  openCents: number | null;
  /** The command that placed it. */
  commandId: string | null;
  state: string;
  endedAt: string | null;
  currency: number | null;
  /** Since when a cancel is under way. */
  cancelSentAt: string | null;
  cancelFailure: string | null;
  /** What the order asks of a unit, in one line, and part by part. */
  constraints: string | null;
  filters: OrderConstraint[] | null;
  /** Whether an edit can keep all that the order asks for. */
  editable: boolean;
  editPending: {
    sentAt: string;
    priceCents: number;
    quantity: number;
    /** Null when the edit leaves them as they are. */
    filters: OrderConstraint[] | null;
  } | null;
  editFailure: string | null;
  firstSeenAt: string | null;
  observedAt: string | null;
  observationComplete: 0 | 1;
}

export interface BuyOrdersBook {
  kind: 'book';
  rows: BookRow[];
  /** How many orders stand, those beyond `rows` among them. */
  total: number;
  money: { venue: ListingVenue; currency: number | null; orders: number; openCents: number }[];
  coverage: VenueCoverage[];
  balances: {
    accountId: string;
    venue: 'CSFLOAT';
    availableCents: number | null;
    observedAt: string | null;
  }[];
}
