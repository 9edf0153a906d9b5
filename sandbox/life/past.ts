/*
 * Plays out the weeks behind each trader in LIVES on a world whose clock stands in the past.
 * givePast moves that clock forward look by look and lets every trader deal at each stop, through
 * the same market, csfloat and trades that the running sandbox uses. Chance rules the daily
 * dealing, while a list of prepared steps opens today's orders and listings during the last looks.
 * At the end the clock is put to now and the balances are set.
 */
import type { Clock } from '#engine/kernel/clock.ts';
import type { Contract } from '../csfloat/state.ts';
import { Dice } from '../dice.ts';
import { floatOf, isFreeItem, type SteamItem } from '../steam/items.ts';
import { itemNamed, marketNameOf } from '../steam/market/names.ts';
import type { Listing } from '../steam/market/state.ts';
import { type Offer, OTHER_GOODS } from '../steam/trades/state.ts';
import { SandboxWorld, type WorldState } from '../world.ts';
import { LIVES, type Life, PARTNERS } from './lives.ts';
import { bestPrice, csfloatValue, statedFor } from './values.ts';

const DAY_MS = 86_400_000;
/** Few enough that a new sale stands on the first page of its account's records. */
const DAYS = 45;
const LOOKS_A_DAY = 3;
/** What is cheaper is not worth a listing of its own, and what is dearer is kept. */
const FOR_SALE = { fromCents: 80, toCents: 40_000 };

/** By the market's name. */
type IsKind = (hashName: string) => boolean;

/** Stands at the moment it is put to. Nobody in the past waits for anything. */
class PastClock implements Clock {
  constructor(public ms: number) {}

  now(): Date {
    return new Date(this.ms);
  }

  async sleep(): Promise<void> {}
}

/** Has the traders deal for some weeks up to now, and leaves them with what they have open today. */
export function givePast(state: WorldState, now: Date): WorldState {
  const clock = new PastClock(now.getTime());
  // The world works on the state that was handed in, so the caller's object is changed in place
  // and the same object is returned.
  const world = new SandboxWorld(clock, state);
  const traders = Object.entries(LIVES).map(([name, life]) => new PastTrader(world, name, life));
  for (let looksLeft = DAYS * LOOKS_A_DAY; looksLeft > 0; looksLeft -= 1) {
    // Counted back from now: with 135 looks left it is 45 days ago, with one left it is eight
    // hours ago.
    clock.ms = now.getTime() - (looksLeft * DAY_MS) / LOOKS_A_DAY;
    for (const trader of traders) trader.deal(looksLeft);
  }
  // Must come before arrive, so that the partner's offer is sent now and not eight hours ago.
  clock.ms = now.getTime();
  for (const trader of traders) trader.arrive();
  return state;
}

class PastTrader {
  private readonly dice: Dice;
  private readonly names = new Map<string, string>();
  /** Listings that nobody has bought until today. */
  private readonly standing = new Set<string>();
  /** What he does in the last days, one thing at a time, and finds open today. */
  private readonly toOpen: (() => void)[];

  constructor(
    private readonly world: SandboxWorld,
    private readonly name: string,
    private readonly life: Life,
  ) {
    // The wallet's sum is also what his dice are made with, so changing it in LIVES can change his
    // whole past and not just his money.
    this.dice = new Dice(life.walletCents);
    world.market.account(name).wallet.currency = life.currency;
    this.toOpen = this.openings();
  }

  /** Some hours of a trader's life, in which mostly little happens. */
  deal(looksLeft: number): void {
    if (this.dice.chance(0.1)) this.buyOnSteam();
    if (this.dice.chance(0.05)) this.buyOnCsfloat();
    if (this.dice.chance(0.03)) this.trade();
    this.sellOnSteam();
    this.sellOnCsfloat();
    // Takes one step off the end at each of the last looks, so that steps and looks run out
    // together. For cora that is 3 + 2 + 9 + 14 = 28 steps, the first of them a little over nine
    // days ago.
    if (looksLeft <= this.toOpen.length) this.toOpen.pop()?.();
  }

