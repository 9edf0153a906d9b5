import { z } from 'zod';
import {
  accountId,
  accountScope,
  authority,
  command,
  cursor,
  localId,
  localIdText,
  openCursor,
  page,
  pageSize,
  text,
  textOf,
  uuid,
} from './fields.ts';
import { inventoryFilterSchema, keyOrder } from './filters.ts';

const filter = inventoryFilterSchema.optional();
const member = { accountId, localId };

const move = {
  accountId,
  localIds: z.array(localId).max(1000),
  casketId: text,
  authority: authority.optional(),
};

/** What the accounts hold, and what moves in and out of their storage units. */
export const holdingsCommands = [
  command('inventory.sync', 'local', { accountId }),
  command('inventory.read', 'local', { accountId }),
  command('inventory.page', 'local', {
    accountIds: accountScope,
    pageSize,
    // The engine knows neither names nor prices: the shell turns those two into a key order.
    sort: z
      .enum(['localId', 'defIndex', 'keys', 'kinds', 'float', 'seen', 'name', 'price'])
      .optional(),
    keyOrder,
    direction: z.enum(['asc', 'desc']).optional(),
    cursor: openCursor,
    filter,
  }),
  command('inventory.groups', 'local', {
    ...page,
    pageSize: z.int().min(1).max(1000).optional(),
    // The engine knows no names: the shell asks it for all groups, and puts them in these orders.
    sort: z.enum(['name', 'count']).optional(),
    direction: z.enum(['asc', 'desc']).optional(),
    filter,
  }),
  command('inventory.positions', 'local', { accountIds: accountScope, filter }),
  command('inventory.accessories', 'local', {
    accountId,
    localIds: z.array(localIdText).min(1).max(250),
  }),
  command('inventory.marketNames', 'local', { matchKeys: z.array(textOf(1, 64)).max(1000) }),
  command('inventory.detail', 'local', { accountId, id: text }),

  command('storage.sync', 'local', { accountId }),
  command('storage.read', 'local', { accountId }),
  command('storage.page', 'local', page),
  command('storage.contentsPage', 'local', {
    accountIds: accountScope,
    pageSize,
    cursor,
    casketId: text,
  }),
  command('storage.store', 'venue', move),
  command('storage.retrieve', 'venue', move),
  command('storage.rename', 'venue', { accountId, casketId: text, name: textOf(1, 20) }),
  command('store.precheck', 'local', {
    members: z.array(z.strictObject(member)).max(1000).optional(),
    manifestToken: uuid.optional(),
    destinations: z.record(z.string(), z.string()),
  }).refine(({ members, manifestToken }) => members?.length || manifestToken, {
    error: 'store.precheck needs members or a manifest token',
  }),

  command('authority.read', 'local', {
    accountId,
    localIds: z.array(localIdText).min(1).max(1000),
  }),
  command('authority.set', 'local', {
    accountId,
    localIds: z.array(localIdText).min(1).max(1000),
    authority,
  }),
] as const;
