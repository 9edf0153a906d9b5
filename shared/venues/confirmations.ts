import type { MutationAnswer } from './mutation.ts';

/** One line of the confirmations in the Steam mobile app. */
export interface ConfirmationTarget {
  kind: 'SELL_LISTING' | 'TRADE_OFFER' | 'LISTING_PRICE_CHANGE' | 'BUY_ORDER';
  /** The listing's id or the offer's; a buy order's confirmation has an id of its own. */
  id: string;
}

export type PressAnswer =
  | { kind: 'throttled'; retryAfterMs: number }
  /** By the target's id. */
  | { kind: 'pressed'; outcomes: ReadonlyMap<string, MutationAnswer> };