  /** The money that is left of it all, and an offer that waits for an answer. */
  arrive(): void {
    const { market, csfloat } = this.world;
    market.account(this.name).wallet.balanceCents = this.life.walletCents;
    csfloat.account(this.name).balanceCents = this.life.csfloatCents;
    this.offerFromPartner('Fair for both of us?');
  }

  private buyOnSteam(): void {
    const { market } = this.world;
    const hashName = this.dice.pick(this.life.deals);
    const priceCents = bestPrice(this.world, this.name, hashName, 'bids') ?? 0;
    const quantity = priceCents < 300 ? 1 + this.dice.below(4) : 1;
    // The wallet gets just the price of this purchase, so it does not depend on earlier luck. What
    // is left is overwritten in arrive.
    market.account(this.name).wallet.balanceCents = quantity * priceCents;
    const { id } = market.placeBuyOrder(this.name, { hashName, priceCents, quantity });
    market.sellerFills(this.name, id, quantity);
  }

  private buyOnCsfloat(): void {
    const { csfloat, trades } = this.world;
    const hashName = this.dice.pick(this.life.deals);
    const price = csfloatValue(this.world, hashName) ?? 0;
    const terms = { market_hash_name: hashName, price, qty: 1 };
    const { id } = csfloat.placeBuyOrder(this.name, terms);
    const bought = csfloat.sellerFills(this.name, id);
    trades.accept(csfloat.sellerSends(this.name, bought.id).id);
  }

  private sellOnSteam(): void {
    const { market } = this.world;
    for (const { id } of market.listings(this.name)) {
      if (this.standing.has(id)) continue;
      // Of a hundred listings that are not standing, about 40 are sold and 6 withdrawn at each
      // look, as the second roll is made only for the 60 left over.
      if (this.dice.chance(0.4)) market.buyerBuys(this.name, id);
      else if (this.dice.chance(0.1)) market.delist(this.name, id);
    }
    if (this.dice.chance(0.15)) this.listOnSteam(this.isDealt, 1);
  }

  private sellOnCsfloat(): void {
    const { csfloat, trades } = this.world;
    for (const { id } of csfloat.stall(this.name)) {
      if (this.standing.has(id) || !this.dice.chance(0.3)) continue;
      // The whole sale passes within one look. The trader sends the offer here, so he confirms
      // before the buyer accepts; in trade he receives it, and confirms after accepting.
      const offer = csfloat.deliver(this.name, csfloat.buyerBuys(this.name, id).id);
      trades.confirm(offer.id);
      trades.accept(offer.id);
    }
    if (this.dice.chance(0.1)) this.listOnCsfloat(this.isDealt, 1);
  }

  private trade(): void {
    const { trades } = this.world;
    const offer = this.offerFromPartner();
    if (!offer) return;
    trades.accept(offer.id);
    trades.confirm(offer.id);
  }

  /** Somebody offers what the trader deals in, and trifles, for something that is worth a little less. */
  private offerFromPartner(message = ''): Offer | undefined {
    const given = this.dice.pick(this.life.deals);
    const worth = this.worthOf(given);
    // Asks for the dearest thing that is worth less than the given one: against 3000 cents, with
    // 3200, 2800 and 900 in stock, it is the one of 2800.
    const [asked] = this.stock((name) => this.worthOf(name) < worth).sort(
      (a, b) => this.worthOf(this.nameOf(b)) - this.worthOf(this.nameOf(a)),
    );
    if (!asked) return undefined;
    return this.world.trades.send({
      from: this.dice.pick(PARTNERS),
      to: this.name,
      gives: [itemNamed(String(71_000_000_000 + this.dice.below(1e9)), given)],
      asks: [asked.id],
      adds: OTHER_GOODS.slice(worth % (OTHER_GOODS.length + 1)),
      message,
    });
  }

