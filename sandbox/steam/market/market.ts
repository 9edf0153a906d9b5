import { type FeeTerms, quoteFromReceive, sellerReceivesFor } from '#shared/money/fees.ts';
import { TRADABLE_AFTER, uint32 } from '../items.ts';
import type { SteamWorld } from '../world.ts';
import { itemNamed, marketNameOf } from './names.ts';
import {
  type BuyOrder,
  type BuyTerms,
  EVENT,
  exchanged,
  type HistoryEvent,
  isStanding,
  type Listing,
  type MarketAccount,
  type MarketConfirmation,
  type MarketState,
  marketAccount,
  type Price,
  priceStepsOf,
  unitsLeft,
} from './state.ts';

const DAY_MS = 86_400_000;
const PRICE_COOLDOWN_MS = 5 * 60_000;
/** So much later than the inventory and the listings the history tells of one event after another. */
const HISTORY_LAGS_MS = [4000, 45_000, 700, 150_000, 12_000];

/** Where the ids of each kind begin. A purchase has the id after its listing's. */
const FIRST_ID = {
  listing: 4_387_953_786_755_000_000n,
  buyOrder: 6_587_000_000n,
  confirmation: 14_200_000_000n,
  asset: 52_000_000_000n,
};

/** The market's books, and what owners and strangers do to them. Steam's own rules are in `rules.ts`. */
export class SimulatedMarket {
  /** Calls the owner to the phone. Without it a confirmation waits for `confirm` or `decline`. */
  onWaiting: (accountName: string, confirmation: MarketConfirmation) => void = () => {};

  constructor(
    readonly steam: SteamWorld,
    private readonly state: MarketState,
  ) {}

  /** The account's market as it stands now. Wallet and habits may be set on it. */
  account(accountName: string): MarketAccount {
    const { items } = this.steam.account(accountName);
    this.state.accounts[accountName] ??= marketAccount();
    const account = this.state.accounts[accountName];
    const needing = account.listings.filter(
      (listing) => listing.needsItem && !listing.kept && isStanding(listing),
    );
    if (needing.length === 0) return account;
    // A listed item stays in the inventory, and its listing ends when it is stored or traded away.
    const held = new Set(items.filter(({ casketId }) => casketId === null).map(({ id }) => id));
    for (const listing of needing) if (!held.has(listing.assetId)) this.withdraw(account, listing);
    return account;
  }

  /** The account with as much of its history as Steam's pages show by now. */
  accountAsTold(accountName: string): MarketAccount {
    const account = this.account(accountName);
    const nowMs = this.nowMs();
    const history = account.history.filter(({ atMs, toldMs = atMs }) => toldMs <= nowMs);
    return { ...account, history };
  }

  /** The listings that stand: active, on hold or waiting for the phone. */
  listings(accountName: string): Listing[] {
    return this.account(accountName).listings.filter(isStanding);
  }

  buyOrders(accountName: string): BuyOrder[] {
    return this.account(accountName).buyOrders.filter(({ active }) => active);
  }

  // What the owner does, on the desk or in a browser.

  /** An asset that the inventory lacks is listed too, under `hashName`. */
  list(
    accountName: string,
    offer: Pick<Listing, 'assetId' | 'priceCents'> &
      Partial<Pick<Listing, 'appId' | 'hashName' | 'state'>>,
  ): Listing {
    const account = this.account(accountName);
    const { appId, assetId, state = 'active' } = offer;
    const { items } = this.steam.account(accountName);
    const item = appId ? undefined : items.find(({ id }) => id === assetId);
    const listing: Listing = {
      id: this.nextId('listing'),
      ...(appId && { appId }),
      assetId,
      hashName: offer.hashName ?? (item ? marketNameOf(item) : `Item ${assetId}`),
      state,
      ...this.priceOf(account, offer.priceCents),
      currency: account.wallet.currency,
      createdMs: this.nowMs(),
      needsItem: item !== undefined,
      pendingPriceCents: null,
      cooldownUntilMs: 0,
    };
    account.listings.push(listing);
    if (state === 'to-confirm')
      this.onWaiting(accountName, { kind: 'SELL_LISTING', id: listing.id });
    else this.goLive(accountName, listing);
    return listing;
  }

  delist(accountName: string, listingId: string): void {
    const listing = this.listing(accountName, listingId);
    const account = this.account(accountName);
    this.withdraw(account, listing);
    const { kept } = listing;
    if (!kept) return;
    const giveBack = () => this.steam.give(accountName, { ...kept, id: this.nextId('asset') });
    if (account.returnsAfterMs === 0) giveBack();
    else void this.steam.clock.sleep(account.returnsAfterMs).then(giveBack);
  }

  reprice(accountName: string, listingId: string, priceCents: number): void {
    const listing = this.listing(accountName, listingId);
    const { currency } = listing;
    const { wallet } = this.account(accountName);
    Object.assign(listing, this.priceOf({ wallet: { ...wallet, currency } }, priceCents));
    listing.pendingPriceCents = null;
    this.startCooldown(listing);
  }

