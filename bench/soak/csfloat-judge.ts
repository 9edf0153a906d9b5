import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import { saleEnding } from '#engine/db/csfloat/sales.ts';
import { PURCHASE_UNDONE } from '#engine/db/csfloat/undone-purchases.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { steps } from '#engine/db/work/steps.ts';
import { isSold } from '#sandbox/csfloat/csfloat.ts';
import { isOpenTrade, type Trade } from '#sandbox/csfloat/state.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import type { SteamItem } from '#sandbox/steam/items.ts';
import { isLive, OFFER, TRADE } from '#sandbox/steam/trades/state.ts';
import type { HeardRequest } from '#sandbox/web/simulated-web.ts';
import type { CsfloatDeliveryView } from '#shared/answers/csfloat.ts';
import type { AskedPrices } from './asked-prices.ts';
import { stoppedUnseen } from './unanswered.ts';

/** Why a sale may stay undelivered: its attempts are spent, or people have done otherwise. */
const EXCUSES =
  /after \d attempts|Send the item from CSFloat|declared undeliverable|listed on the Steam market|before you changed it|in trade offer|asked CSFloat to cancel|names Steam offer/;

/**
 * Changes that went out more than once. A listing is tried anew only after a clear refusal, and one at a
 * wrong price is taken off however often that takes.
 */
const SENT_TWICE = `
  SELECT hop.id FROM work_step AS hop
  JOIN action ON action.step_id = hop.id JOIN attempt ON attempt.action_id = action.id
  JOIN command ON command.id = hop.command_id
  WHERE hop.account_id = ? AND hop.kind = command.kind AND hop.kind GLOB 'CSFLOAT_*'
    AND attempt.outcome IS NOT 'DEFINITIVELY_REJECTED'
    AND NOT (hop.kind = 'CSFLOAT_CANCEL' AND hop.params_json ->> '$.corrects' IS NOT NULL)
  GROUP BY hop.id HAVING COUNT(*) > 1`;

/** Changes that were given up for a new key, though nobody had connected one since they were asked for. */
const KEY_UNCHANGED = `
  SELECT hop.kind || ' ' || hop.id FROM work_step AS hop
  WHERE account_id = ? AND reason LIKE 'Connection changed%' AND NOT EXISTS (
    SELECT 1 FROM event
    WHERE account_id = hop.account_id AND kind = 'marketplace-connected'
      AND payload_json ->> '$.generation' > hop.params_json ->> '$.generation'
  )`;

const PRICED = new Set(['csfloat-list', 'csfloat-reprice', 'csfloat-order', 'csfloat-order-edit']);

const LISTED = `
  SELECT target_id AS listingId, params_json ->> '$.assetId' AS assetId FROM work_step
  WHERE account_id = ? AND kind = 'CSFLOAT_CREATE' AND state = 'DONE'`;

/**
 * The price that was last taken on for an asset. What was refused at once never was. An item that its owner
 * has changed by hand is another asset, and may be listed beside what it was.
 */
const LAST_PRICE = `
  SELECT id, kind || ' ' || id AS name, state, params_json ->> '$.priceCents' AS priceCents
  FROM work_step
  WHERE account_id = ? AND params_json ->> '$.assetId' = ?
    AND kind IN ('CSFLOAT_CREATE', 'CSFLOAT_REPRICE')
    AND params_json ->> '$.isRefused' IS NULL
  ORDER BY rowid DESC LIMIT 1`;

/** What the trader was told of purchases that brought him nothing to keep. */
const UNDONE = `
  SELECT kind FROM event
  WHERE account_id = ? AND kind IN ('csfloat-purchase-lost', 'csfloat-purchase-reversed')
    AND payload_json ->> '$.csfloatPurchaseId' = ?`;

/** The buy orders that bought all, each with the purchases that the desk takes for its own. */
const FILLED = `
  SELECT order_id AS id, end_reason AS reason, GROUP_CONCAT(payload_json) AS fills
  FROM venue_order JOIN event USING (account_id)
  WHERE account_id = ? AND state = 'ENDED_FILLED'
    AND event.kind = 'csfloat-order-fill' AND payload_json ->> '$.orderId' = order_id
  GROUP BY order_id`;

