import { currencyById } from '#shared/money/currencies.ts';
import type { SteamItem } from '../items.ts';

/** All that the simulated market knows. Plain data, so that it outlives a restart. */
export interface MarketState {
  lastId: number;
  /** By account name. An account gets its entry when the market first hears of it. */
  accounts: Record<string, MarketAccount>;
}

export interface MarketAccount {
  wallet: Wallet;
  /** What Steam wants confirmed before it takes effect. */
  confirms: {
    listings: boolean;
    lowerPrices: 'phone' | 'email' | null;
    buyOrders: boolean;
  };
  /** So many listings may wait for the phone. */
  mostToConfirm: number;
  /** How often it has asked for a change of that kind; now and then Steam puts one off. */
  asked: { sales: number; prices: number };
  /** Steam's number for why it changes no price of a listing, where it does not. */
  pricesRefused?: number;
  /** On a good day Steam puts nothing off, and its history tells everything at once. */
  isGoodDay: boolean;
  /**
   * What is for sale leaves the inventory, and returns with a new id. Sources differ about it, so an
   * account has one rule or the other.
   */
  keepsItems: boolean;
  /** When Steam is unwell, what was taken off the market comes back only after hours. */
  returnsAfterMs: number;
  /** So long Steam takes it for a visitor, to whom it shows no listings, and calls that a success. */
  isVisitorUntilMs: number;
  /** The older market page has the wallet in a variable, the newer in the data of a query. */
  walletPage: 'variable' | 'query';
  /** QueryMyHistory refuses pages that start here or deeper. */
  historyQueryDepth: number | null;
  /** Every listing it ever had, the oldest first; so too the other lists. */
  listings: Listing[];
  buyOrders: BuyOrder[];
  buyRequests: BuyRequest[];
  history: HistoryEvent[];
}

interface Wallet {
  balanceCents: number;
  delayedBalanceCents: number;
  maxBalanceCents: number;
  currency: number;
  /** Null where Steam's pages do not name one. */
  marketMinimumCents: number | null;
}

const stepCentsOf = (currency: number) => (currencyById(currency)?.wholeUnits ? 100 : 1);

/** An amount in other money. One rate is as good as another: here a step is worth a step. */
export function exchanged(cents: number, from: number, to: number): number {
  return (cents / stepCentsOf(from)) * stepCentsOf(to);
}

/** A wallet that knows no fractions has its prices in whole units, and no least price below one. */
export function priceStepsOf({ currency, marketMinimumCents }: Wallet) {
  const stepCents = stepCentsOf(currency);
  return { stepCents, leastCents: Math.max(marketMinimumCents ?? 1, stepCents) };
}

export interface Listing {
  id: string;
  /** Told only of what belongs to another game. */
  appId?: number;
  assetId: string;
  hashName: string;
  state: 'to-confirm' | 'on-hold' | 'active' | 'sold' | 'cancelled' | 'declined';
  /** What the seller receives. */
  priceCents: number;
  feeCents: number;
  /** Of the wallet when it was made, whatever the wallet has become since. */
  currency: number;
  createdMs: number;
  /** It lasts only while the item lies in the inventory. False for an item the game never showed. */
  needsItem: boolean;
  /** The item itself, where the market keeps it for as long as it is for sale. */
  kept?: SteamItem;
  /** A lower price that waits for its confirmation. */
  pendingPriceCents: number | null;
  /** No other price is taken before this moment. */
  cooldownUntilMs: number;
}

export interface BuyTerms {
  hashName: string;
  /** The most that one unit may cost. */
  priceCents: number;
  quantity: number;
}

export interface BuyOrder extends BuyTerms {
  id: string;
  active: boolean;
  currency: number;
  createdMs: number;
  purchases: { listingId: string; assetId: string; priceCents: number; feeCents: number }[];
}

/** A buy order that Steam asked to confirm. It stands once it is confirmed and posted again. */
export interface BuyRequest extends BuyTerms {
  confirmationId: string;
  askedMs: number;
  state: 'waiting' | 'confirmed' | 'declined' | 'placed';
}

export const EVENT = { listed: 1, cancelled: 2, sold: 3, bought: 4 } as const;

/** A price as one side of a sale has it in its own wallet. */
export interface Price {
  currency: number;
  /** What the seller receives. */
  cents: number;
  feeCents: number;
}

export interface HistoryEvent {
  type: (typeof EVENT)[keyof typeof EVENT];
  atMs: number;
  /** From when on Steam's pages show it, where that is later. */
  toldMs?: number;
  listingId: string;
  assetId: string;
  hashName: string;
  /** When the listing went live, where Steam remembers it. */
  listedMs: number | null;
  /** In the seller's currency. */
  asked: Price;
  /** In the buyer's currency; null where nothing was sold. */
  paid: Price | null;
  /** What the seller got, where that is not what was asked. */
  receivedCents?: number;
  /** Steam has undone the sale. */
  isTakenBack?: true;
}

/** What waits on the phone, or in the mail, of an account's owner. */
export interface MarketConfirmation {
  kind: 'SELL_LISTING' | 'LISTING_PRICE_CHANGE' | 'BUY_ORDER';
  /** The listing's id, or the confirmation's own for a buy order. */
  id: string;
}

export const emptyMarket = (): MarketState => ({ lastId: 0, accounts: {} });

/** A hundred dollars, and a phone that is asked for listings and lower prices. */
export function marketAccount(): MarketAccount {
  return {
    wallet: {
      balanceCents: 10_000,
      delayedBalanceCents: 0,
      maxBalanceCents: 200_000,
      currency: 1,
      marketMinimumCents: 1,
    },
    confirms: { listings: true, lowerPrices: 'phone', buyOrders: false },
    mostToConfirm: 250,
    asked: { sales: 0, prices: 0 },
    isGoodDay: false,
    keepsItems: false,
    returnsAfterMs: 0,
    isVisitorUntilMs: 0,
    walletPage: 'variable',
    historyQueryDepth: null,
    listings: [],
    buyOrders: [],
    buyRequests: [],
    history: [],
  };
}

export function isStanding({ state }: Listing): boolean {
  return state === 'to-confirm' || state === 'on-hold' || state === 'active';
}

export const unitsLeft = (order: BuyOrder): number => order.quantity - order.purchases.length;
