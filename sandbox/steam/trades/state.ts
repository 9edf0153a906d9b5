import type { SteamItem } from '../items.ts';

/** All that the simulated Steam knows of trades. Plain data, so that it outlives a restart. */
export interface TradesState {
  lastId: number;
  /** For how long a traded item cannot go on, and its trade may be reversed. */
  protectionDays: number;
  /** Has all trades treat their items' ids alike. Else one does this, the next one that. */
  assetIds?: AssetIds;
  /** By SteamID64, strangers too. A trader gets an entry when Steam first hears of them. */
  traders: Record<string, Trader>;
  /** The oldest first; so too the trades. */
  offers: Offer[];
  trades: Trade[];
}

export interface Trader {
  /** What the trader's link carries. */
  token: string;
  /** For how long Steam holds what this trader gives. */
  holdSeconds: number;
  /** The phone is asked before an item is given away. */
  confirms: boolean;
}

export const OFFER = {
  active: 2,
  accepted: 3,
  countered: 4,
  expired: 5,
  cancelled: 6,
  declined: 7,
  invalidItems: 8,
  toConfirm: 9,
  cancelledOnPhone: 10,
  escrow: 11,
} as const;

export const TRADE = { complete: 3, escrow: 10, rolledBack: 11, reversed: 12 } as const;

/** What lies in another game, or in no inventory at all, as Steam tells it. The world keeps none of it. */
export interface OtherGood {
  appid: number;
  contextid: string;
  assetid?: string;
  /** Names a game's money, which has no `assetid`. */
  currencyid?: string;
  amount?: string;
  /** Games name their items as they like, and Steam does not describe all. */
  name?: string;
}

/** One of each kind that anybody may put into an offer. */
export const OTHER_GOODS: readonly OtherGood[] = [
  { appid: 99_900, contextid: '1', currencyid: '1', amount: '500', name: 'Gold' },
  {
    appid: 440,
    contextid: '2',
    assetid: '16101000001',
    amount: '1',
    name: '★ Karambit | Doppler (Factory New)',
  },
  { appid: 730, contextid: '0', assetid: '0' },
];

/**
 * What a traded item's id does: it takes a new one, which the history tells of older trades only, or keeps
 * the one it has. Which of the last two it does nowadays nobody has recorded.
 */
export const ASSET_IDS = ['new', 'kept', 'told'] as const;
export type AssetIds = (typeof ASSET_IDS)[number];

/** The two sides of an offer or a trade, by SteamID64, and their items as they were when offered. */
export interface Exchange {
  senderId: string;
  recipientId: string;
  senderGives: SteamItem[];
  recipientGives: SteamItem[];
  /** What its sender gives besides. */
  senderAdds?: readonly OtherGood[];
}

export interface Offer extends Exchange {
  id: string;
  message: string;
  state: (typeof OFFER)[keyof typeof OFFER];
  /** The recipient never learns of an offer that its sender did not confirm. */
  isDelivered: boolean;
  /** The recipient has accepted, but not yet on the phone. */
  awaitsRecipient: boolean;
  createdMs: number;
  updatedMs: number;
  tradeId: string | null;
}

export interface Trade extends Exchange {
  id: string;
  status: (typeof TRADE)[keyof typeof TRADE];
  initiatedMs: number;
  modifiedMs: number | null;
  escrowEndMs: number | null;
  settlesMs: number | null;
  assetIds: AssetIds;
  /** The id that each item has on the other side, by the one it had. */
  newIds: Record<string, string>;
  /** The trade that this one takes back. */
  undoes?: string;
}

export const emptyTrades = (): TradesState => ({
  lastId: 0,
  protectionDays: 7,
  traders: {},
  offers: [],
  trades: [],
});

export function isLive({ state }: Offer): boolean {
  return state === OFFER.active || state === OFFER.toConfirm;
}

/** Every item of an exchange, with who gives it and who gets it. */
export function movesOf({ senderId, recipientId, senderGives, recipientGives }: Exchange) {
  return [
    ...senderGives.map((item) => ({ item, fromId: senderId, toId: recipientId })),
    ...recipientGives.map((item) => ({ item, fromId: recipientId, toId: senderId })),
  ];
}
