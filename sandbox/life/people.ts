import { isFreeItem } from '../steam/items.ts';
import { OFFER, type Offer, OTHER_GOODS } from '../steam/trades/state.ts';
import type { SandboxWorld } from '../world.ts';
import { PARTNERS } from './lives.ts';
import { bestPrice, csfloatValue } from './values.ts';

const LOOK_EVERY_MS = 3000;
/** Somebody takes a fair price at one look in four. */
const EAGERNESS = 0.25;
/** About once in ten minutes somebody asks a trader for items and gives nothing of worth for them. */
const IMPUDENCE = 1 / 200;
const MOST_UNANSWERED_WISHES = 20;

/** A price that is worse by a hundredth is taken a third as often, and one by a tenth hardly ever. */
function isTaken(timesFairPrice: number): boolean {
  return Math.random() < EAGERNESS * Math.exp(-100 * Math.max(0, timesFairPrice - 1));
}

/** Plays everyone whom the traders deal with, for as long as the world runs. */
export async function letPeopleDeal(world: SandboxWorld): Promise<never> {
  const people = new People(world);
  for (;;) {
    await world.clock.sleep(LOOK_EVERY_MS);
    people.look();
  }
}

class People {
  /** What asked for an answer at the last look. Nobody answers at once. */
  private noticed = new Set<string>();
  private hasActed = false;

  constructor(private readonly world: SandboxWorld) {}

  look(): void {
    const asking = [...this.world.steam.accounts.keys()].flatMap((name) => {
      this.dealOnSteam(name);
      this.dealOnCsfloat(name);
      if (Math.random() < IMPUDENCE) this.act(() => this.askForItems(name));
      return [...this.phoneOf(name), ...this.salesOf(name), ...this.partnersOf(name)];
    });
    for (const { id, answer } of asking) if (this.noticed.has(id)) this.act(answer);
    this.noticed = new Set(asking.map(({ id }) => id));
    // What has happened is not undone by a desk that is killed.
    if (this.hasActed) this.world.web.onChange();
    this.hasActed = false;
  }

  private act(deed: () => void): void {
    this.hasActed = true;
    try {
      deed();
    } catch {
      // Somebody else was faster: the listing is gone, or the offer's item.
    }
  }

  private phoneOf(name: string) {
    const { market, trades } = this.world;
    return [
      ...market.waiting(name).map(({ id }) => ({ id, answer: () => market.confirm(name, id) })),
      ...trades.confirmations(name).map(({ id }) => ({ id, answer: () => trades.confirm(id) })),
    ];
  }

  /** The desk sells on CSFloat, and its trader hands over in CSFloat's app. */
  private salesOf(name: string) {
    const { steam, csfloat } = this.world;
    const { steamId64 } = steam.account(name);
    return csfloat
      .account(name)
      .trades.filter(({ state, seller_id }) => state === 'queued' && seller_id === steamId64)
      .map(({ id }) => ({ id, answer: () => csfloat.deliver(name, id) }));
  }

  /**
   * Strangers accept what a trader sends them, and traders what costs them nothing. What passes
   * between the accounts of the sandbox is the desk's to accept.
   */
  private partnersOf(name: string) {
    const { steam, trades } = this.world;
    const isGift = ({ senderId, recipientGives }: Offer) =>
      !steam.accountOf(senderId) && recipientGives.length === 0;
    return trades
      .offers(name)
      .filter((offer) => offer.state === OFFER.active)
      .filter((offer) => !steam.accountOf(offer.recipientId) || isGift(offer))
      .map(({ id }) => ({ id, answer: () => trades.accept(id) }));
  }

  /** Also for what is for sale. Nobody answers such an offer, and it stands until it runs out. */
  private askForItems(name: string): void {
    const { steam, trades } = this.world;
    const { steamId64, items } = steam.account(name);
    const wishes = trades
      .offers(name)
      .filter(({ state, recipientId }) => state === OFFER.active && recipientId === steamId64);
    const free = items.filter((item) => item.casketId === null && isFreeItem(item, trades.nowMs()));
    const start = Math.floor(Math.random() * free.length);
    const asks = free.slice(start, start + 3).map(({ id }) => id);
    const from = PARTNERS[start % PARTNERS.length];
    if (from === undefined || asks.length === 0 || wishes.length >= MOST_UNANSWERED_WISHES) return;
    const adds = OTHER_GOODS.slice(start % (OTHER_GOODS.length + 1));
    trades.send({ from, to: name, asks, adds, message: 'I need these. Thank you!' });
  }

  private dealOnSteam(name: string): void {
    const { market } = this.world;
    for (const { id, state, hashName, priceCents, feeCents } of market.listings(name)) {
      const ask = bestPrice(this.world, name, hashName, 'asks');
      if (state !== 'active' || !ask || !isTaken((priceCents + feeCents) / ask)) continue;
      this.act(() => market.buyerBuys(name, id));
    }
    for (const { id, hashName, priceCents } of market.buyOrders(name)) {
      const bid = bestPrice(this.world, name, hashName, 'bids');
      const ask = bestPrice(this.world, name, hashName, 'asks');
      if (bid && isTaken(bid / priceCents)) {
        this.act(() => market.sellerFills(name, id, 1, ask));
      }
    }
  }

  private dealOnCsfloat(name: string): void {
    const { csfloat } = this.world;
    for (const { id, price, item } of csfloat.stall(name)) {
      const value = csfloatValue(this.world, item.market_hash_name, item.float_value);
      if (value && isTaken(price / value)) this.act(() => csfloat.buyerBuys(name, id));
    }
    for (const { id, price, market_hash_name = '' } of csfloat.account(name).buyOrders) {
      const value = csfloatValue(this.world, market_hash_name);
      if (!value || !isTaken(value / price)) continue;
      this.act(() => csfloat.sellerSends(name, csfloat.sellerFills(name, id).id));
    }
  }
}
