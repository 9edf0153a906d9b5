import { z } from 'zod';
import {
  accountId,
  accountScope,
  atLeastOne,
  authority,
  command,
  cursor,
  localId,
  marketName,
  openCursor,
  pageSize,
  text,
  textOf,
  utcInstant,
  uuid,
} from './fields.ts';
import { buyOrderFilterSchema, listingFilterSchema } from './filters.ts';

const filter = listingFilterSchema.optional();

/** Listings, buy orders and the wallet on the Steam Community Market, and the CS2 store. */
export const marketCommands = [
  command('listing.create', { accountId, localId, priceReceiveCents: atLeastOne }),
  command('listing.remove', { accountId, listingId: text }),
  command('listings.page', {
    accountIds: accountScope,
    pageSize,
    cursor,
    sort: z.enum(['name', 'price', 'float', 'seen']).optional(),
    direction: z.enum(['asc', 'desc']).optional(),
    filter,
  }),
  command('listings.summary', { accountIds: accountScope, filter }),

  command('market.sync', { accountId }),
  command('market.read', { accountId }),
  command('market.history', { accountId }),
  command('wallet.sync', { accountId }),
  command('steam.orderBook', { accountId, name: marketName }),
  command('portfolio.read', { accountIds: accountScope }),

  command('buyOrder.create', {
    accountId,
    marketHashName: text,
    priceTotalCents: atLeastOne,
    quantity: atLeastOne,
    currency: atLeastOne,
    billingState: text,
    commandId: uuid.optional(),
    authority: authority.optional(),
  }),
  command('buyOrder.cancel', {
    accountId,
    buyOrderId: text,
    commandId: uuid.optional(),
    authority: authority.optional(),
  }),
  command('buyOrder.continue', { accountId, actionId: text }),
  command('buyOrders.syncStatuses', { accountId }),
  command('buyOrders.read', {
    accountIds: accountScope,
    filter: buyOrderFilterSchema.optional(),
    endedSince: utcInstant.optional(),
  }),
  command('buyOrders.refresh', {
    accountIds: accountScope,
    // Null reads both venues.
    venue: z.enum(['STEAM', 'CSFLOAT']).nullable(),
  }),

  command('store.sheet', { accountId }),
  command('store.refresh', { accountId }),
  command('store.purchases', { accountId, cursor: openCursor }),
  command('store.buy', {
    commandId: uuid,
    accountId,
    lines: z
      .array(
        z.strictObject({
          entryKey: textOf(1, 128),
          quantity: z.int().min(1).max(100),
          unitPriceCents: z.int().min(0),
          // The shell sets it from the entry key, whatever was sent.
          defIndex: z.int().min(0).optional(),
        }),
      )
      .min(1)
      .max(50),
  }),
  command('store.cancel', { accountId, purchaseId: uuid }),
  command('store.continue', { accountId, purchaseId: uuid }),
] as const;
