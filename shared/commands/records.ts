import { z } from 'zod';
import { accountId, command, instant, page, text } from './fields.ts';
import { recordFilter } from './filters.ts';

const recordsPage = {
  ...page,
  filter: recordFilter.optional(),
  direction: z.enum(['asc', 'desc']).optional(),
};
const oneRecord = { accountId, id: text };

/** What the desk has written down: orders, market history, trades, the ledger, what happened. */
export const recordCommands = [
  command('orders.read', 'local', { accountId }),
  command('orders.page', 'local', recordsPage),
  command('orders.detail', 'local', oneRecord),
  command('orders.close', 'local', { accountId, orderId: text, as: z.enum(['cancelled', 'sold']) }),

  command('history.page', 'local', recordsPage),
  command('history.detail', 'local', oneRecord),
  command('history.times', 'local', {
    ...page,
    filter: z.strictObject({ since: instant.optional() }).optional(),
  }),
  command('history.coverage', 'local', { accountId }),

  command('trades.page', 'local', recordsPage),
  command('trades.detail', 'local', oneRecord),
  command('ledger.page', 'local', recordsPage),
  command('ledger.detail', 'local', oneRecord),
  command('activity.page', 'local', page),
  command('activity.detail', 'local', oneRecord),
] as const;
