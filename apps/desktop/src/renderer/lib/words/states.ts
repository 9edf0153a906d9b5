import type { LockKind } from '#shared/item-locks.ts';
import type { GlyphName } from '../../kit/icon.tsx';
import { formatDateTime } from '../time/format.ts';
import { humanize } from './text.ts';

export type StateTone = 'positive' | 'negative' | 'quiet' | 'neutral' | 'accent' | 'warn';

/** How one state reads everywhere in the window. */
export interface LabelEntry {
  label: string;
  tone?: StateTone;
  icon?: GlyphName;
}

type LabelTable = Readonly<Record<string, LabelEntry>>;

export const LOCATION = {
  MAIN: { label: 'In inventory', tone: 'neutral', icon: 'package' },
  CASKET: { label: 'In storage', tone: 'quiet', icon: 'archive' },
  MISSING: { label: 'Missing', tone: 'warn', icon: 'alert-circle' },
} satisfies LabelTable;

/** Why the catalogue could not name a row. */
export const UNRESOLVED_REASON: Readonly<Record<string, string>> = {
  'not-in-revision': 'Not in the current catalogue. It may be newer than the last update.',
  'never-fetched': 'The catalogue has not been downloaded yet',
  'lookup-failed': 'The catalogue could not be reached for this item',
  'no-identity': 'Steam named no item for this line, and no walk matched it to one',
};

export const LISTING_STATUS = {
  ACTIVE: { label: 'Live', tone: 'positive', icon: 'check-circle' },
  ON_HOLD: { label: 'On hold', tone: 'quiet', icon: 'clock' },
  PENDING_CONFIRMATION: { label: 'Confirm on phone', tone: 'accent', icon: 'smartphone' },
  CONFIRM_BY_EMAIL: { label: 'Confirm by e-mail', tone: 'accent', icon: 'mail' },
  TO_DECLINE: { label: 'Decline on phone', tone: 'warn', icon: 'smartphone' },
  TO_IGNORE_BY_EMAIL: { label: 'Ignore the e-mail', tone: 'warn', icon: 'mail' },
  ABSENT: { label: 'Gone', tone: 'quiet', icon: 'x-circle' },
} satisfies LabelTable;

export const STEAM_PRICE_CHANGE = {
  short: 'Lowering needs confirming',
  text: 'The price changes on the same listing. A higher price applies at once. A lower price waits for you to confirm it, in the Steam Mobile app or with a link Steam e-mails you, and the listing stays at its current price until then. Steam allows one price change every 5 minutes per listing.',
};

export const STEAM_PRICE_CHANGE_HELD =
  'Steam allows one price change per listing every 5 minutes. A change sent now is held, and sent when the wait ends.';

/** Listings and buy orders, on Steam and on CSFloat. */
export const ORDER_STATE = {
  SUBMITTED: { label: 'Sent, not yet seen', tone: 'accent', icon: 'upload' },
  OPEN: { label: 'Open', tone: 'positive', icon: 'circle-dot' },
  OPEN_UNTRANSACTABLE: { label: 'Open, cannot transact', tone: 'warn', icon: 'alert-circle' },
  PENDING_EXTERNAL: { label: 'Waiting on the venue', tone: 'accent', icon: 'hourglass' },
  UNEXPLAINED: { label: 'Unexplained', tone: 'warn', icon: 'alert-triangle' },
  QUARANTINED: { label: 'Quarantined', tone: 'warn', icon: 'ban' },
  ENDED_FILLED: { label: 'Sold', tone: 'positive', icon: 'coins' },
  ENDED_CANCELLED_BY_US: { label: 'Cancelled here', tone: 'quiet', icon: 'x-circle' },
  ENDED_CANCELLED_EXTERNALLY: { label: 'Cancelled at the venue', tone: 'quiet', icon: 'x-circle' },
  ENDED_LAPSED: { label: 'Never confirmed', tone: 'quiet', icon: 'x-circle' },
  ENDED_EXPIRED: { label: 'Expired', tone: 'quiet', icon: 'x-circle' },
  ENDED_VOIDED_BY_VENUE: { label: 'Voided by the venue', tone: 'warn', icon: 'ban' },
  ENDED_LOST: { label: 'Lost', tone: 'warn', icon: 'alert-triangle' },
  ENDED_NOT_APPLIED: { label: 'Never placed', tone: 'quiet', icon: 'x-circle' },
} satisfies LabelTable;

/** Steam numbers the events of its market history. */
export const HISTORY_EVENT: Readonly<Record<number, LabelEntry>> = {
  1: { label: 'Listing created', tone: 'neutral', icon: 'tag' },
  2: { label: 'Listing cancelled', tone: 'quiet', icon: 'x-circle' },
  3: { label: 'Sold', tone: 'positive', icon: 'coins' },
  4: { label: 'Purchased', tone: 'accent', icon: 'shopping-cart' },
};

export const ORDER_SIDE = { SELL: 'Sell listing', BUY: 'Buy order' };