interface FilledOrder {
  id: string;
  reason: string;
  fills: string;
}

interface LastPrice {
  id: string;
  name: string;
  state: string;
  priceCents: number;
}

/** Watches what the desk sends, and holds its record against what CSFloat and Steam know. */
export class CsfloatJudge {
  /** When the desk last asked Steam to list each asset. */
  private readonly soldOnSteamAtMs = new Map<string, number>();

  /** Sales whose buyer took the item after he was refunded, and buy orders that have bought all. */
  readonly unpaid = new Set<string>();
  readonly filled = new Set<string>();

  private readonly stopped: ReadonlySet<string>;

  /** When the buyer of a sale asked to cancel it. */
  readonly leftAtMs = new Map<string, number>();

  constructor(
    private readonly rig: EngineRig,
    private readonly prices: AskedPrices,
    private readonly fault: (sentence: string) => void,
  ) {
    this.stopped = stoppedUnseen(rig, 'CSFLOAT_CREATE');
    rig.world.web.listeners.add((request) => {
      this.hearPrice(request);
      for (const accountId of rig.accountIds) this.hear(accountId, request);
    });
  }

  sales(accountId: string): Trade[] {
    const { csfloat, steam } = this.rig.world;
    const { steamId64 } = steam.account(accountId);
    return csfloat.account(accountId).trades.filter(({ seller_id }) => seller_id === steamId64);
  }

  purchases(accountId: string): Trade[] {
    const { csfloat, steam } = this.rig.world;
    const { steamId64 } = steam.account(accountId);
    return csfloat.account(accountId).trades.filter(({ buyer_id }) => buyer_id === steamId64);
  }

  isUnderWay(commandId: string | undefined): boolean {
    return commandId !== undefined && !steps(this.rig.database, commandId).every(isFinalStep);
  }

  /** Whether an offer that the desk follows for one sale also gives an item whose buyer was refunded. */
  isPartlyUnpaid(accountId: string, offerId: string): boolean {
    const { database, world } = this.rig;
    const ledger = new CsfloatLedger(database);
    const isFollowed = ({ id }: Trade) =>
      steps(database, ledger.deliveryOf(accountId, id) ?? '').some(
        (hop) => hop.offer_id === offerId && !isFinalStep(hop),
      );
    const open = this.sales(accountId).filter(isOpenTrade);
    const isPaid = (item: SteamItem) => open.some(({ contract }) => isSold(contract.item, item));
    const offer = world.trades.offers(accountId).find(({ id }) => id === offerId);
    return (
      offer !== undefined &&
      isLive(offer) &&
      !offer.senderGives.every(isPaid) &&
      open.some(isFollowed)
    );
  }

  isExcused(accountId: string, sale: Trade, view: CsfloatDeliveryView | null): boolean {
    if (sale.verify_sale_at !== undefined) return false;
    const { csfloat, market, steam } = this.rig.world;
    const { asset_id: assetId } = sale.contract.item;
    // What its owner had put up for sale on both venues is with Steam's market.
    const isOnSteam = market.listings(accountId).some((listing) => listing.assetId === assetId);
    const isOffered = csfloat
      .offersOf(accountId, sale)
      .some(({ state }) => state === OFFER.accepted);
    const isAtHand = steam
      .account(accountId)
      .items.some(({ id, casketId }) => id === assetId && casketId === null);
    return !isOffered && (!isAtHand || isOnSteam || EXCUSES.test(view?.error ?? ''));
  }

  faultsOf(accountId: string): string[] {
    return [
      ...this.books(accountId),
      ...this.deliveries(accountId),
      ...this.undonePurchases(accountId),
    ].map((fault) => `${accountId} on CSFloat: ${fault}`);
  }

