import type { CommandTally } from '#shared/answers/work.ts';
import { grouped } from '../lib/grouped.ts';
import { formatCount, plural } from '../lib/words/text.ts';
import { isCompleteWork, isFailedWork } from '../lib/words/work.ts';
import type { WorkDestination } from './destinations.ts';
import type { WorkRow } from './row.ts';

/** How far a command has come, counted in units. */
export type Tally = Omit<CommandTally, 'commandId'>;

/** What the engine tells, by command, where that is more than its rows do. */
export type ToldTallies = ReadonlyMap<string, Tally>;

export function tallyCommand(members: readonly WorkRow[]): Tally {
  const counts = { total: 0, confirmed: 0, open: 0, failed: 0, stopped: 0, sold: 0, leftOut: 0 };
  for (const member of members) {
    counts.total += member.quantity;
    counts[countOf(member)] += member.quantity;
  }
  return counts;
}

/** How many units are under way in all, also where the engine has more of a command than its rows. */
export function openUnits(rows: readonly WorkRow[], told: ToldTallies): number {
  const commands = grouped(rows, ({ commandId }) => commandId);
  return commands.reduce(
    (sum, [commandId, members]) => sum + (told.get(commandId) ?? tallyCommand(members)).open,
    0,
  );
}

/** The reason, when all that failed give the same one. */
export function sharedReasonOf(members: readonly WorkRow[]): string | null {
  const [reason, ...others] = new Set(members.filter(isFailedWork).map((row) => row.reason ?? ''));
  return (others.length === 0 && reason) || null;
}

function countOf(member: WorkRow): 'confirmed' | 'failed' | 'stopped' | 'sold' | 'open' {
  if (isCompleteWork(member)) return 'confirmed';
  if (isFailedWork(member)) return 'failed';
  if (member.memberState === 'STOPPED') return 'stopped';
  return member.memberState === 'SOLD' ? 'sold' : 'open';
}

/** "Listing 3 items", "Listed 2 of 3 items", "Listed 3 items". */
export function commandHeadline(
  { verb, done = verb, noun = 'item' }: WorkDestination,
  { total, confirmed, open }: Pick<Tally, 'total' | 'confirmed' | 'open'>,
): string {
  const all = plural(total, noun);
  if (total > 0 && confirmed === total) return `${done} ${all}`;
  if (confirmed === 0 && open > 0) return `${verb} ${all}`;
  return `${done} ${formatCount(confirmed)} of ${all}`;
}

/** What the headline leaves unsaid. */
export function commandCounts({ confirmed, open, failed, stopped, sold }: Tally): string[] {
  const counts: [number, string][] = [
    [confirmed > 0 ? open : 0, 'in progress'],
    [failed, 'failed'],
    [stopped, 'stopped'],
    [sold, 'sold meanwhile'],
  ];
  return counts
    .filter(([count]) => count > 0)
    .map(([count, words]) => `${formatCount(count)} ${words}`);
}

/** What became of stored items whose listing or transfer came to nothing. */
export function leftOutPhrase({ leftOut }: Tally): string | null {
  if (leftOut === 0) return null;
  const [are, lie] = leftOut === 1 ? ['was', 'lies'] : ['were', 'lie'];
  return `${plural(leftOut, 'item')} ${are} taken out of storage for this and now ${lie} in the inventory.`;
}
