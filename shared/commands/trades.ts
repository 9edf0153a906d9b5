import { z } from 'zod';
import {
  accountId,
  accountScope,
  atLeastOne,
  command,
  cursor,
  localId,
  page,
  pageSize,
  textOf,
  uuid,
} from './fields.ts';

/** The key of one entry of the trades list, as the engine issued it. */
const tradeEntryKey = z.string().regex(/^(offer|trade):[A-Za-z0-9_-]{1,64}$/);

const transfer = {
  commandId: uuid,
  destinationAccountId: accountId,
  members: z
    .array(
      z.strictObject({
        accountId,
        localId,
        quantity: z.int().min(1).max(1000).optional(),
        casketId: z.string().nullish(),
      }),
    )
    .min(1)
    .max(6200)
    .optional(),
  manifestToken: uuid.optional(),
  manifestRevision: atLeastOne.optional(),
};

const NAME_ONE = { error: 'Name a selection or its frozen manifest' };

function namesOneSelection(asked: { members?: unknown[]; manifestToken?: string }): boolean {
  return (asked.members === undefined) !== (asked.manifestToken === undefined);
}

/** Trade offers and trades, and moves between the trader's own accounts. */
export const tradeCommands = [
  command('trades.sync', 'local', { accountId }),
  command('trades.list', 'local', {
    accountIds: accountScope,
    stage: z
      .enum(['to-be-confirmed', 'reversal-period', 'finalized', 'reversed', 'ended'])
      .optional(),
    origin: z.enum(['marketplace', 'transfers', 'other']).optional(),
    flow: z.enum(['out', 'in']).optional(),
    pageSize,
    cursor,
  }),
  command('trades.summary', 'local', { accountIds: accountScope }),
  command('trades.entry', 'local', { accountId, entryKey: tradeEntryKey }),
  command('trades.items', 'local', {
    accountId,
    entryKey: tradeEntryKey,
    side: z.enum(['GIVE', 'RECEIVE']),
    groupKey: textOf(1, 600).optional(),
    pageSize,
    cursor,
  }),

  command('transfer.plan', 'local', transfer).refine(namesOneSelection, NAME_ONE),
  command('transfer.submit', 'venue', transfer).refine(namesOneSelection, NAME_ONE),
  command('transfer.refresh', 'local', {
    destinationAccountId: accountId,
    accountIds: accountScope,
  }),
  command('transfer.cancel', 'venue', { commandId: uuid, accountId }),
  command('transfers.page', 'local', page),
] as const;