  private openings(): (() => void)[] {
    const { market, csfloat } = this.world;
    const { onSale, wanted } = this.life;
    // From 1.06 to 1.36 times the price. By isTaken in people.ts a price 6 percent too high is
    // taken at about one look in 1600, so such listings tend to stay.
    const dearly = () => 1.06 + 0.3 * this.dice.random();
    const offered = new Set<string>();
    const isForSale = (name: string) => {
      const worth = this.worthOf(name);
      return worth >= FOR_SALE.fromCents && worth <= FOR_SALE.toCents && !offered.has(name);
    };
    const keep = (id: string, name: string) => {
      this.standing.add(id);
      offered.add(name);
    };
    // Each step is a function, so that it reads prices and stock when it runs and not in the
    // constructor. Steps are taken from the end: Steam listings first, then CSFloat listings,
    // CSFloat orders and Steam orders. A listing step that finds nothing fit is used up all the
    // same, so onSale is an upper limit.
    return [
      ...Object.entries(wanted.steam).map(([hashName, quantity]) => () => {
        const bid = bestPrice(this.world, this.name, hashName, 'bids') ?? 0;
        const priceCents = Math.floor(bid * 0.95);
        market.placeBuyOrder(this.name, { hashName, priceCents, quantity });
      }),
      ...Object.entries(wanted.csfloat).map(([market_hash_name, qty]) => () => {
        const price = Math.floor((csfloatValue(this.world, market_hash_name) ?? 0) * 0.9);
        csfloat.placeBuyOrder(this.name, { market_hash_name, price, qty });
      }),
      ...Array.from({ length: onSale.csfloat }, () => () => {
        const contract = this.listOnCsfloat(isForSale, dearly());
        if (contract) keep(contract.id, contract.item.market_hash_name);
      }),
      ...Array.from({ length: onSale.steam }, () => () => {
        const listing = this.listOnSteam(isForSale, dearly());
        if (listing) keep(listing.id, listing.hashName);
      }),
    ];
  }

  private readonly isDealt = (name: string) => this.life.deals.includes(name);

  /** Lists one thing of that kind at so many times its price. */
  private listOnSteam(isKind: IsKind, factor: number): Listing | undefined {
    const [item] = this.stock(isKind);
    const ask = item && bestPrice(this.world, this.name, this.nameOf(item), 'asks');
    if (!ask) return undefined;
    // The ask is what a buyer pays in all, but a listing states what the seller gets, so the
    // factor is applied before the conversion.
    const priceCents = statedFor(this.world, this.name, Math.round(ask * factor));
    return this.world.market.list(this.name, { assetId: item.id, priceCents });
  }

  private listOnCsfloat(isKind: IsKind, factor: number): Contract | undefined {
    const [item] = this.stock(isKind);
    const value = item && csfloatValue(this.world, this.nameOf(item), floatOf(item));
    if (!value) return undefined;
    return this.world.csfloat.list(this.name, item.id, Math.round(value * factor));
  }

  /** What the trader could sell now, in no order. */
  private stock(isKind: IsKind): SteamItem[] {
    const { steam, market, csfloat, clock } = this.world;
    const nowMs = clock.now().getTime();
    const listed = new Set([
      ...market.listings(this.name).map(({ assetId }) => assetId),
      ...csfloat.stall(this.name).map(({ item }) => item.asset_id),
    ]);
    const items = steam
      .account(this.name)
      .items.filter(
        (item) =>
          item.casketId === null &&
          isKind(this.nameOf(item)) &&
          isFreeItem(item, nowMs) &&
          !listed.has(item.id),
      );
    // Turns the list instead of shuffling it: five items with first = 3 come as 4, 5, 1, 2, 3.
    // That is enough for callers who take the first one.
    const first = this.dice.below(items.length);
    return [...items.slice(first), ...items.slice(0, first)];
  }

  private nameOf(item: SteamItem): string {
    const name = this.names.get(item.id) ?? marketNameOf(item);
    this.names.set(item.id, name);
    return name;
  }

  /** In US cents; nothing where Steam has no market. */
  private worthOf(hashName: string): number {
    // The best bid, in one money for all traders whatever their wallets hold. A name without a
    // price counts as 0, which is under FOR_SALE.fromCents, so openings does not list it.
    return this.world.prices.ladder(hashName, undefined, 1)?.bids[0]?.[0] ?? 0;
  }
}
