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
  command('inventory.sync', { accountId }),
  command('inventory.read', { accountId }),
  command('inventory.page', {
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
  command('inventory.groups', { ...page, filter }),
  command('inventory.positions', { accountIds: accountScope, filter }),
  command('inventory.accessories', { accountId, localIds: z.array(localIdText).min(1).max(250) }),
  command('inventory.detail', { accountId, id: text }),

  command('storage.sync', { accountId }),
  command('storage.read', { accountId }),
  command('storage.page', page),
  command('storage.contentsPage', { accountIds: accountScope, pageSize, cursor, casketId: text }),
  command('storage.store', move),
  command('storage.retrieve', move),
  command('storage.rename', { accountId, casketId: text, name: textOf(1, 20) }),
  command('store.precheck', {
    members: z.array(z.strictObject(member)).max(1000).optional(),
    manifestToken: uuid.optional(),
    destinations: z.record(z.string(), z.string()),
  }).refine(({ members, manifestToken }) => members?.length || manifestToken, {
    error: 'store.precheck needs members or a manifest token',
  }),

  command('authority.read', { accountId, localIds: z.array(localIdText).min(1).max(1000) }),
  command('authority.set', {
    accountId,
    localIds: z.array(localIdText).min(1).max(1000),
    authority,
  }),
] as const;
