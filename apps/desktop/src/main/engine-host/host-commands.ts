import type { AskEngine } from '#shared/answers/table.ts';
import type { CommandOf, RuntimeCommand } from '#shared/commands/types.ts';
import { errorText } from '#shared/errors.ts';
import { otherWalletProblem } from '#shared/money/currencies.ts';
import { LARGEST_PAGE, withinBounds } from './host-filters.ts';

type Submit = CommandOf<'command.submit'>;

/**
 * The command in the words that every engine host knows. One that checks what it is sent refuses a
 * command whole for a field that only this desk's own engine takes.
 */
export async function inWordsOfHosts(
  command: RuntimeCommand,
  ask: AskEngine,
): Promise<RuntimeCommand> {
  switch (command.type) {
    case 'command.submit': {
      // No host would notice that a price was meant in other money.
      await refuseOtherMoney(command, ask);
      const { currency, oneByOne, members, ...known } = command;
      return {
        ...known,
        ...(members && { members: members.map(({ currency, ...member }) => member) }),
      };
    }
    case 'command.stop': {
      const { accountIds, ...known } = command;
      return known;
    }
    case 'orders.page':
    case 'history.page':
    case 'trades.page':
    case 'ledger.page': {
      // A host's records come oldest first.
      const { direction, ...known } = command;
      return known;
    }
    case 'inventory.groups':
      return {
        ...(await withinBounds(command, ask)),
        // The desk wants all of them, and a host that is asked for no size gives a hundred at a time.
        pageSize: Math.min(command.pageSize ?? LARGEST_PAGE, LARGEST_PAGE),
      };
    case 'listings.page': {
      const { rates, ...known } = command;
      return withinBounds(known, ask);
    }
    case 'inventory.page':
    case 'inventory.positions':
    case 'selection.matching':
    case 'listings.summary':
      return withinBounds(command, ask);
    case 'marketplace.connect':
      if (command.apiKey === undefined) {
        throw new Error(
          'The engine host needs the CSFloat key again. Paste it under "Replace the saved key".',
        );
      }
      return command;
    default:
      return command;
  }
}

async function refuseOtherMoney(command: Submit, ask: AskEngine): Promise<void> {
  const meant = new Map<string, number>();
  for (const { accountId, currency } of command.members ?? []) {
    if (currency !== undefined) meant.set(accountId, currency);
  }
  if (command.manifestToken !== undefined && command.currency !== undefined) {
    for (const { id } of await ask({ type: 'accounts.list' })) meant.set(id, command.currency);
  }
  await Promise.all(
    [...meant].map(async ([accountId, currency]) => {
      const [holdings] = await ask({ type: 'portfolio.read', accountIds: [accountId] });
      const problem = otherWalletProblem(currency, holdings?.currency);
      if (problem === null || !(await hasPart(command, accountId, ask))) return;
      // Sent once more because its answer was lost, it changes nothing, and its answer is the first one.
      if (!(await isTaken(command, ask))) throw new Error(problem);
    }),
  );
}

async function isTaken({ commandId }: Submit, ask: AskEngine): Promise<boolean> {
  try {
    await ask({ type: 'command.read', commandId });
    return true;
  } catch (error) {
    if (errorText(error).startsWith('Cannot reach the engine host')) throw error;
    // A host says in words of its own that it does not know a command.
    return false;
  }
}

/** A frozen selection does not say of which accounts it is. */
async function hasPart(command: Submit, accountId: string, ask: AskEngine): Promise<boolean> {
  if (command.manifestToken === undefined) return true;
  const found = await ask({
    type: 'command.membersPage',
    accountIds: [accountId],
    commandId: command.manifestToken,
    pageSize: 1,
  });
  return found.kind !== 'page' || found.rows.length > 0;
}
