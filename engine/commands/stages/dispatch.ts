import { staleCsfloatRead } from '#engine/db/holdings/use-guards.ts';
import type { CommandRow } from '#engine/db/work/commands.ts';
import { expandPrepared } from '../admission/expansion.ts';
import type { CommandContext } from '../context.ts';
import { advanceMembers } from './stage.ts';

const GC_CONNECT_MS = 30_000;
const MOVING_KINDS = ['STORE', 'RETRIEVE', 'TRANSFER', 'DELIST_TO_STORE'];

export function knownCommand({ database }: CommandContext, commandId: string): CommandRow {
  const command = database.command(commandId);
  if (command === undefined) throw new Error(`Unknown command ${commandId}`);
  return command;
}

/** Carries a command as far as it goes for now, on all its accounts at once. */
export async function runDispatch(
  context: CommandContext,
  commandId: string,
  signal: AbortSignal,
): Promise<void> {
  const { database, work } = context;
  const command = knownCommand(context, commandId);
  if (command.preparing || ['REJECTED', 'STOPPED', 'COMPLETE'].includes(command.state)) return;
  database.setCommandState(commandId, 'RUNNING');
  await allToTheEnd(
    work.accounts(commandId).map((accountId) => runAccount(context, command, accountId, signal)),
  );
  if (!signal.aborted) work.finish(commandId);
}

/** Does what can be done for a command without waiting for a read. */
export async function runAdvance(
  context: CommandContext,
  commandId: string,
  accountIds: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  await allToTheEnd(
    accountIds.map((accountId) =>
      advanceMembers(context, { commandId, accountId }, 'wake-up', signal),
    ),
  );
  if (!signal.aborted) context.work.finish(commandId);
}

/** One account's failure is told only when the others have ended, or two runs would overlap. */
async function allToTheEnd(runs: Promise<void>[]): Promise<void> {
  await Promise.allSettled(runs);
  await Promise.all(runs);
}

async function runAccount(
  context: CommandContext,
  command: CommandRow,
  accountId: string,
  signal: AbortSignal,
): Promise<void> {
  const { database, locks, ports, reads, work, now } = context;
  const part = { commandId: command.id, accountId };
  // An account that has done its part may be away by now, and that fails nothing.
  const hasPrepared = work.preparedMembers(command.id, accountId, '', 1).length > 0;
  if (!hasPrepared && work.openStage(part) === undefined) return;
  if (command.kind !== 'REPRICE') {
    try {
      await ports.gc.connect(accountId, GC_CONNECT_MS);
    } catch (error) {
      if (MOVING_KINDS.includes(command.kind) || work.hasMoveHop(part)) throw error;
    }
  }
  if (signal.aborted) return;
  const lists = command.kind === 'LIST' || command.kind === 'RELIST';
  // After a restart these are old, and every member would wait for them.
  if (lists && staleCsfloatRead(database, accountId, 'steam-list', now())) {
    await reads.ensureFresh(accountId, ['csfloat-stall', 'csfloat-trades']);
  }
  await locks.run(accountId, () => expandPrepared(context, command, accountId, signal));
  await advanceMembers(context, part, 'dispatch', signal);
}
