/*
 * Plays buyers on the simulated Steam market and holds what the engine's database says of their
 * orders against what the market did. Some moves ask the desk through commands, others act on the
 * market directly. Terms are drawn in one place that remembers them by price, and the judge later
 * looks them up by that price. Winding down confirms what still waits on the phone, so that
 * judging meets decided orders.
 */
import { Ledger } from '#engine/db/ledger/ledger.ts';
import { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';
import {
  type BuyOrder,
  type BuyTerms,
  EVENT,
  priceStepsOf,
  unitsLeft,
} from '#sandbox/steam/market/state.ts';
import type { Area } from './area.ts';

const NAMES = ['Fracture Case', 'Clutch Case', 'Recoil Case', 'AK-47 | Redline (Field-Tested)'];
const REFUSALS = [ODD_ANSWERS['code-25'], ODD_ANSWERS['code-84'], ODD_ANSWERS.bare];
/**
 * The least balance, in price steps, that a topped-up wallet has. Three units at 150 steps take
 * 450, so 44 such orders fit into it.
 */
const FULL_WALLET_STEPS = 20_000;

/** Steam buy orders: none placed twice or unasked, every unit posted once, and the right money held. */
export const steamBuyOrders: Area = ({ rig, ask, pick, random, commandId }) => {
  const { market, web } = rig.world;
  // Every order has a price of its own, by which it is known on both sides.
  const asked = new Map<number, string>();
  const textOf = ({ hashName, quantity }: BuyTerms) => `${quantity} ${hashName}`;
  const stepOf = (accountId: string) => priceStepsOf(market.account(accountId).wallet).stepCents;
  const freshTerms = (accountId: string) => {
    // The count of remembered prices moves the multiple on: at a step of 1 cent the first order
    // costs 101 cents a unit and the second 102. The price must be worked out before it is
    // remembered below.
    const priceCents = stepOf(accountId) * (101 + asked.size);
    const terms = {
      hashName: pick(NAMES) ?? '',
      priceCents,
      quantity: 1 + Math.floor(random() * 3),
    };
    asked.set(priceCents, textOf(terms));
    return terms;
  };
  const query = <Value>(text: string, ...values: unknown[]) =>
    rig.database.raw
      .prepare(text)
      .pluck()
      .all(...values) as Value[];
  const onPhone = (accountId: string) =>
    market.waiting(accountId).filter(({ kind }) => kind === 'BUY_ORDER');

  function judgeOrder(accountId: string, truth: BuyOrder): string[] {
    const row = new VenueOrders(rig.database).steamBuyOrder(accountId, truth.id);
    // One that came and went between two walks is known by its purchases only.
    if (row === undefined) return truth.active ? ['stands and is not on record'] : [];
    const bought = truth.purchases.length;
    // TOTAL gives 0 where SUM would give null, so an order without purchases matches a ledger
    // without fills.
    const [posted] = query<number>(
      `SELECT TOTAL(quantity) FROM economic_event
       WHERE account_id = ? AND kind = 'BUY_ORDER_FILL' AND order_id = ?`,
      accountId,
      truth.id,
    );
    const [held] = query<number>(
      `SELECT amount_cents FROM reservation WHERE account_id = ? AND ref_id = ? AND state = 'ACTIVE'`,
      accountId,
      truth.id,
    );
    // Units left decide how an ended order must read: with one of three bought, only a cancelled
    // state will do.
    const state = truth.active
      ? /^OPEN$/
      : unitsLeft(truth)
        ? /^ENDED_CANCELLED/
        : /^ENDED_FILLED$/;
    // Two units left at 105 cents must hold 210. An ended order owes nothing, so a hold still
    // active on it is a fault. An open order without a hold passes here and is left to the sum
    // over the account.
    const owed = truth.active ? truth.priceCents * unitsLeft(truth) : undefined;
    return [
      asked.get(truth.priceCents) !== textOf(truth) && 'is none that anybody asked for',
      !state.test(row.state) && `is ${row.state} on record`,
      row.price_cents !== truth.priceCents && `costs ${row.price_cents} on record`,
      (row.filled !== bought || posted !== bought) &&
        `bought ${bought}, on record ${row.filled}, in the ledger ${posted}`,
      held !== undefined && held !== owed && `holds ${held} cents for ${owed}`,
    ].filter((fault) => fault !== false);
  }

  function judgeAccount(accountId: string): string[] {
    const { buyOrders, history } = market.account(accountId);
    const book = new VenueOrders(rig.database);
    const ledger = new Ledger(rig.database);
    const standing = market.buyOrders(accountId);
    const committed = standing.reduce((sum, order) => sum + order.priceCents * unitsLeft(order), 0);
    // Only the sum of both has to match, so money counted under reserved and external alike shows
    // up as too much.
    const counted =
      ledger.reservedWalletCents(accountId) + ledger.externalOrderCommitmentCents(accountId);
    const paid = history
      .filter(({ type }) => type === EVENT.bought)
      .reduce((sum, { paid }) => sum + (paid ? paid.cents + paid.feeCents : 0), 0);
    const [spent] = query<number>(
      `SELECT TOTAL(amount_cents + fee_cents) FROM economic_event
       WHERE account_id = ? AND kind = 'EXTERNAL_PURCHASE' AND source_key GLOB 'market-history:*'`,
      accountId,
    );
    const calledDone = query<number>(
      `SELECT price_cents FROM venue_order JOIN action ON action.id = venue_order.action_id
       WHERE action.account_id = ? AND action.kind = 'CREATE_BUY_ORDER' AND action.state = 'DONE'`,
      accountId,
    );
    // Ended orders are in this list too, so a done action still finds its order after that was
    // filled. Prices of 101, 102 and 102 mean that one order was placed twice.
    const prices = buyOrders.map(({ priceCents }) => priceCents);
    return [
      ...buyOrders.flatMap((order) =>
        judgeOrder(accountId, order).map((fault) => `buy order ${order.id} ${fault}`),
      ),
      ...calledDone
        .filter((cents) => !prices.includes(cents))
        .map((cents) => `the buy order at ${cents} is done and was never placed`),
      new Set(prices).size < prices.length && 'a buy order was placed twice',
      book.countStandingSteamBuyOrders(accountId) !== standing.length &&
        'other buy orders stand on record than on Steam',
      counted !== committed && `buy orders ask for ${committed} cents, on record for ${counted}`,
      spent !== paid && `paid ${paid} cents on the market, in the ledger ${spent}`,
    ].filter((fault) => fault !== false);
  }

  return {
    moves: {
      buyOrder: {
        weight: 4,
        play({ accountName: accountId }) {
          const { wallet, confirms } = market.account(accountId);
          const { hashName, priceCents, quantity } = freshTerms(accountId);
          confirms.buyOrders = random() < 0.25;
          if (random() < 0.3)
            wallet.balanceCents = Math.max(
              wallet.balanceCents,
              FULL_WALLET_STEPS * stepOf(accountId),
            );
          const refusal = random() < 0.05 && pick(REFUSALS);
          // Arranged before the command goes out, so that the refusal is there when the desk's
          // request arrives.
          if (refusal) web.arrange('market-buy-order', refusal);
          const command = {
            type: 'buyOrder.create',
            accountId,
            commandId: commandId(),
            marketHashName: hashName,
            priceTotalCents: priceCents * quantity,
            quantity,
            currency: wallet.currency,
            billingState: 'WA',
          } as const;
          ask(command);
          // The same command id goes out again, which must still make one order: a second at this
          // price would be a fault.
          if (random() < 0.1) ask(command);
        },
      },
      answerBuyOrder: {
        weight: 2,
        play({ accountName: accountId }) {
          const id = pick(onPhone(accountId))?.id;
          // The second draw happens only if the first fails: of 100 orders about 80 are confirmed,
          // 10 declined and 10 left waiting.
          if (id && random() < 0.8) market.confirm(accountId, id);
          else if (id && random() < 0.5) market.decline(accountId, id);
        },
      },
      cancelBuyOrder: {
        weight: 2,
        play({ accountName: accountId }) {
          const known = new VenueOrders(rig.database).openSteamBuyOrders(accountId);
          // Sorted so that a seed picks the same order in whatever sequence the rows come.
          const buyOrderId = pick(known.map((row) => row.venue_order_id).sort());
          if (buyOrderId) {
            ask({ type: 'buyOrder.cancel', accountId, buyOrderId, commandId: commandId() });
          }
        },
      },
      sellerFills: {
        weight: 3,
        play({ accountName: accountId }) {
          const order = pick(market.buyOrders(accountId));
          if (order) market.sellerFills(accountId, order.id, 1 + Math.floor(random() * 2));
        },
      },
      buyOrderElsewhere: {
        weight: 1,
        play({ accountName: accountId }) {
          const terms = freshTerms(accountId);
          // The terms are remembered already, so the judge accepts an order placed here as asked
          // for. If one for the same item stands, it is cancelled instead, and the drawn price
          // goes unused.
          const same = market.buyOrders(accountId).find((one) => one.hashName === terms.hashName);
          if (same) market.cancelBuyOrder(accountId, same.id);
          else market.placeBuyOrder(accountId, terms);
        },
      },
      buyOrderStatuses: {
        weight: 1,
        play: ({ accountName: accountId }) => ask({ type: 'buyOrders.syncStatuses', accountId }),
      },
    },

    windDown() {
      // Runs before every look while the soak comes to rest, so a confirmation that turns up late
      // is answered in the next round.
      for (const accountId of rig.accountIds)
        for (const { id } of onPhone(accountId)) market.confirm(accountId, id);
    },

    judge: () => rig.accountIds.flatMap((id) => judgeAccount(id).map((fault) => `${id}: ${fault}`)),
  };
};