  /** What the desk sends to a price must be what somebody asked for at that price. */
  private hearPrice({ route, body, captures: [id] }: HeardRequest): void {
    if (!PRICED.has(route)) return;
    const { asset_id, market_hash_name, quantity, price, max_price } = JSON.parse(body);
    const about = id ?? this.rig.localIdOf(asset_id ?? '') ?? market_hash_name;
    const cents = price ?? max_price;
    const wishes = [quantity ? `${quantity} ${about}` : about, asset_id];
    if (!wishes.some((wish) => this.prices.wasAsked(wish, cents))) {
      this.fault(`${route} of ${about} went out at ${cents}, which nobody asked for`);
    }
  }

  private hear(accountId: string, { route, body, atMs }: HeardRequest): void {
    const { csfloat } = this.rig.world;
    if (route === 'market-sell') {
      const assetId = new URLSearchParams(body).get('assetid') ?? '';
      this.soldOnSteamAtMs.set(assetId, atMs);
      const promised = [
        ...csfloat.stall(accountId),
        ...this.sales(accountId)
          .filter(isOpenTrade)
          .map(({ contract }) => contract),
      ];
      if (promised.some(({ item }) => item.asset_id === assetId)) {
        this.fault(`${assetId} was listed on Steam while CSFloat had it`);
      }
    } else if (route === 'csfloat-list') {
      const { asset_id: assetId } = JSON.parse(body);
      if (this.isOnSteamByDesk(accountId, assetId)) {
        this.fault(`${assetId} was listed on CSFloat while Steam had it`);
      }
    } else if (route === 'trade-send') {
      const tradeId = new URLSearchParams(body).get('tradeoffermessage')?.split('#')[1];
      const sale = this.sales(accountId).find(({ id }) => id === tradeId);
      if (sale === undefined) return;
      const seen = new CsfloatLedger(this.rig.database).trade(accountId, sale.id)?.state_word;
      if (seen !== 'pending') this.fault(`sale ${sale.id} was sent while seen ${seen}`);
      // The desk reads the sale, and then sends: what comes between nobody can know.
      if (atMs - (this.leftAtMs.get(sale.id) ?? atMs) > 2000) {
        this.fault(`sale ${sale.id} was sent to a buyer who had left it`);
      }
      if (csfloat.offersOf(accountId, sale).some(isLive))
        this.fault(`sale ${sale.id} was sent twice`);
    }
  }

  private isOnSteamByDesk(accountId: string, assetId: string): boolean {
    const askedAtMs = this.soldOnSteamAtMs.get(assetId) ?? Number.NaN;
    return this.rig.world.market
      .listings(accountId)
      .some((one) => one.assetId === assetId && Math.abs(one.createdMs - askedAtMs) < 1000);
  }