  placeBuyOrder(accountName: string, { hashName, priceCents, quantity }: BuyTerms): BuyOrder {
    const id = this.nextId('buyOrder');
    const createdMs = this.nowMs();
    const { wallet, buyOrders } = this.account(accountName);
    const { currency } = wallet;
    const terms = { id, hashName, priceCents, quantity, currency };
    const order = { ...terms, active: true, createdMs, purchases: [] };
    buyOrders.push(order);
    return order;
  }

  cancelBuyOrder(accountName: string, buyOrderId: string): void {
    this.buyOrder(accountName, buyOrderId).active = false;
  }

  /**
   * The owner moves to another country. Steam changes the money of the wallet and cancels what was
   * ordered with it; what is for sale keeps its currency.
   */
  changeCurrency(accountName: string, currency: number): void {
    const account = this.account(accountName);
    const { wallet, buyOrders, buyRequests } = account;
    for (const order of buyOrders) order.active = false;
    for (const request of buyRequests) if (request.state !== 'placed') request.state = 'declined';
    const inNewMoney = (cents: number) => exchanged(cents, wallet.currency, currency);
    Object.assign(wallet, {
      currency,
      balanceCents: inNewMoney(wallet.balanceCents),
      maxBalanceCents: inNewMoney(wallet.maxBalanceCents),
    });
  }

  /** The owner buys a stranger's listing for `priceCents` in all. Answers the new item's id. */
  purchase(accountName: string, hashName: string, priceCents: number, asked?: Price): string {
    return this.pay(accountName, hashName, priceCents, asked).assetId;
  }

  // The owner's phone.

  waiting(accountName: string): MarketConfirmation[] {
    const listings = this.listings(accountName);
    const { buyRequests } = this.account(accountName);
    return [
      ...listings
        .filter(({ state }) => state === 'to-confirm')
        .map(({ id }) => ({ kind: 'SELL_LISTING', id }) as const),
      ...listings
        .filter(({ pendingPriceCents }) => pendingPriceCents !== null)
        .map(({ id }) => ({ kind: 'LISTING_PRICE_CHANGE', id }) as const),
      ...buyRequests
        .filter(({ state }) => state === 'waiting')
        .map(({ confirmationId: id }) => ({ kind: 'BUY_ORDER', id }) as const),
    ];
  }

  /** Confirms what waits under that id, or all that waits. Answers how many that were. */
  confirm(accountName: string, id?: string): number {
    return this.answer(accountName, id, true);
  }

  decline(accountName: string, id?: string): number {
    return this.answer(accountName, id, false);
  }

  // What strangers do.

  /**
   * `paid` is for a buyer whose wallet has another currency. Steam rounds the price in that one, so the
   * seller may receive more than was asked.
   */
  buyerBuys(accountName: string, listingId: string, paid?: Price, receivedCents?: number): void {
    const account = this.account(accountName);
    const listing = this.listing(accountName, listingId);
    if (listing.state !== 'active') throw new Error(`Listing ${listingId} is not for sale yet.`);
    listing.state = 'sold';
    const { wallet } = account;
    wallet.balanceCents +=
      receivedCents ?? exchanged(listing.priceCents, listing.currency, wallet.currency);
    this.note(account, EVENT.sold, listing, paid ?? askedFor(listing), receivedCents);
    if (listing.needsItem && !listing.kept) this.steam.take(accountName, listing.assetId);
  }

  /** Steam undoes a sale: the money goes, and the item comes back as a new one. */
  takeBackSale(accountName: string, listingId: string): void {
    const { history, wallet } = this.account(accountName);
    const sale = history.find(
      (event) => event.listingId === listingId && event.type === EVENT.sold,
    );
    if (!sale || sale.isTakenBack) throw new Error(`${accountName} sold no ${listingId}.`);
    sale.isTakenBack = true;
    wallet.balanceCents -= exchanged(sale.asked.cents, sale.asked.currency, wallet.currency);
    this.steam.give(accountName, itemNamed(this.nextId('asset'), sale.hashName));
  }

  /** Sells units to the order, at its limit or for less. Answers how many the wallet could pay. */
  sellerFills(accountName: string, buyOrderId: string, units = 1, priceCents?: number): number {
    const { wallet } = this.account(accountName);
    const order = this.buyOrder(accountName, buyOrderId);
    const unitCents = Math.min(priceCents ?? order.priceCents, order.priceCents);
    const sold = Math.min(units, unitsLeft(order), Math.floor(wallet.balanceCents / unitCents));
    for (let unit = 0; unit < sold; unit += 1) {
      order.purchases.push(this.pay(accountName, order.hashName, unitCents));
    }
    order.active = unitsLeft(order) > 0;
    return sold;
  }

  // What Steam's rules share with the above.

  nowMs(): number {
    return this.steam.clock.now().getTime();
  }

  nextId(kind: keyof typeof FIRST_ID): string {
    this.state.lastId += 10;
    return String(FIRST_ID[kind] + BigInt(this.state.lastId));
  }

