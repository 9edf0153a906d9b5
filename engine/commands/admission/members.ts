import type { Consent } from '#engine/db/holdings/use-guards.ts';
import type { MemberState } from '#engine/db/schema/alphabets.ts';
import type { NewCommandMember } from '#engine/db/work/commands.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { type Selections, UnusableSelection } from '../selections.ts';

export type CommandInput = Omit<CommandOf<'command.submit'>, 'type'>;

/** One item of a command, with what is to become of it. */
export type MemberInput = NonNullable<CommandInput['members']>[number] & {
  consent?: Consent[];
  force?: true;
};

/** The members that a request names, each with the terms of the command that concern it. */
export function membersOf(selections: Selections, input: CommandInput): MemberInput[] {
  const { kind, consent = [], force, manifestToken } = input;
  const terms = {
    ...(kind === 'STORE' && consent.length > 0 && { consent }),
    ...((kind === 'REPRICE' || kind === 'RELIST') && force && { force }),
  };
  const named = resolved(selections, input);
  if (named.length === 0 && manifestToken === undefined) throw new Error('Command has no members');
  const seen = new Set<string>();
  return named.map((member) => {
    if (!('localId' in member)) throw new Error('This selection names a group; select again');
    const key = `${member.accountId}\n${member.localId}`;
    if (seen.has(key))
      throw new Error(`Item ${member.localId} is named twice; name each item once`);
    seen.add(key);
    return { ...member, ...terms };
  });
}

function resolved(selections: Selections, input: CommandInput) {
  try {
    return selections.resolveMembers(input);
  } catch (error) {
    if (!(error instanceof UnusableSelection)) throw error;
    throw new Error('Selection token is unexecutable or stale; select again', { cause: error });
  }
}

export function memberRow(
  commandId: string,
  member: MemberInput,
  state: MemberState,
): NewCommandMember {
  return {
    command_id: commandId,
    account_id: member.accountId,
    local_id: member.localId,
    stack_key: null,
    quantity: member.quantity ?? 1,
    destination: member.destinationCasketId ?? null,
    price_receive_cents: member.priceReceiveCents ?? null,
    state,
    input_json: JSON.stringify(member),
  };
}

/** The units that the members ask for, summed under a key of each. */
export function quantitiesBy(
  members: readonly MemberInput[],
  keyOf: (member: MemberInput) => string | undefined,
): Map<string, number> {
  const sums = new Map<string, number>();
  for (const member of members) {
    const key = keyOf(member);
    if (key !== undefined) sums.set(key, (sums.get(key) ?? 0) + (member.quantity ?? 1));
  }
  return sums;
}
