import type { Fields } from '#shared/json.ts';
import { communityItems } from '../steam/community.ts';
import { isFreeItem, STORAGE_UNIT, type SteamItem } from '../steam/items.ts';
import { itemNamed, marketNameOf } from '../steam/market/names.ts';
import { OFFER, type Offer } from '../steam/trades/state.ts';
import { type SimulatedTrades, STRANGER } from '../steam/trades/trades.ts';
import type { SteamWorld } from '../steam/world.ts';
import {
  type BuyOrder,
  type Contract,
  type CsfloatAccount,
  type CsfloatState,
  csfloatAccount,
  isOpenTrade,
  type ToldItem,
  type Trade,
} from './state.ts';

const HOUR_MS = 3_600_000;
const ACCEPT_WITHIN_MS = 12 * HOUR_MS;
const SEND_WITHIN_MS = 2 * HOUR_MS;
/** An offer that its seller has not confirmed by then is taken back by CSFloat's own app. */
const CONFIRM_WITHIN_MS = HOUR_MS;
/** As long as Steam can take a trade back. */
const VERIFIED_AFTER_MS = 7 * 24 * HOUR_MS;
const FIRST_ID = 950_000_000_000_000_000n;
const FEE = 0.02;

/** CSFloat's books, and what owners and strangers do to them. What its API refuses is in `routes.ts`. */
export class SimulatedCsfloat {
  constructor(
    readonly steam: SteamWorld,
    readonly state: CsfloatState,
    private readonly steamTrades: SimulatedTrades,
  ) {}

  /** The account as it stands now. Its balance and settings may be set on it. */
  account(accountName: string): CsfloatAccount {
    const { steamId64 } = this.steam.account(accountName);
    this.state.accounts[accountName] ??= csfloatAccount(accountName);
    const account = this.state.accounts[accountName];
    for (const trade of account.trades) {
      const isSent = trade.seller_id === steamId64 || trade.steam_offer.id !== undefined;
      if (isOpenTrade(trade) && isSent) this.follow(accountName, account, trade);
    }
    return account;
  }

  ownerOf(apiKey: string | null): string | undefined {
    return [...this.steam.accounts.keys()].find((name) => this.account(name).apiKey === apiKey);
  }

  stall(accountName: string): Contract[] {
    return this.account(accountName).contracts.filter(({ state }) => state === 'listed');
  }

  /** The Steam inventory as CSFloat sees it: some minutes behind. */
  inventory(accountName: string): ToldItem[] {
    const account = this.account(accountName);
    const nowMs = this.nowMs();
    if (account.copy === null || nowMs - account.copy.takenAtMs >= account.copyMaxAgeMs) {
      const loose = communityItems(this.steam.account(accountName)).filter(
        ({ defIndex }) => defIndex !== STORAGE_UNIT,
      );
      account.copy = { items: loose.map((item) => toldItem(item, nowMs)), takenAtMs: nowMs };
    }
    return account.copy.items;
  }

  // What the owner does, through the desk or on CSFloat's own pages.

  list(accountName: string, assetId: string, priceCents: number): Contract {
    const item = this.steam.account(accountName).items.find(({ id }) => id === assetId);
    const told = item
      ? toldItem(item, this.nowMs())
      : this.inventory(accountName).find(({ asset_id }) => asset_id === assetId);
    if (!told) throw new Error(`${accountName} has no item ${assetId}.`);
    const contract = this.newContract(told, priceCents);
    this.account(accountName).contracts.push(contract);
    return contract;
  }

  delist(accountName: string, listingId: string): void {
    this.listed(accountName, listingId).state = 'delisted';
  }

  placeBuyOrder(
    accountName: string,
    terms: Pick<BuyOrder, 'market_hash_name' | 'expression' | 'price' | 'qty'>,
    filters?: Fields,
  ): BuyOrder {
    const asked = filters && { hybrid_properties: filters };
    const order: BuyOrder = { ...this.born(), ...terms, bought_item_count: 0, ...asked };
    this.account(accountName).buyOrders.push(order);
    return order;
  }

  cancelBuyOrder(accountName: string, orderId: string): void {
    const account = this.account(accountName);
    account.buyOrders = account.buyOrders.filter(({ id }) => id !== orderId);
  }