  private *books(accountId: string): Generator<string> {
    const { database, world } = this.rig;
    const ledger = new CsfloatLedger(database);
    const { contracts, buyOrders, trades } = world.csfloat.account(accountId);
    const lastPrice = database.raw.prepare<[string, string], LastPrice>(LAST_PRICE);
    for (const { id, state, price, item } of contracts) {
      const known = ledger.contract(accountId, id);
      const last = lastPrice.get(accountId, item.asset_id);
      // However late an earlier price takes effect, it must not take the place of its correction.
      if (state === 'listed' && last?.state === 'DONE' && last.priceCents !== price)
        yield `listing ${id} costs ${price}, and ${last.name} is done at ${last.priceCents}`;
      if (state === 'listed' && last && this.stopped.has(last.id))
        yield `listing ${id} is for sale, though ${last.name} was stopped, and is ${last.state}`;
      // What came and went between two reads has left no trace.
      if (known === undefined && state === 'delisted') continue;
      if (known?.state !== state || known.price_cents !== price) {
        yield `listing ${id} is ${state} at ${price}, on record ${known?.state} at ${known?.price_cents}`;
      }
    }
    for (const { id, state, contract } of trades) {
      const known = ledger.trade(accountId, id);
      const cents = known && JSON.parse(known.data_json).listing.priceCents;
      if (known?.state_word !== state || cents !== contract.price) {
        yield `trade ${id} is ${state} at ${contract.price}, on record ${known?.state_word} at ${cents}`;
      }
    }
    const endOf = database.raw
      .prepare<[string, string], string>(
        'SELECT state FROM venue_order WHERE account_id = ? AND order_id = ?',
      )
      .pluck();
    for (const id of this.filled) {
      const state = endOf.get(accountId, id);
      // What came and went between two reads has left no trace.
      if (state !== undefined && state !== 'ENDED_FILLED')
        yield `buy order ${id} has bought everything, on record ${state}`;
    }
    const book = database.raw
      .prepare(`
        SELECT order_id || ': ' || quantity || ' at ' || price_cents FROM venue_order
        WHERE account_id = ? AND venue = 'csfloat' AND side = 'BUY' AND state = 'OPEN' ORDER BY 1`)
      .pluck()
      .all(accountId);
    const open = buyOrders.map(({ id, qty, price }) => `${id}: ${qty} at ${price}`);
    if (String(book) !== String(open)) yield `the buy orders are ${open}, on record ${book}`;
    for (const id of database.raw.prepare(SENT_TWICE).pluck().all(accountId))
      yield `${id} went out twice`;
    for (const change of database.raw.prepare(KEY_UNCHANGED).pluck().all(accountId))
      yield `${change} was given up for a new key, and there is none`;
    const listed = database.raw.prepare<[string], { listingId: string; assetId: string }>(LISTED);
    for (const { listingId, assetId } of listed.all(accountId)) {
      const listing = contracts.find(
        ({ id, item }) => id === listingId && item.asset_id === assetId,
      );
      if (!listing) yield `${assetId} was listed only on record`;
      else if (listing.state === 'listed' && this.isOnSteamByDesk(accountId, assetId))
        yield `${assetId} was left for sale here and on Steam`;
    }
  }

  private *deliveries(accountId: string): Generator<string> {
    const { csfloat } = this.rig.world;
    for (const sale of this.sales(accountId)) {
      const known = new CsfloatLedger(this.rig.database).trade(accountId, sale.id);
      const ending = known && saleEnding(this.rig.database, accountId, known);
      if (this.unpaid.has(sale.id) && ending !== 'unpaid') {
        yield `sale ${sale.id} is gone unpaid, on record ${ending}`;
      }
      if (isOpenTrade(sale)) yield `sale ${sale.id} is left ${sale.state}`;
      else if (
        csfloat
          .offersOf(accountId, sale)
          .some((one) => isLive(one) && one.message.endsWith(sale.id))
      ) {
        yield `the offer of the ${sale.state} sale ${sale.id} can still be accepted`;
      }
    }
    if (csfloat.state.tooFast.length > 0) yield `asked too fast on ${csfloat.state.tooFast[0]}`;
  }

  /** What never came, or went back, is told as just that, and no buy order that made it as filled. */
  private *undonePurchases(accountId: string): Generator<string> {
    const { raw } = this.rig.database;
    const toldOf = raw.prepare<[string, string], string>(UNDONE).pluck();
    const undoneIds: string[] = [];
    for (const bought of this.purchases(accountId)) {
      const ending = this.undoing(bought);
      const told = toldOf.all(accountId, bought.id);
      if (ending) undoneIds.push(bought.id);
      if (String(told) !== ending) yield `purchase ${bought.id} is "${ending}", told as "${told}"`;
    }
    for (const { id, reason, fills } of raw.prepare<[string], FilledOrder>(FILLED).all(accountId)) {
      const isUndone = undoneIds.some((purchaseId) => fills.includes(purchaseId));
      if (isUndone !== (reason === PURCHASE_UNDONE))
        yield `buy order ${id} is told as filled by ${fills}: ${reason}`;
    }
  }

  private undoing({ state, contract }: Trade): string {
    const brought = this.rig.world.trades.state.trades.find(({ senderGives }) =>
      senderGives.some(({ id }) => id === contract.item.asset_id),
    );
    if (brought) return brought.status === TRADE.reversed ? 'csfloat-purchase-reversed' : '';
    return state === 'failed' || state === 'cancelled' ? 'csfloat-purchase-lost' : '';
  }
}
