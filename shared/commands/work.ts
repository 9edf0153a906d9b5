import { z } from 'zod';
import { factCursorSchema } from '../answers/settings-schemas.ts';
import {
  accountId,
  accountScope,
  atLeastOne,
  authority,
  command,
  cursor,
  localId,
  pageSize,
  text,
  uuid,
} from './fields.ts';
import { inventoryFilterSchema } from './filters.ts';

const member = { accountId, localId };

/** What is asked for an item, and in which currency the trader read it. Without one it is the wallet's. */
const price = { priceReceiveCents: atLeastOne.optional(), currency: atLeastOne.optional() };

const commandMember = z.strictObject({
  accountId,
  // An item that only Steam's market has shown goes by the number of its listing.
  localId: z.union([localId, z.string().regex(/^\d{1,20}$/)]),
  quantity: atLeastOne.optional(),
  sourceCasketId: text.optional(),
  destinationCasketId: text.optional(),
  ...price,
});

/** Sets of holdings frozen under a token, the work done to them, and the goals behind it. */
export const workCommands = [
  command('selection.capture', 'local', {
    accountIds: accountScope,
    members: z
      .array(
        z.strictObject({
          ...member,
          location: inventoryFilterSchema.shape.location,
          casketId: z.string().nullish(),
          quantity: atLeastOne.optional(),
        }),
      )
      .min(1)
      .max(1000),
  }),
  command('selection.matching', 'local', {
    accountIds: accountScope,
    filter: inventoryFilterSchema,
  }),
  command('selection.read', 'local', { token: uuid }),
  command('selection.exclude', 'local', {
    token: uuid,
    revision: atLeastOne,
    members: z.array(z.strictObject(member)).min(1).max(1000),
  }),

  command('command.submit', 'venue', {
    // Sent again, the same id answers with the command already admitted under it.
    commandId: uuid,
    kind: z.enum(['STORE', 'RETRIEVE', 'LIST', 'TRANSFER', 'REPRICE', 'RELIST', 'DELIST_TO_STORE']),
    members: z.array(commandMember).max(1000).optional(),
    manifestToken: uuid.optional(),
    manifestRevision: atLeastOne.optional(),
    destinations: z.record(z.string(), z.string()).optional(),
    ...price,
    consent: z
      .array(z.enum(['csfloat-listed', 'csfloat-owed', 'trade-pledged']))
      .max(3)
      .optional(),
    force: z.boolean().optional(),
    // Refuses only the members that are not free, and names them. Without it, one refuses them all.
    oneByOne: z.boolean().optional(),
    authority: authority.optional(),
  }).refine(({ members, manifestToken }) => members?.length || manifestToken, {
    error: 'command.submit needs members or a manifest token',
  }),
  command('command.read', 'local', { commandId: uuid }),
  // Without accounts it stops on all of them.
  command('command.stop', 'always', { commandId: uuid, accountIds: accountScope.optional() }),
  command('command.membersPage', 'local', {
    accountIds: accountScope,
    pageSize,
    cursor,
    commandId: uuid,
  }),
  command('work.open', 'local', { accountIds: accountScope }),
  command('waiting.open', 'local', { accountIds: accountScope }),
  command('facts.since', 'local', {
    accountId,
    after: factCursorSchema.nullable(),
    limit: z.int().min(1).max(100).optional(),
  }),

  command('plan.read', 'local', { accountId }),
  command('goals.preview', 'local', { accountId }),
  command('conflicts.read', 'local', { accountId }),
  command('conflicts.resolve', 'venue', {
    accountId,
    desiredId: uuid,
    resolution: z.enum(['resume', 'adopt']),
  }),
] as const;