  accept(accountName: string, tradeId: string): Trade {
    const trade = this.trade(accountName, tradeId);
    trade.state = 'pending';
    trade.accepted_at = this.after(0);
    trade.trade_token = this.steamTrades.trader(trade.buyer_id).token;
    trade.steam_offer.deadline_at = this.after(SEND_WITHIN_MS);
    return trade;
  }

  /** Takes sales on and sends their buyer the items in one offer, as CSFloat's own app has an owner do. */
  deliver(accountName: string, tradeId: string, ...others: string[]): Offer {
    const trades = [tradeId, ...others].map((id) => this.accept(accountName, id));
    const to = this.trade(accountName, tradeId).buyer_id;
    const gives = trades.map(({ contract }) => contract.item.asset_id);
    const offer = this.steamTrades.send({ from: accountName, to, gives });
    for (const { steam_offer } of trades)
      Object.assign(steam_offer, { id: offer.id, state: offer.state });
    return offer;
  }

  // What strangers do.

  buyerBuys(accountName: string, listingId: string): Trade {
    const contract = this.listed(accountName, listingId);
    const { steamId64 } = this.steam.account(accountName);
    return this.sell(accountName, contract, steamId64, STRANGER);
  }

  /** A sale that nobody has accepted yet ends at once. Any other waits for its seller to let go. */
  buyerAsksToCancel(accountName: string, tradeId: string): void {
    const trade = this.trade(accountName, tradeId);
    if (trade.state === 'queued') this.endSale(accountName, tradeId);
    else if (trade.state === 'pending') trade.wait_for_cancel_ping = true;
  }

  /** The sale ends without payment: the buyer steps back, or CSFloat calls it failed. */
  endSale(
    accountName: string,
    tradeId: string,
    state: 'cancelled' | 'failed' = 'cancelled',
  ): Trade {
    const trade = this.trade(accountName, tradeId);
    end(this.account(accountName), trade, state);
    return trade;
  }

  /** Somebody sells one unit to the order. An order that has bought all leaves the book. */
  sellerFills(accountName: string, orderId: string): Trade {
    const account = this.account(accountName);
    const order = account.buyOrders.find(({ id }) => id === orderId);
    if (!order) throw new Error(`${accountName} has no buy order ${orderId} on CSFloat.`);
    order.bought_item_count += 1;
    account.balanceCents -= order.price;
    if (order.bought_item_count >= order.qty) this.cancelBuyOrder(accountName, orderId);
    const name = order.market_hash_name ?? 'AK-47 | Safari Mesh (Field-Tested)';
    const item = itemNamed(String(60_000_000_000 + this.state.lastId), name);
    const told = { ...toldItem(item, this.nowMs()), market_hash_name: name };
    const { steamId64 } = this.steam.account(accountName);
    return this.sell(accountName, this.newContract(told, order.price), STRANGER, steamId64);
  }

  /** The seller of what the account has bought sends it, and Steam asks the account to accept. */
  sellerSends(accountName: string, tradeId: string): Offer {
    const trade = this.trade(accountName, tradeId);
    const { asset_id, market_hash_name } = trade.contract.item;
    const gives = [itemNamed(asset_id, market_hash_name)];
    const offer = this.steamTrades.send({ from: trade.seller_id, to: accountName, gives });
    Object.assign(trade, { state: 'pending', accepted_at: this.after(0) });
    trade.steam_offer = { id: offer.id, state: offer.state };
    return offer;
  }

  trade(accountName: string, tradeId: string): Trade {
    const trade = this.account(accountName).trades.find(({ id }) => id === tradeId);
    if (!trade) throw new Error(`${accountName} has no trade ${tradeId} on CSFloat.`);
    return trade;
  }

  /** The Steam offers that would hand the sold item to its buyer. */
  offersOf(accountName: string, trade: Trade): Offer[] {
    return this.steamTrades
      .offers(accountName)
      .filter(
        ({ recipientId, senderGives }) =>
          recipientId === trade.buyer_id &&
          senderGives.some((item) => isSold(trade.contract.item, item)),
      );
  }

  nowMs(): number {
    return this.steam.clock.now().getTime();
  }