  startCooldown(listing: Listing): void {
    listing.cooldownUntilMs = this.nowMs() + PRICE_COOLDOWN_MS;
  }

  private answer(accountName: string, only: string | undefined, yes: boolean): number {
    const account = this.account(accountName);
    const answered = this.waiting(accountName).filter(({ id }) => (only ?? id) === id);
    for (const { kind, id } of answered) {
      if (kind === 'BUY_ORDER') {
        const request = account.buyRequests.find(({ confirmationId }) => confirmationId === id);
        if (request) request.state = yes ? 'confirmed' : 'declined';
        continue;
      }
      const listing = this.listing(accountName, id);
      if (kind === 'SELL_LISTING') {
        listing.state = yes ? 'active' : 'declined';
        if (yes) this.goLive(accountName, listing);
      } else if (yes) {
        this.reprice(accountName, id, listing.pendingPriceCents ?? listing.priceCents);
      } else {
        listing.pendingPriceCents = null;
      }
    }
    return answered.length;
  }

  private goLive(accountName: string, listing: Listing): void {
    const account = this.account(accountName);
    this.note(account, EVENT.listed, listing);
    if (!account.keepsItems || !listing.needsItem) return;
    const { items } = this.steam.account(accountName);
    listing.kept = items.find(({ id }) => id === listing.assetId);
    this.steam.take(accountName, listing.assetId);
  }

  private pay(accountName: string, hashName: string, totalCents: number, asked?: Price) {
    const account = this.account(accountName);
    const priceCents = sellerReceivesFor('steam', totalCents, this.termsOf(account));
    const feeCents = totalCents - priceCents;
    const paid = { currency: account.wallet.currency, cents: priceCents, feeCents };
    const [listingId, assetId] = [this.nextId('listing'), this.nextId('asset')];
    const atMs = this.nowMs();
    account.wallet.balanceCents -= totalCents;
    this.tell(account, {
      type: EVENT.bought,
      atMs,
      listingId,
      assetId,
      hashName,
      listedMs: atMs - 3_600_000,
      asked: asked ?? paid,
      paid,
    });
    const item = itemNamed(assetId, hashName);
    // What was bought cannot go on for a week.
    item.attributes[TRADABLE_AFTER] = uint32(Math.floor((atMs + 7 * DAY_MS) / 1000));
    this.steam.give(accountName, item);
    return { listingId, assetId, priceCents, feeCents };
  }

  private withdraw(account: MarketAccount, listing: Listing): void {
    // The history knows nothing of a listing that was never confirmed.
    if (listing.state !== 'to-confirm') this.note(account, EVENT.cancelled, listing);
    listing.state = 'cancelled';
  }

  private note(
    account: MarketAccount,
    type: HistoryEvent['type'],
    listing: Listing,
    paid: Price | null = null,
    receivedCents?: number,
  ): void {
    const { id: listingId, assetId, hashName, createdMs: listedMs } = listing;
    const [atMs, asked] = [this.nowMs(), askedFor(listing)];
    const event = { type, atMs, listingId, assetId, hashName, listedMs, asked, paid };
    this.tell(account, { ...event, ...(receivedCents !== undefined && { receivedCents }) });
  }

  /** Puts an event into the history, which shows it later, and none before an older one. */
  private tell({ history, isGoodDay }: MarketAccount, event: HistoryEvent): void {
    const lagMs = isGoodDay ? 0 : (HISTORY_LAGS_MS[history.length % HISTORY_LAGS_MS.length] ?? 0);
    const toldMs = Math.max(event.atMs + lagMs, history.at(-1)?.toldMs ?? 0);
    history.push({ ...event, toldMs });
  }

  private listing(accountName: string, listingId: string): Listing {
    const listing = this.listings(accountName).find(({ id }) => id === listingId);
    if (!listing) throw new Error(`${accountName} has no listing ${listingId} on the market.`);
    return listing;
  }

  private buyOrder(accountName: string, buyOrderId: string): BuyOrder {
    const order = this.buyOrders(accountName).find(({ id }) => id === buyOrderId);
    if (!order) throw new Error(`${accountName} has no buy order ${buyOrderId} on the market.`);
    return order;
  }

  /** An amount that is no whole number of the wallet's steps is rounded. */
  private priceOf(account: Pick<MarketAccount, 'wallet'>, askedCents: number) {
    const quote = quoteFromReceive('steam', askedCents, this.termsOf(account));
    return { priceCents: quote.receiveCents, feeCents: quote.buyerCents - quote.receiveCents };
  }

  termsOf({ wallet }: Pick<MarketAccount, 'wallet'>): FeeTerms {
    const { leastCents, stepCents } = priceStepsOf(wallet);
    return {
      walletCurrency: wallet.currency,
      walletMinimumCents: leastCents,
      walletIncrementCents: stepCents,
      at: this.nowMs(),
    };
  }
}

function askedFor({ currency, priceCents, feeCents }: Listing): Price {
  return { currency, cents: priceCents, feeCents };
}
