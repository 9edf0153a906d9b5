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
  command('listing.create', 'venue', { accountId, localId, priceReceiveCents: atLeastOne }),
  command('listing.remove', 'venue', { accountId, listingId: text }),
  command('listings.page', 'local', {
    accountIds: accountScope,
    pageSize,
    cursor,
    sort: z.enum(['name', 'price', 'float', 'seen']).optional(),
    direction: z.enum(['asc', 'desc']).optional(),
    /** What one US dollar buys of each currency, by its code. Prices are put in order by that. */
    rates: z.record(z.string(), z.number().positive()).optional(),
    filter,
  }),
  command('listings.summary', 'local', { accountIds: accountScope, filter }),

  command('market.sync', 'local', { accountId }),
  command('market.read', 'local', { accountId }),
  command('market.history', 'local', { accountId }),
  command('wallet.sync', 'local', { accountId }),
  command('steam.orderBook', 'local', { accountId, name: marketName }),
  command('portfolio.read', 'local', { accountIds: accountScope }),

  command('buyOrder.create', 'venue', {
    accountId,
    marketHashName: text,
    priceTotalCents: atLeastOne,
    quantity: atLeastOne,
    currency: atLeastOne,
    billingState: text,
    commandId: uuid.optional(),
    authority: authority.optional(),
  }),
  command('buyOrder.cancel', 'venue', {
    accountId,
    buyOrderId: text,
    commandId: uuid.optional(),
    authority: authority.optional(),
  }),
  command('buyOrder.continue', 'venue', { accountId, actionId: text }),
  command('buyOrders.syncStatuses', 'local', { accountId }),
  command('buyOrders.read', 'local', {
    accountIds: accountScope,
    filter: buyOrderFilterSchema.optional(),
    endedSince: utcInstant.optional(),
  }),
  command('buyOrders.refresh', 'local', {
    accountIds: accountScope,
    // Null reads both venues.
    venue: z.enum(['STEAM', 'CSFLOAT']).nullable(),
  }),

  command('store.sheet', 'local', { accountId }),
  command('store.refresh', 'local', { accountId }),
  command('store.purchases', 'local', { accountId, cursor: openCursor }),
  command('store.buy', 'venue', {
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
  command('store.cancel', 'venue', { accountId, purchaseId: uuid }),
  command('store.continue', 'venue', { accountId, purchaseId: uuid }),
] as const;
