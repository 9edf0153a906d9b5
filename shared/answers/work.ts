export type WorkAuthority = 'HUMAN' | 'STRATEGY';

/** The word a window shows for a part of a command. */
export type WorkState =
  | 'COMPLETE'
  | 'FAILED'
  | 'STOPPED'
  | 'REJECTED'
  | 'SOLD'
  | 'BLOCKED'
  | 'QUEUED'
  | 'RUNNING'
  | 'RETRYING'
  | 'RETRIEVING'
  | 'AWAITING_OBSERVATION'
  | 'AWAITING_VENUE'
  | 'AWAITING_CONFIRMATION'
  | 'WITHDRAWING'
  | 'AWAITING_ENDING'
  | 'AWAITING_VERIFICATION'
  | 'AWAITING_BUYER'
  | 'AWAITING_CANCEL'
  | 'AWAITING_DELIVERY'
  | 'ESCROW'
  | 'ACTIVE';

/**
 * Why something is sent again, or not yet: the listing took a new price too lately, the venue is
 * proven not to have taken the change, it asked for patience, it put off this change, CSFloat does not
 * show the item yet, or Steam takes no more listings until some are confirmed.
 */
type RetryCause =
  'cooldown' | 'not-applied' | 'rate-limit' | 'put-off' | 'inventory-lag' | 'phone-limit';

/** Why a CSFloat listing failed; the window knows it by these very words and tells the trader. */
export const VISIBILITY_TIMEOUT_REASON =
  'CSFloat did not show the item in its inventory in time; it stays in main inventory';

/** Why a CSFloat listing is tried again later; the list of open work knows it by these very words. */
export const AWAIT_VENUE_REASON = 'Waiting for CSFloat to show the item in its inventory';

/** Why Steam turned a change away at its front door; the list of open work knows it by these very words. */
export const STEAM_RESTS = 'Steam asked this computer to wait';

/** Why a change failed that its trader replaced; the list of open work knows it by these very words. */
export const SUPERSEDED_REASON = 'Superseded by a later request';

/**
 * Why a sold item is not sent any more, and what is said after it while its buyer could still accept an
 * offer; the list of open work knows both by these very words.
 */
export const BUYER_LEAVES_REASON = 'The buyer has asked CSFloat to cancel this sale';
export const OFFER_LEAVES_REASON = 'the Steam offer is being cancelled';

/** "work.open" answers no more rows. */
export const OPEN_WORK_LIMIT = 1000;

/** One item of a command, or one target of a command that is about no items. */
export interface OpenWorkRow {
  accountId: string;
  commandId: string;
  commandKind: string;
  commandState: string;
  authority: WorkAuthority;
  submittedAt: string;
  memberId: string;
  memberState: WorkState;
  waitDeadline: string | null;
  quantity: number;
  localId: string | null;
  stackKey: string | null;
  defIndex: number;
  quality: number;
  paintIndex: number | null;
  paintWear: number | null;
  destinationCasketId: string | null;
  priceReceiveCents: number | null;
  /** What a price on Steam was meant in. The wallet may have another currency since. */
  currency: number | null;
  /** The change at the venue that carries the work. */
  actionKind: string | null;
  actionState: string | null;
  updatedAt: string;
  reason: string | null;
  /** Empty when the record does not know the item. */
  matchKey: string;
  hashName: string | null;
  /** When it is sent again, or when the venue's wait ends. */
  retryAt: string | null;
  attempt: number | null;
  attemptLimit: number | null;
  /** Until then CSFloat's inventory is not read, for want of daily reads. */
  readsPausedUntil: string | null;
  retryCause: RetryCause | null;
  /** A stop would keep it, or what comes behind it, from being done. An engine host may not tell. */
  canStop?: 0 | 1;
  /** So many changes of all accounts go to Steam's sites before this one. Absent where it waits for no turn. */
  ahead?: number;
  /** Steam has sent the link that confirms it by e-mail, and does not ask the phone. */
  confirmBy?: 'email' | null;
}

