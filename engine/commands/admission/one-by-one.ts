import type { RefusedMember } from '#shared/answers/commands.ts';
import type { CommandContext } from '../context.ts';
import type { CommandInput } from './members.ts';
import { preflight } from './preflight.ts';

const AT_ONCE = 100;

/** The members that would have the whole command refused, each with its own sentence. */
export async function refusedMembers(
  context: CommandContext,
  input: CommandInput,
): Promise<RefusedMember[]> {
  const refused: RefusedMember[] = [];
  for (const [index, member] of (input.members ?? []).entries()) {
    // Others want the engine's thread too.
    if (index > 0 && index % AT_ONCE === 0) await context.ports.clock.sleep(0);
    const reason = preflight(context, input, [member], 'submit');
    const { accountId, localId } = member;
    if (reason !== null) refused.push({ accountId, localId, reason });
  }
  return refused;
}
