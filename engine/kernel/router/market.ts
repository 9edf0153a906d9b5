import type { Views } from '#engine/read/views.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import type { EngineContext } from '../context.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

/** Single listings on the Steam Community Market, and what the market pays for an item. */
export function listingHandlers(
  { commands, marketService }: Pick<Services, 'commands' | 'marketService'>,
  { ports }: EngineContext,
) {
  return {
    'listing.remove': ({ accountId, listingId }) => {
      const delist = marketService.delists.queueLone(accountId, listingId);
      if (delist) return marketService.delists.send(delist.id);
      // A price that waits for the phone is withdrawn first.
      commands.advanceSteps(accountId);
      return { kind: 'SUBMITTED', evidence: 'waits-for-a-price-that-is-out', raw: null };
    },
    'orders.close': ({ accountId, orderId, as }) =>
      marketService.orders.close(accountId, orderId, as),
    'steam.orderBook': ({ accountId, name }) => ports.market.getOrderBook(accountId, name),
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
      const waiting = await buyOrderService.takePlace(accountId, request, decided);
      if (waiting) return waiting;
      await person.ensureFresh(accountId, ['steam-wallet', 'steam-market']);
      return buyOrderService.create(accountId, request, decided);
    },
    'buyOrder.continue': ({ accountId, actionId }) => {
      if (database.action(actionId)?.account_id !== accountId) {
        throw new Error('Buy order belongs to another account');
      }
      return buyOrderService.repost(actionId);
    },
    'buyOrder.cancel': ({ accountId, buyOrderId, commandId, authority }) => {
      const action = buyOrderService.queueCancel(accountId, buyOrderId, { commandId, authority });
      // Sending a cancel a second time is for the retries to decide, who know what the first did.
      if (database.latestAttempt(action.id)) {
        return {
          kind: 'SUBMITTED',
          evidence: 'replay-of-an-admitted-command',
          raw: { actionId: action.id, state: action.state },
        };
      }
      return buyOrderService.executeCancel(action.id);
    },
    'buyOrders.syncStatuses': async ({ accountId }) => {
      await buyOrderService.syncStatuses(accountId);
      reads.announce(accountId, ['steam-buy-order-status']);
      return views.buyOrders({ accountIds: [accountId] });
    },
  } satisfies Handlers;
}