export const TRADE_STATUS = {
  ACTIVE: { label: 'Active', tone: 'accent', icon: 'hourglass' },
  ACCEPTED: { label: 'Accepted', tone: 'positive', icon: 'check-circle' },
  COUNTERED: { label: 'Countered', tone: 'neutral', icon: 'arrow-left-right' },
  ESCROW: { label: 'In escrow', tone: 'accent', icon: 'lock' },
  COMPLETE: { label: 'Complete', tone: 'positive', icon: 'check-circle' },
  PENDING: { label: 'Pending', tone: 'accent', icon: 'hourglass' },
  PENDING_CONFIRMATION: { label: 'To be confirmed', tone: 'accent', icon: 'hourglass' },
  CANCELLED: { label: 'Cancelled', tone: 'quiet', icon: 'x-circle' },
  CANCELLED_BY_SECOND_FACTOR: { label: 'Never confirmed', tone: 'quiet', icon: 'x-circle' },
  DECLINED: { label: 'Declined', tone: 'quiet', icon: 'ban' },
  EXPIRED: { label: 'Expired', tone: 'quiet', icon: 'clock' },
  INVALID: { label: 'Invalid', tone: 'warn', icon: 'alert-circle' },
  INVALID_ITEMS: { label: 'Items changed', tone: 'warn', icon: 'alert-circle' },
  FAILED: { label: 'Failed', tone: 'negative', icon: 'x-circle' },
  ROLLED_BACK: { label: 'Rolled back', tone: 'negative', icon: 'undo' },
  REVERSED: { label: 'Reversed', tone: 'negative', icon: 'undo' },
  UNKNOWN: { label: 'Unknown', tone: 'warn', icon: 'alert-circle' },
} satisfies LabelTable;

export const LEDGER_KIND = {
  MARKET_SALE: { label: 'Market sale', tone: 'positive', icon: 'coins' },
  BUY_ORDER_FILL: { label: 'Buy order filled', tone: 'accent', icon: 'shopping-cart' },
  EXTERNAL_PURCHASE: { label: 'Purchase', tone: 'neutral', icon: 'shopping-cart' },
  TRADE_RECEIPT: { label: 'Received in trade', tone: 'neutral', icon: 'arrow-down-left' },
  TRADE_DISPOSAL: { label: 'Sent in trade', tone: 'neutral', icon: 'arrow-up-right' },
  UNEXPLAINED_MOVEMENT: { label: 'Unexplained movement', tone: 'warn', icon: 'alert-triangle' },
  CORRECTION: { label: 'Correction', tone: 'quiet', icon: 'undo' },
} satisfies LabelTable;

export const COMMAND_KIND = {
  STORE: { label: 'Store', icon: 'archive', progressive: 'Storing' },
  RETRIEVE: { label: 'Retrieve', icon: 'download', progressive: 'Retrieving' },
  TRANSFER: { label: 'Transfer', icon: 'send', progressive: 'Transferring' },
  LIST: { label: 'List for sale', icon: 'tag', progressive: 'Listing' },
  REPRICE: { label: 'Reprice', icon: 'pencil', progressive: 'Repricing' },
  DELIST_TO_STORE: { label: 'Delist to storage', icon: 'undo', progressive: 'Delisting' },
};

/** Lower case: CSFloat's own words for listings and sales. Upper case: our operations there. */
export const CSFLOAT_STATE = {
  inventory: { label: 'Available', tone: 'neutral', icon: 'package' },
  listed: { label: 'Listed', tone: 'positive', icon: 'tag' },
  sold: { label: 'Sold', tone: 'positive', icon: 'coins' },
  delisted: { label: 'Delisted', tone: 'quiet', icon: 'x-circle' },
  cancelled: { label: 'Cancelled', tone: 'quiet', icon: 'x-circle' },
  queued: { label: 'Queued', tone: 'accent', icon: 'hourglass' },
  pending: { label: 'Awaiting delivery', tone: 'accent', icon: 'send' },
  verified: { label: 'Delivered', tone: 'positive', icon: 'check-circle' },
  failed: { label: 'Failed', tone: 'negative', icon: 'x-circle' },
  // The buyer already had the item: Steam reversed the trade and CSFloat refunded the buyer.
  reversed: { label: 'Reversed', tone: 'negative', icon: 'undo' },
  QUEUED: { label: 'Queued', tone: 'accent', icon: 'hourglass' },
  RUNNING: { label: 'In progress', tone: 'accent', icon: 'loader' },
  AWAITING_OBSERVATION: { label: 'Awaiting observation', tone: 'accent', icon: 'eye' },
  DONE: { label: 'Done', tone: 'positive', icon: 'check-circle' },
  FAILED: { label: 'Failed', tone: 'negative', icon: 'x-circle' },
  CANCELLED: { label: 'Cancelled', tone: 'quiet', icon: 'x-circle' },
} satisfies LabelTable;

/** The words for a state; a code that no table knows is shown readable, not hidden. */
export function stateLabel(table: LabelTable, code: string | null | undefined): LabelEntry {
  if (!code) return { label: 'Unknown', tone: 'quiet' };
  return Object.hasOwn(table, code) && table[code]
    ? table[code]
    : { label: humanize(code), tone: 'neutral' };
}

export function locationLabel(location: string): LabelEntry {
  return stateLabel(LOCATION, location);
}

const LOCK: Record<LockKind, string> = {
  market: 'Market-locked',
  trade: 'Trade-protected',
};

export function lockLabel(kind: LockKind, until: string): string {
  return `${LOCK[kind]} until ${formatDateTime(until)}`;
}

/** Tones of a connection summary, in rising order of worry. */
const SEVERITY = { live: 0, partial: 1, blocked: 2, offline: 3 } as const;

type ConnectionTone = keyof typeof SEVERITY;

export function worstTone(summaries: readonly { tone: ConnectionTone }[]): ConnectionTone {
  return summaries.reduce<ConnectionTone>(
    (worst, { tone }) => (SEVERITY[tone] > SEVERITY[worst] ? tone : worst),
    'live',
  );
}
