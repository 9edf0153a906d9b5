import { isCompleteWork, isOpenWork, WAITING_STATES } from '../lib/words/work.ts';
import { destinationOf, venueOfWork, venuePhrase, type WorkDestination } from './destinations.ts';
import { type WorkRow, workKey } from './row.ts';
import { openUnits, type ToldTallies } from './tally.ts';
import { workStateLabel } from './words.ts';

/** What the indicator says of all work at once. */
export interface Glance {
  mode: 'moving' | 'waiting' | 'done' | 'failed';
  subject: WorkRow;
  destination: WorkDestination;
  sentence: string;
  /** How much is under way beside the subject, in units. */
  others: number;
}

/** Null is idle. `completed` is the row that has just ended the open work, while that is shown. */
export function glanceAt(
  rows: readonly WorkRow[],
  unseen: readonly WorkRow[],
  completed: WorkRow | null,
  told: ToldTallies = new Map(),
): Glance | null {
  const open = rows.filter(isOpenWork);
  const subject = open[0] ?? unseen[0] ?? completed;
  if (!subject) return null;
  const { commandKind, actionKind, actionState, memberState, name } = subject;
  // While a venue is waited for, the action is still the finished hop before it.
  const destination = destinationOf(
    commandKind,
    memberState === 'AWAITING_VENUE' ? null : actionKind,
  );
  const about = {
    subject,
    destination,
    others: Math.max(0, openUnits(rows, told) - subject.quantity),
  };
  if (unseen.length > 0) {
    const { label } = workStateLabel(memberState, venueOfWork(subject), subject);
    return { ...about, mode: 'failed', sentence: `${label}: ${name}` };
  }
  if (open.length === 0) return { ...about, mode: 'done', sentence: `${name} completed` };
  const isWaiting = WAITING_STATES.has(memberState) || actionState === 'AWAITING_OBSERVATION';
  const doing = [destination.verb, name, venuePhrase(destination)].filter(Boolean).join(' ');
  const more = about.others > 0 ? ` · ${about.others.toLocaleString()} more in progress` : '';
  return { ...about, mode: isWaiting ? 'waiting' : 'moving', sentence: doing + more };
}

/** When the last open work has ended: a row that was open before and is complete now. */
export function justCompleted(before: readonly WorkRow[], now: readonly WorkRow[]): WorkRow | null {
  if (now.some(isOpenWork)) return null;
  const wasOpen = new Set(before.filter(isOpenWork).map(workKey));
  return now.find((row) => isCompleteWork(row) && wasOpen.has(workKey(row))) ?? null;
}
