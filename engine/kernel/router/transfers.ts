import { draft, draftMembers } from '#engine/db/work/drafts.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { EngineContext } from '../context.ts';
import type { Built, TransferMember } from '../services.ts';
import type { Handlers } from './handlers.ts';

const transferMemberLimit = 6200;
const longestPlan = 1024 * 1024;

/** Moving items between the trader's own accounts. */
export function transferHandlers({ transfers }: Built<'transfers'>, { database }: EngineContext) {
  const membersOf = ({
    members = [],
    manifestToken,
    manifestRevision,
  }: CommandOf<'transfer.plan' | 'transfer.submit'>): TransferMember[] => {
    if (!manifestToken) return members;
    const manifest = draft(database, manifestToken);
    if (
      manifest?.preparing !== 0 ||
      manifest.state !== 'DRAFT' ||
      manifest.revision !== manifestRevision
    ) {
      throw new Error('Selection token is stale');
    }
    const selected = draftMembers(database, manifestToken, {
      after: ['', ''],
      limit: transferMemberLimit + 1,
    });
    if (selected.length > transferMemberLimit) {
      throw new Error('Transfer selection exceeds the request size bound');
    }
    return selected.map(({ accountId, memberId, stackKey, quantity, casketId }) => ({
      accountId,
      quantity,
      casketId,
      ...(stackKey ? { stackKey } : { localId: memberId }),
    }));
  };

  return {
    'transfer.plan': async (command) => {
      const planned = await transfers.plan(command.destinationAccountId, membersOf(command));
      const plan = {
        ...planned,
        groups: planned.groups.map(({ accountId, assets }) => ({
          accountId,
          quantity: assets.reduce((sum, asset) => sum + asset.quantity, 0),
        })),
      };
      if (Buffer.byteLength(JSON.stringify(plan)) > longestPlan) {
        throw new Error('Response exceeds 1 MiB');
      }
      return plan;
    },
    'transfer.submit': (command) => {
      const { commandId, destinationAccountId } = command;
      return transfers.submit({ commandId, destinationAccountId, members: membersOf(command) });
    },
    'transfer.refresh': ({ destinationAccountId, accountIds }) =>
      transfers.refresh(destinationAccountId, accountIds),
    'transfer.cancel': ({ commandId, accountId }) => transfers.cancel(commandId, accountId),
  } satisfies Handlers;
}