  /** Brings an open trade to where time and the Steam offer have taken it. */
  private follow(accountName: string, account: CsfloatAccount, trade: Trade): void {
    const isPast = (instant = '') => Date.parse(instant) <= this.nowMs();
    if (trade.state === 'queued') {
      const isLate = this.nowMs() - Date.parse(trade.created_at) >= ACCEPT_WITHIN_MS;
      if (isLate) end(account, trade, 'cancelled');
      return;
    }
    // CSFloat sees no offer by itself. Of one that nobody has told it of, it lets the buyer not even say that
    // he has the item ("missing steam offer ID").
    const told = this.offersOf(accountName, trade).filter(
      ({ id, isDelivered }) =>
        id === trade.steam_offer.id || (account.buyersUseExtension && isDelivered),
    );
    const offer = told.find(({ state }) => state === OFFER.accepted) ?? told.at(-1);
    if (offer) Object.assign(trade.steam_offer, { id: offer.id, state: offer.state });
    if (offer?.state === OFFER.accepted) trade.verify_sale_at ??= this.after(VERIFIED_AFTER_MS);
    const isForgotten =
      offer?.state === OFFER.toConfirm && this.nowMs() - offer.createdMs >= CONFIRM_WITHIN_MS;
    if (isForgotten) {
      this.steamTrades.cancel(offer.id);
      end(account, trade, trade.wait_for_cancel_ping ? 'cancelled' : 'failed');
    } else if (isPast(trade.verify_sale_at)) {
      trade.state = 'verified';
      const isSale = trade.seller_id === this.steam.account(accountName).steamId64;
      if (isSale) account.balanceCents += proceedsOf(trade);
    } else if (trade.verify_sale_at === undefined && isPast(trade.steam_offer.deadline_at)) {
      end(account, trade, trade.wait_for_cancel_ping ? 'cancelled' : 'failed');
    }
  }

  private sell(accountName: string, contract: Contract, sellerId: string, buyerId: string): Trade {
    contract.state = 'sold';
    const trade: Trade = {
      ...this.born(),
      seller_id: sellerId,
      buyer_id: buyerId,
      contract_id: contract.id,
      contract: structuredClone(contract),
      state: 'queued',
      verification_mode: 'escrow',
      steam_offer: {},
    };
    this.account(accountName).trades.push(trade);
    return trade;
  }

  private listed(accountName: string, listingId: string): Contract {
    const contract = this.stall(accountName).find(({ id }) => id === listingId);
    if (!contract) throw new Error(`${accountName} has no listing ${listingId} on CSFloat.`);
    return contract;
  }

  private newContract(item: ToldItem, price: number): Contract {
    return { ...this.born(), type: 'buy_now', price, state: 'listed', item };
  }

  private born(): { id: string; created_at: string } {
    this.state.lastId += 1;
    return { id: String(FIRST_ID + BigInt(this.state.lastId)), created_at: this.after(0) };
  }

  private after(ms: number): string {
    return new Date(this.nowMs() + ms).toISOString();
  }
}

/** What the seller is left with. */
export function proceedsOf({ contract }: Trade): number {
  return contract.price - Math.ceil(contract.price * FEE);
}

/** CSFloat knows an item by its float too, when its owner changed it after the sale. */
export function isSold({ asset_id, float_value, paint_seed }: ToldItem, item: SteamItem): boolean {
  const { float_value: float, paint_seed: seed } = toldItem(item, 0);
  return (
    item.id === asset_id || (float !== undefined && float === float_value && seed === paint_seed)
  );
}

function end(account: CsfloatAccount, trade: Trade, state: 'cancelled' | 'failed'): void {
  const isPaidBack = trade.seller_id === STRANGER && trade.contract.state !== 'refunded';
  if (isPaidBack) account.balanceCents += trade.contract.price;
  trade.state = state;
  trade.contract.state = 'refunded';
  const contract = account.contracts.find(({ id }) => id === trade.contract_id);
  if (contract) contract.state = 'refunded';
}

function toldItem(item: SteamItem, nowMs: number): ToldItem {
  const bytesAt = (index: number) => {
    const hex = item.attributes[index];
    return hex === undefined ? undefined : Buffer.from(hex, 'hex');
  };
  const [paint, seed, wear] = [6, 7, 8].map((index) => bytesAt(index)?.readFloatLE());
  return {
    asset_id: item.id,
    def_index: item.defIndex,
    market_hash_name: marketNameOf(item),
    quality: item.quality,
    tradable: isFreeItem(item, nowMs) ? 1 : 0,
    ...(paint !== undefined && { paint_index: paint }),
    ...(seed !== undefined && { paint_seed: Math.floor(seed) }),
    ...(wear !== undefined && { float_value: wear }),
  };
}
