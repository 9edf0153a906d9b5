import { plural } from '../lib/words/text.ts';
import { isCompleteWork, isFailedWork, isUnsent, isWaitingPriceChange } from '../lib/words/work.ts';
import type { WorkDestination } from './destinations.ts';
import type { WorkRow } from './row.ts';

/** How far a command has come, counted in units. */
interface CommandTally {
  total: number;
  confirmed: number;
  open: number;
  failed: number;
  stopped: number;
  sold: number;
  /** The reason, when all that failed give the same one. */
  sharedReason: string | null;
}

export function tallyCommand(members: readonly WorkRow[]): CommandTally {
  const counts = { total: 0, confirmed: 0, open: 0, failed: 0, stopped: 0, sold: 0 };
  for (const member of members) {
    counts.total += member.quantity;
    counts[countOf(member)] += member.quantity;
  }
  const [reason, ...others] = new Set(members.filter(isFailedWork).map((row) => row.reason ?? ''));
  return { ...counts, sharedReason: (others.length === 0 && reason) || null };
}

function countOf(member: WorkRow): 'confirmed' | 'failed' | 'stopped' | 'sold' | 'open' {
  if (isCompleteWork(member)) return 'confirmed';
  if (isFailedWork(member)) return 'failed';
  if (member.memberState === 'STOPPED') return 'stopped';
  return member.memberState === 'SOLD' ? 'sold' : 'open';
}

/** "Listing 3 items", "Listed 2 of 3 items", "Listed 3 items". `isFloor` makes it "at least 3". */
export function commandHeadline(
  { verb, done = verb, noun = 'item' }: WorkDestination,
  { total, confirmed, open }: Pick<CommandTally, 'total' | 'confirmed' | 'open'>,
  isFloor = false,
): string {
  const all = `${isFloor ? 'at least ' : ''}${plural(total, noun)}`;
  if (total > 0 && confirmed === total) return `${done} ${all}`;
  if (confirmed === 0 && open > 0) return `${verb} ${all}`;
  return `${done} ${confirmed.toLocaleString()} of ${all}`;
}

/** What the headline leaves unsaid. */
export function commandCounts({ confirmed, open, failed, stopped, sold }: CommandTally): string[] {
  const counts: [number, string][] = [
    [confirmed > 0 ? open : 0, 'in progress'],
    [failed, 'failed'],
    [stopped, 'stopped'],
    [sold, 'sold meanwhile'],
  ];
  return counts
    .filter(([count]) => count > 0)
    .map(([count, words]) => `${count.toLocaleString()} ${words}`);
}

interface StopOffer {
  label: string;
  title: string;
}

const REMOVE_UNSENT = 'Remove everything here that has not been sent yet';
const REST_FINISHES = 'Anything else already sent is left to finish.';

/** What stopping the command would do, or null where there is nothing left to stop. */
export function stopOffer(members: readonly WorkRow[]): StopOffer | null {
  const hasUnsent = members.some(isUnsent);
  const withdraws = members.filter(isWaitingPriceChange).length;
  if (withdraws === 0) {
    return hasUnsent
      ? { label: 'Remove all queued', title: `${REMOVE_UNSENT}. ${REST_FINISHES}` }
      : null;
  }
  const isOne = withdraws === 1;
  const prices = isOne ? 'the lower price' : plural(withdraws, 'lower price');
  const waiting = `${isOne ? prices : `the ${prices}`} waiting for you to confirm`;
  const stays = isOne
    ? 'Its listing stays at the price it has.'
    : 'Their listings stay at the prices they have.';
  const rest = `${waiting}. ${stays} ${REST_FINISHES}`;
  return hasUnsent
    ? {
        label: `Remove queued and cancel ${prices}`,
        title: `${REMOVE_UNSENT}, and withdraw ${rest}`,
      }
    : { label: `Cancel ${prices}`, title: `Withdraw ${rest}` };
}
