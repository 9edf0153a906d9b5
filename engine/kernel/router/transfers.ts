/*
 * Plans, submits, refreshes and cancels transfers through the transfer service. Planning and
 * submitting both take their members from `membersOf`, either straight from the command or from a
 * stored draft named by its token. The draft is looked up anew each time, so a submit is refused
 * if the draft's revision has moved on since the plan.
 */
import { refuseMembersBesideManifest } from '#engine/commands/selections.ts';
import { type TransferMember, transferMemberLimit } from '#engine/commands/transfers/planner.ts';
import { draft, draftMembers } from '#engine/db/work/drafts.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { EngineContext } from '../context.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

const longestPlan = 1024 * 1024;

/** Moving items between the trader's own accounts. */
export function transferHandlers({ transfers }: Services, { database }: EngineContext) {
  const membersOf = ({
    members = [],
    manifestToken,
    manifestRevision,
  }: CommandOf<'transfer.plan' | 'transfer.submit'>): TransferMember[] => {
    // Without a token the command's own members count, or an empty list if it has none.
    if (!manifestToken) return members;
    refuseMembersBesideManifest(members);
    const manifest = draft(database, manifestToken);
    // A missing draft is caught here too, because `undefined !== 0` is true.
    if (
      manifest?.preparing !== 0 ||
      manifest.state !== 'DRAFT' ||
      manifest.revision !== manifestRevision
    ) {
      throw new Error('Selection token is stale');
    }
    // Asking for one row beyond the limit tells a full selection from one that is too large,
    // without a separate count.
    const selected = draftMembers(database, manifestToken, {
      after: ['', ''],
      limit: transferMemberLimit + 1,
    });
    if (selected.length > transferMemberLimit) {
      throw new Error('Transfer selection exceeds the request size bound');
    }
    return selected.map(({ accountId, memberId, quantity }) => ({
      accountId,
      localId: memberId,
      quantity,
    }));
  };

  return {
    'transfer.plan': (command) => {
      const planned = transfers.plan(command.destinationAccountId, membersOf(command));
      // The answer carries only a total per account: assets with quantities 1 and 3 become
      // `quantity: 4`.
      const plan = {
        ...planned,
        groups: planned.groups.map(({ accountId, assets }) => ({
          accountId,
          quantity: assets.reduce((sum, asset) => sum + asset.quantity, 0),
        })),
      };
      // Measured in UTF-8 bytes, not characters: a “€” counts as three.
      if (Buffer.byteLength(JSON.stringify(plan)) > longestPlan) {
        throw new Error('Response exceeds 1 MiB');
      }
      return plan;
    },
    'transfer.submit': (command) => {
      const { commandId, destinationAccountId } = command;
      return transfers.submit({ commandId, destinationAccountId, members: membersOf(command) });
    },
    'transfer.refresh': async ({ destinationAccountId, accountIds }) => {
      await transfers.refresh(destinationAccountId, accountIds);
    },
    'transfer.cancel': async ({ commandId, accountId }) => {
      await transfers.cancel(commandId, accountId);
    },
  } satisfies Handlers;
}
