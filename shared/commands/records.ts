import { z } from 'zod';
import { accountId, command, instant, page, text } from './fields.ts';
import { recordFilter } from './filters.ts';

const recordsPage = { ...page, filter: recordFilter.optional() };
const oneRecord = { accountId, id: text };

/** What the desk has written down: orders, market history, trades, the ledger, what happened. */
export const recordCommands = [
  command('orders.read', { accountId }),
  command('orders.page', recordsPage),
  command('orders.detail', oneRecord),
  command('orders.close', { accountId, orderId: text, as: z.enum(['cancelled', 'sold']) }),

  command('history.page', recordsPage),
  command('history.detail', oneRecord),
  command('history.times', {
    ...page,
    filter: z.strictObject({ since: instant.optional() }).optional(),
  }),
  command('history.coverage', { accountId }),

  command('trades.page', recordsPage),
  command('trades.detail', oneRecord),
  command('ledger.page', recordsPage),
  command('ledger.detail', oneRecord),
  command('activity.page', page),
  command('activity.detail', oneRecord),
] as const;