/** How far a command has come, counted in units. */
export interface CommandTally {
  commandId: string;
  total: number;
  confirmed: number;
  open: number;
  failed: number;
  stopped: number;
  sold: number;
  /** Taken out of storage for what was then stopped, or failed. */
  leftOut: number;
}

export interface OpenWork {
  rows: OpenWorkRow[];
  /** Of the commands that more can be told of than by their rows. An older engine host has none. */
  tallies?: CommandTally[];
}

export interface CommandMemberPageRow {
  accountId: string;
  memberId: string;
  state: string;
  quantity: number;
  actionId: string | null;
}

/** Up to where facts were read. */
export interface FactsCursor {
  at: string;
  id: string;
}

/** The events that a person should hear of. */
export const factKinds = [
  'trade-reversed',
  'csfloat-sale-unpaid',
  'csfloat-sale-lost',
  'csfloat-purchase-lost',
  'csfloat-purchase-reversed',
  'csfloat-order-fill',
  'BUY_ORDER_FILL',
] as const;

export interface Fact {
  id: string;
  kind: (typeof factKinds)[number];
  at: string;
  payload: Record<string, unknown>;
}

export interface FactsAnswer {
  accountId: string;
  rows: Fact[];
  cursor: FactsCursor | null;
  more: boolean;
}

/** One thing that goes on only once the person has confirmed it to Steam, or sent it to its buyer. */
export interface WaitingRow {
  kind: 'SELL_LISTING' | 'TRADE_OFFER' | 'BUY_ORDER' | 'LISTING_PRICE_CHANGE' | 'CSFLOAT_SALE';
  /** What is to be done about it. Confirmed, some would do what nobody wants any more. */
  wants: 'confirm' | 'decline' | 'accept' | 'send';
  accountId: string;
  /** The listing, the offer, or the confirmation of the buy order. */
  id: string;
  hashName: string | null;
  localId: string | null;
  /** Empty when the record does not know the item. */
  matchKey: string;
  defIndex: number | null;
  paintIndex: number | null;
  quality: number | null;
  paintWear: number | null;
  paintSeed: number | null;
  buyerPriceCents: number | null;
  receiveCents: number | null;
  currency: number | null;
  /** The prices that a price change would replace. */
  currentBuyerPriceCents: number | null;
  currentReceiveCents: number | null;
  confirmBy: 'phone' | 'email' | null;
  /** The SteamID64 of a trade's other party. */
  counterparty: string | null;
  /** From then on CSFloat cancels the sale that this is for, and blames its seller. */
  saleFailsAt: string | null;
  items: number;
  distinctItems: number;
  waitingSince: string | null;
  expiresAt: string | null;
  observedAt: string | null;
  observationComplete: 0 | 1;
  commandId: string | null;
  authority: WorkAuthority | null;
  actionId: string | null;
  /** How far the desk itself came with confirming. */
  confirmation: {
    state: string;
    presses: number;
    lastPressedAt: string | null;
    reason: string | null;
  } | null;
}

export interface WaitingAnswer {
  kind: 'page';
  rows: WaitingRow[];
  /** How many things wait on each account, where there may be more than rows. */
  totals?: { accountId: string; things: number }[];
  coverage: {
    accountId: string;
    surface: 'steam-market' | 'steam-trade-offers';
    observedAt: string | null;
    complete: 0 | 1;
  }[];
}

/** A change that is ready to be sent, with its terms. */
export interface PlannedAction {
  actionId: string;
  kind: string;
  targetId: string;
  desiredVersion: number;
  resourceKey: string;
  params: unknown;
}

/** A goal that the venue's state contradicts, and what a person can answer to it. */
export interface GoalConflict {
  id: string;
  targetId: string;
  reason: string;
  blockedUntil: string | null;
  suspendedAt: string | null;
  resolutions: readonly ['resume', 'adopt'];
}
