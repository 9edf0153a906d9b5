import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import { csfloatDeliveryStatus } from '#engine/db/csfloat/delivery-view.ts';
import { isOpenTrade, type Trade } from '#sandbox/csfloat/state.ts';
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { float, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { isLive, OFFER, TRADE } from '#sandbox/steam/trades/state.ts';
import { json } from '#sandbox/web/simulated-web.ts';
import type { Area } from './area.ts';
import { AskedPrices } from './asked-prices.ts';
import { CsfloatJudge } from './csfloat-judge.ts';
import { UNANSWERED, UNANSWERED_MS } from './unanswered.ts';

const PAINT = 282;
const FIRST_ASSET_ID = 66_000_000_000;
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 86_400_000;
/** By then every venue has answered again, and whoever was signed out is back. */
const LONGEST_TROUBLE_MS = 12 * HOUR_MS;
/** From here on CSFloat takes orders in round prices only. */
const MOST_ORDER_CENTS = 500;
const NAMES = [
  'Fever Case',
  'Kilowatt Case',
  'AK-47 | Redline (Field-Tested)',
  'AWP | Asiimov (Well-Worn)',
];

/** Listings, buy orders and the delivery of sales on CSFloat. */
export const csfloat: Area = ({ rig, ask, pick, random, commandId, fault }) => {
  const { csfloat: venue, market, steam, trades, state, web } = rig.world;
  const prices = new AskedPrices(random);
  const judge = new CsfloatJudge(rig, prices, fault);
  const recent: string[] = [];
  const newId = () => {
    const id = commandId();
    recent.push(id);
    return id;
  };
  let made = 0;
  const newRifle = (casketId: string | null = null) => {
    made += 1;
    const attributes = { 6: float(PAINT), 7: float(made % 1000), 8: float(0.16 + made / 100_000) };
    return steamItem(String(FIRST_ASSET_ID + made), 7, { casketId, attributes });
  };
  const connect = (accountId: string) =>
    ask({
      type: 'marketplace.connect',
      accountId,
      venue: 'csfloat',
      apiKey: venue.account(accountId).apiKey,
    });
  for (const { accountName, items } of state.accounts) {
    const unit = items.find(({ defIndex }) => defIndex === STORAGE_UNIT);
    items.push(...Array.from({ length: 40 }, (_, at) => newRifle(at < 10 ? null : unit?.id)));
    venue.account(accountName).balanceCents = 100_000_000;
  }
  for (const [at, { accountName }] of state.accounts.entries())
    Object.assign(venue.account(accountName), {
      acceptsTogether: at > 0,
      buyersUseExtension: at % 2 === 1,
    });

  const ledger = () => new CsfloatLedger(rig.database);
  const list = (accountId: string, localIds: readonly string[]) => {
    const members = localIds.map((localId) => ({
      accountId,
      localId,
      priceCents: prices.ask(localId),
    }));
    ask({ type: 'csfloat.list', commandId: newId(), members });
  };
  const reprice = (accountId: string, listingId: string) => {
    const priceCents = prices.ask(listingId);
    // Its item may be listed anew, at this price or, once that is taken back, at the one of before. The
    // desk may find the item only later, and what its owner has changed has another asset id by now.
    const listed = venue.stall(accountId).find(({ id }) => id === listingId);
    const localId = ledger().contract(accountId, listingId)?.local_id;
    for (const wish of [listed?.item.asset_id, localId]) {
      if (!listed || !wish) continue;
      prices.alsoFor(wish, priceCents);
      prices.alsoFor(wish, listed.price);
    }
    const commandId = newId();
    ask({ type: 'csfloat.reprice', commandId, accountId, listingId, priceCents, force: true });
  };
  /** Often the trader wants another price, or none, while CSFloat has not answered the first request. */
  const thinkAgain = (accountId: string, localIds: readonly string[], route: string) => {
    const commandId = recent.at(-1);
    if (commandId === undefined || random() < 0.6) return;
    web.arrange(route, pick(UNANSWERED) ?? 'silent');
    void rig.clock.sleep(random() ** 2 * UNANSWERED_MS).then(() => {
      const mood = random();
      if (mood < 0.2) return ask({ type: 'command.stop', commandId });
      for (const localId of localIds) {
        const listing = ledger()
          .contractsFor(accountId, localId, '')
          .find(({ state }) => state === 'listed');
        if (!listing) list(accountId, [localId]);
        else if (mood < 0.4) {
          const { listing_id: listingId } = listing;
          ask({ type: 'csfloat.cancel', commandId: newId(), accountId, listingId });
        } else reprice(accountId, listing.listing_id);
      }
    });
  };

  const openSales = (accountId: string) => judge.sales(accountId).filter(isOpenTrade);
  const deliveryOf = (accountId: string, { id }: Trade) => ledger().deliveryOf(accountId, id);
  const press = (accountId: string, sale: Trade) => {
    const operationId = deliveryOf(accountId, sale);
    if (operationId) ask({ type: 'csfloat.deliveryRefresh', accountId, operationId });
    else ask({ type: 'csfloat.deliver', accountId, commandId: newId(), tradeId: sale.id });
  };
  /** The phone confirms, or the buyer accepts: whichever an offer waits for. */
  const answerOffers = (accountId: string, sale: Trade) => {
    for (const { id, state } of venue.offersOf(accountId, sale).filter(isLive).slice(0, 1)) {
      if (state === OFFER.toConfirm) trades.confirm(id);
      // He leaves the desk time to take back what he would get for nothing.
      else if (!judge.isPartlyUnpaid(accountId, id)) trades.accept(id);
    }
  };
  /** The buyer wants out once the sale was accepted, and the seller, who can't know, goes on. */
  const changeMind = async (accountId: string, sale: Trade) => {
    for (let tries = 0; sale.state === 'queued' && tries < 5; tries += 1) {
      ask({ type: 'csfloat.refresh', accountId, eligibility: false });
      await rig.clock.sleep(MINUTE_MS);
      press(accountId, sale);
      await rig.clock.sleep(MINUTE_MS);
    }
    if (!isOpenTrade(sale) || sale.verify_sale_at) return;
    venue.buyerAsksToCancel(accountId, sale.id);
    judge.leftAtMs.set(sale.id, venue.nowMs());
    await rig.clock.sleep(random() * MINUTE_MS);
    press(accountId, sale);
  };
  /** CSFloat refunds a buyer who is late, and he takes the item all the same. */
  const acceptTooLate = async (accountId: string, sale: Trade) => {
    const offer = venue.offersOf(accountId, sale).find((one) => one.state === OFFER.active);
    if (!offer) return;
    venue.endSale(accountId, sale.id, 'failed');
    await rig.clock.sleep(random() ** 2 * HOUR_MS);
    if (offer.state !== OFFER.active) return;
    trades.accept(offer.id);
    judge.unpaid.add(sale.id);
  };
  /**
   * Somebody buys two items. Their seller sends both in one offer from CSFloat's own app, has the desk
   * deliver one of them, and CSFloat refunds the other.
   */
  const refundOneOfTwo = async (accountId: string) => {
    const { items, hasFamilyView } = steam.account(accountId);
    // Steam would let nobody take that offer back.
    if (hasFamilyView) return;
    const [kept, refunded] = venue
      .stall(accountId)
      .filter(({ item }) => items.some((one) => one.id === item.asset_id && !one.casketId))
      .slice(0, 2)
      .map(({ id }) => venue.buyerBuys(accountId, id));
    if (!kept || !refunded) return;
    const offer = venue.deliver(accountId, kept.id, refunded.id);
    if (offer.state === OFFER.toConfirm) trades.confirm(offer.id);
    // Else the other sale would fail within hours too, and end the offer.
    kept.steam_offer.deadline_at = new Date(venue.nowMs() + 2 * DAY_MS).toISOString();
    ask({ type: 'csfloat.refresh', accountId, eligibility: false });
    await rig.clock.sleep(MINUTE_MS);
    press(accountId, kept);
    await rig.clock.sleep(random() * 10 * MINUTE_MS);
    if (isOpenTrade(refunded)) venue.endSale(accountId, refunded.id, 'failed');
    await rig.clock.sleep(LONGEST_TROUBLE_MS);
    if (judge.isPartlyUnpaid(accountId, offer.id))
      fault(`offer ${offer.id} still gives an item whose buyer was refunded half a day ago`);
  };
  /** CSFloat hides a stall by itself as well, and its owner may take something off meanwhile. */
  const hideStall = async (accountId: string) => {
    const account = venue.account(accountId);
    Object.assign(account, random() < 0.7 ? { away: true } : { stallPublic: false });
    await rig.clock.sleep(random() * DAY_MS);
    const listing = random() < 0.3 ? pick(venue.stall(accountId)) : undefined;
    if (listing) venue.delist(accountId, listing.id);
    await rig.clock.sleep(random() * HOUR_MS);
    Object.assign(account, { away: false, stallPublic: true });
  };
  /** CSFloat's lists lack something for a while that is still there. */
  const leaveOut = async (accountId: string) => {
    const account = venue.account(accountId);
    const things = [...venue.stall(accountId), ...account.buyOrders, ...openSales(accountId)];
    account.leftOut = [pick(things), pick(things)].flatMap((thing) => thing?.id ?? []);
    await rig.clock.sleep(random() ** 2 * 6 * HOUR_MS);
    account.leftOut = [];
  };
  /**
   * Some sellers never send what was bought, and some trades are reversed within their week: far more than
   * at the venue, so that a short run meets both.
   */
  const sellerAnswers = async (accountId: string, { id }: Trade) => {
    // Nobody accepts an offer in Family View.
    if (random() < 0.3 || steam.account(accountId).hasFamilyView) {
      venue.endSale(accountId, id, random() < 0.8 ? 'failed' : 'cancelled');
      return;
    }
    const trade = trades.accept(venue.sellerSends(accountId, id).id);
    if (random() < 0.6) return;
    await rig.clock.sleep(random() ** 2 * 7 * DAY_MS);
    if (trade?.status !== TRADE.complete) return;
    trades.reverse(trade.id);
    await rig.clock.sleep(random() * DAY_MS);
    // Only where somebody reports it does CSFloat pay the buyer back.
    if (random() < 0.5 && isOpenTrade(venue.trade(accountId, id)))
      venue.endSale(accountId, id, 'failed');
  };
  /** The week that Steam may take a trade back is over. */
  const verify = (accountId: string) => {
    for (const sale of openSales(accountId)) sale.verify_sale_at &&= rig.clock.text();
  };
  const move = (weight: number, play: (accountId: string, account: SteamAccount) => void) => ({
    weight,
    play: (account: SteamAccount) => play(account.accountName, account),
  });
  const onListing = (weight: number, play: (accountId: string, listingId: string) => void) =>
    move(weight, (accountId) => {
      const listing = pick(venue.stall(accountId));
      if (listing) play(accountId, listing.id);
    });
  const onOrder = (weight: number, play: (accountId: string, orderId: string) => void) =>
    move(weight, (accountId) => {
      const order = pick(venue.account(accountId).buyOrders);
      if (order) play(accountId, order.id);
    });
  const onSale = (weight: number, play: (accountId: string, sale: Trade) => void) =>
    move(weight, (accountId) => {
      const sale = pick(openSales(accountId).filter((one) => !one.verify_sale_at));
      if (sale) play(accountId, sale);
    });
  /** On CSFloat's own pages, with what stands nowhere yet. */
  const listByHand = (accountId: string) => {
    const { items, steamId64 } = steam.account(accountId);
    const sold = openSales(accountId).map(({ contract }) => contract);
    const promised = [
      ...market.listings(accountId).map(({ assetId }) => assetId),
      ...[...venue.stall(accountId), ...sold].map(({ item }) => item.asset_id),
    ];
    const free = items
      .filter(({ id, defIndex }) => defIndex !== STORAGE_UNIT && !promised.includes(id))
      .filter(({ id }) => trades.canGive(steamId64, id));
    const item = pick(free);
    if (item) venue.list(accountId, item.id, prices.ask('by hand'));
  };
  /** Mostly the buyer gets his item at once. What was sold last may still wait for that. */
  const sellByHand = (accountId: string, listingId: string) => {
    const sale = venue.buyerBuys(accountId, listingId);
    if (random() < 0.3 || !trades.canGive(sale.seller_id, sale.contract.item.asset_id)) return;
    const { id } = venue.deliver(accountId, sale.id);
    trades.confirm(id);
    trades.accept(id);
  };

  return {
    moves: {
      listOnCsfloat: move(10, (accountId) => {
        const rifles = rig.database
          .items(accountId)
          .filter(({ paint_index, location }) => paint_index === PAINT && location !== 'MISSING');
        const picked = new Set([pick(rifles), random() < 0.3 ? pick(rifles) : undefined]);
        const localIds = [...picked].flatMap((item) => (item?.asset_id ? [item.local_id] : []));
        if (localIds.length === 0) return;
        list(accountId, localIds);
        thinkAgain(accountId, localIds, 'csfloat-list');
      }),
      repriceOnCsfloat: onListing(4, (accountId, listingId) => {
        reprice(accountId, listingId);
        const localId = ledger().contract(accountId, listingId)?.local_id;
        if (localId) thinkAgain(accountId, [localId], 'csfloat-reprice');
      }),
      delistOnCsfloat: onListing(2, (accountId, listingId) => {
        if (random() < 0.2) venue.delist(accountId, listingId);
        else ask({ type: 'csfloat.cancel', commandId: newId(), accountId, listingId });
      }),
      saleOnCsfloat: onListing(4, (accountId, listingId) => {
        const sale = venue.buyerBuys(accountId, listingId);
        steam.give(accountId, newRifle());
        if (random() < 0.4) void changeMind(accountId, sale);
      }),
      deliver: onSale(12, press),
      deliverAll: move(4, (accountId) => {
        const sales = openSales(accountId).slice(0, 100);
        const deliveries = sales.map(({ id }) => ({ commandId: newId(), tradeId: id }));
        if (sales.length > 0) ask({ type: 'csfloat.deliverMany', accountId, deliveries });
      }),
      answerDelivery: onSale(8, answerOffers),
      buyerLeaves: onSale(2, (accountId, sale) => void changeMind(accountId, sale)),
      // Some sellers send with CSFloat's own app, and some on Steam, of which nobody tells CSFloat.
      sentElsewhere: move(2, (accountId) => {
        const { items } = steam.account(accountId);
        const isFree = (sale: Trade) =>
          items.some(({ id, casketId }) => id === sale.contract.item.asset_id && !casketId) &&
          !venue.offersOf(accountId, sale).some(isLive);
        const free = openSales(accountId).filter(
          (sale) => !sale.verify_sale_at && !sale.wait_for_cancel_ping && isFree(sale),
        );
        const [first, ...others] = free.map(({ id }) => id).slice(0, 1 + Math.floor(random() * 3));
        if (!first) return;
        if (random() < 0.7) venue.deliver(accountId, first, ...others);
        else {
          const { buyer_id: to, contract } = venue.accept(accountId, first);
          trades.send({ from: accountId, to, gives: [contract.item.asset_id] });
        }
      }),
      saleEnds: onSale(1, (accountId, sale) => venue.endSale(accountId, sale.id)),
      cannotDeliver: onSale(1, (accountId, sale) => {
        const operationId = deliveryOf(accountId, sale);
        if (operationId) ask({ type: 'csfloat.cannotDeliver', accountId, operationId });
      }),
      verifySales: move(1, verify),
      listByHand: move(0, listByHand),
      sellByHand: onListing(0, sellByHand),
      orderByHand: move(0, (accountId) => {
        const price = prices.ask('by hand', MOST_ORDER_CENTS);
        venue.placeBuyOrder(accountId, { market_hash_name: pick(NAMES), price, qty: 2 });
      }),
      orderOnCsfloat: move(3, (accountId) => {
        const marketHashName = pick(NAMES) ?? '';
        const quantity = 1 + Math.floor(random() * 3);
        const maxPriceCents = prices.ask(`${quantity} ${marketHashName}`, MOST_ORDER_CENTS);
        const terms = { marketHashName, quantity, maxPriceCents };
        ask({ type: 'csfloat.buyOrderCreate', commandId: newId(), accountId, ...terms });
      }),
      changeOrderOnCsfloat: onOrder(3, (accountId, orderId) => {
        const about = { commandId: newId(), accountId, orderId };
        if (random() < 0.5) ask({ type: 'csfloat.buyOrderCancel', ...about });
        else {
          const maxPriceCents = prices.ask(`4 ${orderId}`, MOST_ORDER_CENTS);
          ask({ type: 'csfloat.buyOrderEdit', ...about, maxPriceCents, quantity: 4 });
        }
      }),
      fillOnCsfloat: onOrder(4, (accountId, orderId) => {
        const isThere = () => venue.account(accountId).buyOrders.some(({ id }) => id === orderId);
        do venue.sellerFills(accountId, orderId);
        while (isThere() && random() < 0.5);
        if (!isThere()) judge.filled.add(orderId);
      }),
      sellerAnswers: move(4, (accountId) => {
        const bought = pick(judge.purchases(accountId).filter(({ state }) => state === 'queued'));
        if (bought) void sellerAnswers(accountId, bought);
      }),
      refundedBuyerAccepts: onSale(3, (accountId, sale) => void acceptTooLate(accountId, sale)),
      refundOneOfTwo: move(3, (accountId) => void refundOneOfTwo(accountId)),
      hideStall: move(1, (accountId) => void hideStall(accountId)),
      shortList: move(2, (accountId) => void leaveOut(accountId)),
      // The full list of trades often stalls, and the short one may be refused alone.
      tradesStall: move(2, () => {
        const times = 1 + Math.floor(random() * 20);
        if (random() < 0.7) web.arrange('csfloat-full-trades', 'silent', times);
        else web.arrange('csfloat-trades', json({ code: 1, message: 'forbidden' }, 403), times);
      }),
      stopOnCsfloat: move(1, () => {
        const id = pick(recent.slice(-3));
        if (id) ask({ type: 'command.stop', commandId: id });
      }),
      troubleCsfloat: move(1, (accountId) => {
        const account = venue.account(accountId);
        if (random() < 0.2) connect(accountId);
        else account.balanceCents = random() < 0.5 ? 100 : 100_000_000;
      }),
    },

    begin: () => rig.accountIds.forEach(connect),

    windDown() {
      for (const accountId of rig.accountIds) {
        Object.assign(venue.account(accountId), { away: false, stallPublic: true, leftOut: [] });
        verify(accountId);
        for (const sale of judge.sales(accountId)) {
          const id = deliveryOf(accountId, sale);
          const view = id === undefined ? null : csfloatDeliveryStatus(rig.database, id);
          if (isOpenTrade(sale)) {
            // No clock ends a sale from here on: the desk delivers it, unless it has a reason not to.
            sale.created_at = rig.clock.text();
            sale.steam_offer.deadline_at &&= new Date(venue.nowMs() + DAY_MS).toISOString();
            answerOffers(accountId, sale);
            if (judge.isExcused(accountId, sale, view)) venue.endSale(accountId, sale.id);
          }
          if (isOpenTrade(sale) || judge.isUnderWay(id)) press(accountId, sale);
        }
        ask({ type: 'csfloat.refresh', accountId, eligibility: false });
      }
    },

    judge: () => rig.accountIds.flatMap((accountId) => judge.faultsOf(accountId)),
  };
};
