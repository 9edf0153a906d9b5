import { steamBucketStates } from '#engine/db/orders/listings.ts';
import { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import { EVENT, type Listing, priceStepsOf } from '#sandbox/steam/market/state.ts';
import type { AskedPrices } from './asked-prices.ts';
import { stoppedUnseen } from './unanswered.ts';

/** The states that the record may give a listing that stands so on the market. */
const ON_RECORD: Record<Listing['state'], RegExp> = {
  active: new RegExp(`^${steamBucketStates.ACTIVE}$`),
  'on-hold': new RegExp(`^${steamBucketStates.ON_HOLD}$`),
  'to-confirm': new RegExp(`^${steamBucketStates.PENDING_CONFIRMATION}$`),
  sold: /^ENDED_FILLED$/,
  cancelled: /^ENDED_(CANCELLED|LAPSED)/,
  declined: /^ENDED_(CANCELLED|LAPSED)/,
};

interface Sent {
  id: string;
  kind: string;
  state: string;
  error: string | null;
  localId: string | null;
  assetId: string | null;
  listingId: string | null;
  priceCents: number | null;
  /** In which the price is meant. Null where the wallet had never been read. */
  currency: number | null;
  firstAt: string;
  attempts: number;
}

const SENT = `
  SELECT action.id, action.kind, action.state, action.error, hop.local_id AS localId,
    (SELECT asset_id FROM venue_order
      WHERE account_id = action.account_id AND action_id = action.id) AS assetId,
    action.params_json ->> '$.listingId' AS listingId,
    action.params_json ->> '$.priceReceiveCents' AS priceCents,
    COALESCE(action.params_json ->> '$.currency', member.input_json ->> '$.currency') AS currency,
    MIN(attempt.started_at) AS firstAt, COUNT(*) AS attempts
  FROM action JOIN attempt ON attempt.action_id = action.id
  LEFT JOIN work_step AS hop ON hop.id = action.step_id
  LEFT JOIN command_member AS member ON member.command_id = hop.command_id
    AND member.account_id = hop.account_id AND member.local_id = hop.local_id
  WHERE action.account_id = ?
    AND action.kind IN ('CREATE_SELL_LISTING', 'REMOVE_SELL_LISTING', 'UPDATE_SELL_LISTING_PRICE')
  GROUP BY action.id ORDER BY firstAt`;

/** Price changes that failed on an answer by which Steam only puts them off, and which can be read. */
const PUT_OFF_AT_LAST = `
  SELECT action.id, error FROM action JOIN attempt ON attempt.rowid = (
    SELECT MAX(rowid) FROM attempt WHERE action_id = action.id
  )
  WHERE account_id = ? AND kind = 'UPDATE_SELL_LISTING_PRICE' AND state = 'FAILED'
    AND response_ref ->> '$.body.data.eResult' = 1
    AND response_ref ->> '$.body.data.eUpdateResult' IN (10, 40, 44, 84)`;

/**
 * Why such a change is not tried again: people have done otherwise, a day is over, or it was paused twice.
 * What was proven absent goes out again, and has this for its end only where its work was stopped.
 */
const OVERTAKEN =
  /superseded|proved-not-applied|command-stopped|sold while|left the market|not live on|no longer on|already at that price|neither the price|ask again|refused the price change twice/;

/** An attempt is on record before it is sent. */
const BEING_SENT = `
  SELECT id FROM action WHERE kind = 'CREATE_SELL_LISTING' AND state = 'RUNNING' AND target_id = ?`;

/** The same for a new price of a listing. */
const BEING_REPRICED = `
  SELECT id FROM action
  WHERE kind = 'UPDATE_SELL_LISTING_PRICE' AND state = 'RUNNING'
    AND params_json ->> '$.listingId' = ?`;

/** The prices that were taken on for an item after that which is being sent. */
const NEWER_PRICES = `
  SELECT newer.kind || ' ' || newer.id FROM work_step AS hop
  JOIN command AS older ON older.id = hop.command_id
  JOIN command_member AS member
    ON member.account_id = hop.account_id AND member.local_id = hop.local_id
  JOIN command AS newer ON newer.id = member.command_id
  WHERE hop.action_id = ? AND newer.rowid > older.rowid AND NOT newer.preparing
    AND newer.kind IN ('LIST', 'RELIST', 'REPRICE') AND newer.state <> 'REJECTED'
    AND member.state NOT IN ('DRAFT', 'REJECTED')`;

/** The price that was last taken on for each thing that is for sale. */
const LAST_PRICES = `
  SELECT listing.venue_order_id AS listingId, command.kind || ' ' || command.id AS name,
    member.state, member.price_receive_cents AS priceCents,
    member.input_json ->> '$.currency' AS currency,
    (SELECT id FROM work_step WHERE command_id = command.id AND kind = 'LIST'
      AND account_id = member.account_id AND local_id = member.local_id) AS hopId
  FROM venue_order AS listing
  JOIN command_member AS member
    ON member.account_id = listing.account_id AND member.local_id = listing.local_id
  JOIN command ON command.id = member.command_id
  WHERE listing.account_id = ? AND command.rowid = (
    SELECT MAX(command.rowid) FROM command_member AS asked
    JOIN command ON command.id = asked.command_id
    WHERE asked.account_id = listing.account_id AND asked.local_id = listing.local_id
      AND command.kind IN ('LIST', 'RELIST', 'REPRICE') AND NOT command.preparing
      AND command.state <> 'REJECTED' AND asked.state NOT IN ('DRAFT', 'REJECTED'))`;

interface LastPrice {
  listingId: string | null;
  name: string;
  state: string;
  priceCents: number;
  currency: number | null;
  hopId: string | null;
}

/** What Steam had said yes to stays for sale, and so does what it did not take off again. */
const LEFT_FOR_SALE = `
  SELECT 1 FROM work_step AS hop JOIN attempt ON attempt.action_id = hop.action_id
  WHERE hop.id = @hopId AND outcome = 'SUBMITTED'
  UNION ALL
  SELECT 1 FROM action WHERE account_id = @accountId AND kind = 'REMOVE_SELL_LISTING'
    AND state = 'FAILED' AND params_json ->> '$.listingId' = @listingId`;

/** In which currency the price of a sale is meant, and what the desk had last read of the wallet. */
const MEANT = `
  SELECT member.account_id AS accountId, member.input_json ->> '$.currency' AS meant,
    wallet.currency AS known, wallet.observed_at AS knownAt
  FROM work_step AS hop
  JOIN command_member AS member ON member.command_id = hop.command_id
    AND member.account_id = hop.account_id AND member.local_id = hop.local_id
  JOIN wallet_snapshot AS wallet ON wallet.id = (
    SELECT MAX(id) FROM wallet_snapshot WHERE account_id = member.account_id
  )
  WHERE hop.action_id = ?`;

interface Meant {
  accountId: string;
  meant: number | null;
  known: number;
  knownAt: string;
}

/** So old a look at the wallet may be when a price goes out, and so long the request takes. */
const WALLET_KNOWN_MS = 6 * 60_000;

/** A price that was meant in dollars is none in yen. */
function isInMoneyOf(request: Sent, listing: Listing): boolean {
  return (request.currency ?? listing.currency) === listing.currency;
}

/** Holds the record of listings, their changes and their money against what the market did. */
export class ListingsJudge {
  /** By listing: every price it was made with or given. */
  private readonly prices = new Map<string, number[]>();
  private readonly elsewhere = new Set<string>();
  private readonly pricedElsewhere = new Set<string>();
  private readonly stopped: ReadonlySet<string>;
  /** How often the desk has asked Steam to list an item, by what the record calls it. */
  private readonly requests = new Map<string, number>();
  /** Which action asked for which asset. The world's clock tells when, since the desk's is set at times. */
  private readonly askedBy: { actionId: string | undefined; assetId: string; atMs: number }[] = [];

  constructor(
    private readonly rig: EngineRig,
    private readonly asked: AskedPrices,
    private readonly fault: (sentence: string) => void,
  ) {
    const { market, web } = rig.world;
    web.listeners.add(({ route, body, atMs }) => {
      if (route === 'market-reprice') this.checkNewest(BEING_REPRICED, JSON.parse(body).mp[0]);
      if (route !== 'market-sell') return;
      const assetId = new URLSearchParams(body).get('assetid') ?? '';
      const item = rig.localIdOf(assetId) ?? assetId;
      this.requests.set(item, (this.requests.get(item) ?? 0) + 1);
      const actionId = rig.database.raw.prepare<[string], string>(BEING_SENT).pluck().get(item);
      this.askedBy.push({ actionId, assetId, atMs });
      this.checkNewest(BEING_SENT, item);
      if (actionId !== undefined) this.checkCurrency(actionId);
    });
    this.stopped = stoppedUnseen(rig, 'LIST');
    const reprice = market.reprice.bind(market);
    market.reprice = (accountId, listingId, priceCents) => {
      const listing = market.listings(accountId).find(({ id }) => id === listingId);
      const before = listing && this.pricesOf(listing);
      reprice(accountId, listingId, priceCents);
      if (listing) this.prices.set(listingId, [...(before ?? []), listing.priceCents]);
    };
  }

  /** Whoever has corrected a price no longer wants the old one, whatever became of the new. */
  private checkNewest(beingSent: string, about: string): void {
    const { raw } = this.rig.database;
    const actionId = raw.prepare<[string], string>(beingSent).pluck().get(about);
    if (actionId === undefined) return;
    const newer = raw.prepare<[string], string>(NEWER_PRICES).pluck().get(actionId);
    if (newer) this.fault(`${actionId} went out after ${newer} had been taken on`);
  }

  /** Steam takes a price for one in the wallet's currency, whatever it was meant in. */
  private checkCurrency(actionId: string): void {
    const { database, world, deskTime } = this.rig;
    const sale = database.raw.prepare<[string], Meant>(MEANT).get(actionId);
    if (!sale?.meant || sale.meant === world.market.account(sale.accountId).wallet.currency) return;
    const knownForMs = deskTime().getTime() - Date.parse(sale.knownAt);
    if (sale.known !== sale.meant || knownForMs > WALLET_KNOWN_MS) {
      this.fault(
        `${actionId} went out at a price in currency ${sale.meant}, which the wallet left`,
      );
    }
  }

  /** What its owner has priced by hand no longer has to cost what he had asked the desk for. */
  repricedElsewhere({ id }: Listing): void {
    this.pricedElsewhere.add(id);
  }

  book(): VenueOrders {
    return new VenueOrders(this.rig.database);
  }

  madeElsewhere({ id }: Listing): void {
    this.elsewhere.add(id);
  }

  /** A lower price that is one tap away must be one that the desk has not called withdrawn. */
  pendingPrice(accountId: string, listingId: string): string[] {
    const listing = this.rig.world.market.listings(accountId).find(({ id }) => id === listingId);
    const change = this.sent(accountId).findLast(
      (one) => one.listingId === listingId && one.priceCents === listing?.pendingPriceCents,
    );
    if (change && (change.state !== 'FAILED' || change.error === 'withdrawal-unheard')) return [];
    return [`${listingId} waits for a price whose change ${change?.id} ended as ${change?.error}`];
  }

  faultsOf(accountId: string): string[] {
    const waiting = this.rig.world.market.waiting(accountId);
    return [
      ...this.orders(accountId),
      ...this.actions(accountId),
      ...this.lastPrices(accountId),
      ...this.money(accountId),
      ...waiting
        .filter(({ kind }) => kind === 'LISTING_PRICE_CHANGE')
        .flatMap(({ id }) => this.pendingPrice(accountId, id)),
    ].map((fault) => `${accountId}: ${fault}`);
  }

  private *orders(accountId: string): Generator<string> {
    const book = this.book();
    const { market } = this.rig.world;
    const standing = new Set(market.listings(accountId).map(({ id }) => id));
    for (const { id, state, priceCents, feeCents } of market.account(accountId).listings) {
      const order = book.byVenueId(accountId, 'steam', id);
      // What came and went between two walks is in the history alone.
      if (order === undefined && !standing.has(id)) continue;
      if (!ON_RECORD[state].test(order?.state ?? '')) {
        yield `listing ${id} is ${state}, on record ${order?.state}`;
      }
      if (!standing.has(id)) continue;
      const known = book.steamListing(accountId, id);
      const costs = `${priceCents}, with the fee ${priceCents + feeCents}`;
      const recorded = `${known?.price_cents}, with the fee ${known?.buyer_price_cents}`;
      if (costs !== recorded) yield `listing ${id} costs ${costs}; on record ${recorded}`;
    }
    for (const order of book.standingOrders(accountId, 'steam')) {
      if (order.side === 'SELL' && !standing.has(order.venue_order_id ?? '')) {
        yield `order ${order.order_id} is ${order.state} only on record`;
      }
    }
  }

  private *actions(accountId: string): Generator<string> {
    const { listings, wallet } = this.rig.world.market.account(accountId);
    const sent = this.sent(accountId);
    for (const { id, localId, priceCents, currency } of sent) {
      if (priceCents === null) continue;
      const { stepCents } = priceStepsOf({ ...wallet, currency: currency ?? wallet.currency });
      if (!this.asked.wasAsked(localId ?? '', priceCents))
        yield `${id} went out at ${priceCents}, which nobody asked for`;
      if (priceCents % stepCents !== 0)
        yield `${id} went out at ${priceCents}, off the steps of ${stepCents} of its wallet`;
    }
    // Steam refuses a second listing of an item, but the desk must not even ask for one.
    const creations = sent.filter(({ kind }) => kind === 'CREATE_SELL_LISTING');
    for (const localId of new Set(creations.map((one) => one.localId ?? ''))) {
      const attempts = creations.reduce(
        (sum, one) => sum + (one.localId === localId ? one.attempts : 0),
        0,
      );
      const requests = this.requests.get(localId) ?? 0;
      if (requests > attempts)
        yield `${localId} was sent ${requests} times in ${attempts} attempts`;
    }
    const madeBy = new Map<string, Listing[]>();
    for (const listing of listings.filter(({ id }) => !this.elsewhere.has(id))) {
      const asking = this.askedBy.findLast(
        ({ assetId, atMs }) => assetId === listing.assetId && atMs <= listing.createdMs,
      );
      const request = sent.find(({ id }) => id === asking?.actionId);
      // What the wallet has become since the last look at it, the desk can't know.
      const isAskedFor =
        request !== undefined &&
        (!isInMoneyOf(request, listing) || request.priceCents === this.pricesOf(listing)[0]);
      if (!isAskedFor) {
        yield `listing ${listing.id} was made at a price that nobody asked for`;
      } else {
        madeBy.set(request.id, [...(madeBy.get(request.id) ?? []), listing]);
      }
    }
    for (const [actionId, made] of madeBy) {
      // A listing that its owner took off before any walk looks like one that never was.
      const known = made.slice(0, -1).filter(({ id }) => this.book().steamListing(accountId, id));
      if (known.length > 0) yield `${actionId} listed its item ${made.length} times`;
    }
    for (const { id, state: end, error } of creations) {
      // One whose owner has given it another price is told as such.
      if (end !== 'FAILED' || /^(It is|This item was already) listed/.test(error ?? '')) continue;
      const stands = madeBy.get(id)?.find(({ state }) => state === 'active' || state === 'sold');
      if (stands) yield `${id} failed with "${error}", and Steam listed its item as ${stands.id}`;
    }
    const putOff = this.rig.database.raw.prepare<[string], Pick<Sent, 'id' | 'error'>>(
      PUT_OFF_AT_LAST,
    );
    for (const { id, error } of putOff.all(accountId)) {
      if (!OVERTAKEN.test(error ?? '')) yield `${id} failed with "${error}" when Steam put it off`;
    }
    for (const action of sent.filter(({ state }) => state === 'DONE')) {
      const listing = listings.find(({ id }) => id === action.listingId);
      const tookEffect =
        action.kind === 'CREATE_SELL_LISTING'
          ? madeBy.get(action.id)?.some((made) => isInMoneyOf(action, made)) ||
            this.wasListedElsewhere(listings, action)
          : action.kind === 'REMOVE_SELL_LISTING'
            ? listing?.state === 'cancelled' || listing?.state === 'declined'
            : listing !== undefined && this.pricesOf(listing).includes(action.priceCents ?? 0);
      if (!tookEffect) yield `${action.kind} ${action.id} is done only on record`;
    }
  }

  /** Nothing tells a listing that the owner made in a browser just then from the desk's own. */
  private wasListedElsewhere(
    listings: readonly Listing[],
    { id: actionId, assetId, priceCents }: Sent,
  ): boolean {
    const { account_id: accountId } = this.rig.database.action(actionId) ?? { account_id: '' };
    const listingId = this.book().byAction(accountId, actionId)?.venue_order_id;
    return listings.some(
      (one) =>
        one.id === listingId &&
        one.assetId === assetId &&
        this.elsewhere.has(one.id) &&
        this.pricesOf(one).includes(priceCents ?? 0),
    );
  }

  /**
   * An earlier price must not take the place of its correction, however late it takes effect, and what was
   * stopped before Steam had answered is not wanted on the market.
   */
  private *lastPrices(accountId: string): Generator<string> {
    const { database, world } = this.rig;
    const lastPrices = database.raw.prepare<[string], LastPrice>(LAST_PRICES).all(accountId);
    const leftForSale = database.raw.prepare<[object]>(LEFT_FOR_SALE);
    for (const { id: listingId, state, priceCents, currency } of world.market.listings(accountId)) {
      const isByHand = this.elsewhere.has(listingId) || this.pricedElsewhere.has(listingId);
      const last = lastPrices.find((one) => one.listingId === listingId);
      if (state !== 'active' || isByHand || !last) continue;
      const { name, hopId } = last;
      const isUnwanted = hopId !== null && this.stopped.has(hopId);
      if (isUnwanted && !leftForSale.get({ hopId, accountId, listingId }))
        yield `listing ${listingId} is for sale, though ${name} was stopped, and is ${last.state}`;
      const isSameMoney = (last.currency ?? currency) === currency;
      if (last.state === 'DONE' && isSameMoney && last.priceCents !== priceCents)
        yield `listing ${listingId} costs ${priceCents}, and ${name} is done at ${last.priceCents}`;
    }
  }

  private *money(accountId: string): Generator<string> {
    const { raw } = this.rig.database;
    const { history, wallet } = this.rig.world.market.account(accountId);
    const sales = history
      .filter(({ type, isTakenBack }) => type === EVENT.sold && !isTakenBack)
      .map(({ listingId, asked }) => `${listingId} for ${asked.cents} + ${asked.feeCents}`);
    const posted = raw
      .prepare(`
        SELECT listing_id || ' for ' || amount_cents || ' + ' || fee_cents
        FROM economic_event AS posting
        WHERE account_id = ? AND kind = 'MARKET_SALE' AND NOT EXISTS (
          SELECT 1 FROM economic_event
          WHERE account_id = posting.account_id AND corrects_source_key = posting.source_key
        )`)
      .pluck()
      .all(accountId);
    for (const sale of sales) if (!posted.includes(sale)) yield `the sale of ${sale} is not posted`;
    if (posted.length > sales.length) yield `${posted.length} sales are posted of ${sales.length}`;
    const one = (query: string) => raw.prepare(query).pluck().get(accountId);
    const unexplained = one(`
      SELECT SUM(kind = 'UNEXPLAINED_MOVEMENT') - SUM(kind = 'CORRECTION') FROM economic_event
      WHERE account_id = ? AND order_id IS NOT NULL AND listing_id IS NOT NULL`);
    if (unexplained) yield `${unexplained} movements stay unexplained`;
    const stored = one('SELECT COUNT(*) FROM market_history WHERE account_id = ?');
    if (stored !== history.length) yield `${stored} of ${history.length} events are on record`;
    const balance = one(
      'SELECT balance_cents FROM wallet_snapshot WHERE account_id = ? ORDER BY id DESC',
    );
    if (balance !== wallet.balanceCents)
      yield `the wallet holds ${wallet.balanceCents}, not ${balance}`;
  }

  private sent(accountId: string): Sent[] {
    return this.rig.database.raw.prepare<[string], Sent>(SENT).all(accountId);
  }

  private pricesOf({ id, priceCents }: Listing): number[] {
    return this.prices.get(id) ?? [priceCents];
  }
}
