/*
 * Answers commands on single market listings and buy orders, and reads an item's order book.
 * Removing a listing and cancelling an order take the same path: an action already on its way is
 * answered as a replay, otherwise one is queued and sent by its id. Creating an order takes a
 * place first, then freshens the wallet and market, and only then creates.
 */
import type { ActionRow } from '#engine/db/work/actions.ts';
import { step } from '#engine/db/work/steps.ts';
import type { Views } from '#engine/read/views.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import type { EngineContext } from '../context.ts';
import { Errand, onErrand, URGENCY } from '../errand.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

/** To who presses again: what is on its way is his too. */
const replayOf = ({ id, state }: ActionRow): MutationAnswer => ({
  kind: 'SUBMITTED',
  evidence: 'replay-of-an-admitted-command',
  raw: { actionId: id, state },
});

/**
 * Given when no removal could be queued. There is no action then, so raw has no id to carry as a
 * replay does.
 */
const WAITS_FOR_PRICE: MutationAnswer = {
  kind: 'AMBIGUOUS',
  cause: 'unclassified',
  retryAfterMs: null,
  cameToNothing: 'It is taken off once it is known what became of the price that is out.',
  raw: null,
};

/** Single listings on the Steam Community Market, and what the market pays for an item. */
export function listingHandlers(
  { commands, marketService }: Pick<Services, 'commands' | 'marketService'>,
  { ports }: EngineContext,
) {
  return {
    'listing.remove': ({ accountId, listingId }) => {
      const { delists } = marketService;
      // Asked before queueing, so that a second press gets a replay of the first removal and not
      // another action.
      const earlier = delists.onItsWay(accountId, listingId);
      if (earlier) return replayOf(earlier);
      const delist = delists.queueLone(accountId, listingId);
      if (delist) return delists.send(delist.id);
      // A price that waits for the phone is withdrawn first.
      commands.advanceSteps(accountId);
      return WAITS_FOR_PRICE;
    },
    'orders.close': ({ accountId, orderId, as }) =>
      marketService.history.close(accountId, orderId, as),
    'steam.orderBook': ({ accountId, name }) =>
      onErrand(new Errand(URGENCY.shown), () => ports.market.getOrderBook(accountId, name)),
  } satisfies Handlers;
}

type BuyOrderServices = Pick<Services, 'buyOrderService' | 'reads'>;

export function buyOrderHandlers(
  { buyOrderService, reads }: BuyOrderServices,
  person: PersonReads,
  { database }: EngineContext,
  views: Views,
) {
  return {
    'buyOrder.create': async ({
      accountId,
      currency,
      marketHashName,
      priceTotalCents,
      quantity,
      billingState,
      commandId,
      authority,
    }) => {
      const request = {
        appId: CS2,
        currency,
        marketHashName,
        priceTotalCents,
        quantity,
        tradeFeeTax: 0,
        billing: { state: billingState },
      };
      const decided = { commandId, authority };
      // An answer from here ends the command before anything is read. Otherwise the wallet and
      // market are freshened before the same request and decision go to create.
      const waiting = await buyOrderService.takePlace(accountId, request, decided);
      if (waiting) return waiting;
      await person.ensureFresh(accountId, ['steam-wallet', 'steam-market']);
      return buyOrderService.create(accountId, request, decided);
    },
    'buyOrder.continue': ({ accountId, actionId }) => {
      // The id may name an action or a step, so both are looked up. One found in neither gives
      // undefined, which never equals the account, and is refused with the same error as another
      // account's order.
      const order = database.action(actionId) ?? step(database, actionId);
      if (order?.account_id !== accountId) {
        throw new Error('Buy order belongs to another account');
      }
      return buyOrderService.posts.confirmed(actionId);
    },
    'buyOrder.cancel': ({ accountId, buyOrderId, commandId, authority }) => {
      const { cancels } = buyOrderService;
      const earlier = cancels.onItsWay(accountId, buyOrderId);
      if (earlier) return replayOf(earlier);
      // The action that comes back need not be new. One with an attempt on record is answered as a
      // replay, and only one without is sent.
      const action = cancels.queue(accountId, buyOrderId, { commandId, authority });
      // Sending a cancel a second time is for the retries to decide, who know what the first did.
      return database.latestAttempt(action.id) ? replayOf(action) : cancels.send(action.id);
    },
    'buyOrders.syncStatuses': async ({ accountId }) => {
      // The order counts: the sync ends before the change is announced, and the views are read
      // last so that the answer can show its result.
      await buyOrderService.syncStatuses(accountId);
      reads.announce(accountId, ['steam-buy-order-status']);
      return views.buyOrders({ accountIds: [accountId] });
    },
  } satisfies Handlers;
}
