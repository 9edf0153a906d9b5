import { formatCount } from '../lib/words/text.ts';
import { isOpenWork } from '../lib/words/work.ts';
import { venueOfWork } from './destinations.ts';
import type { WorkRow } from './row.ts';
import { retryPhrase, workStateLabel } from './words.ts';

/**
 * How many of a command's open rows stand where, most first, in the words of their badges. What is done moves only
 * with the looks at a venue, which may lie minutes apart.
 */
export function standings(members: readonly WorkRow[]): string {
  const counts = new Map<string, number>();
  for (const row of members.filter(isOpenWork)) {
    // One is always just leaving, and would come and go here with each item of a bulk.
    const state = row.memberState === 'RUNNING' ? 'QUEUED' : row.memberState;
    const { label } = workStateLabel(state, venueOfWork(row), row);
    counts.set(label, (counts.get(label) ?? 0) + row.quantity);
  }
  return [...counts]
    .sort(([, one], [, other]) => other - one)
    .map(([label, count]) => `${label}: ${formatCount(count)}`)
    .join(' · ');
}

const IS_SENT = ['RUNNING', 'AWAITING_OBSERVATION'];
const NEEDS_STEAM = ['QUEUED', 'RETRYING', ...IS_SENT];

/**
 * Until when Steam wants to be left alone. It told that to one row, and as it counts by address, all others wait
 * too. `restsUntil` is what it told the desk's looks, where it turns those away as well.
 */
export function steamRest(
  members: readonly WorkRow[],
  restsUntil: string | undefined,
  now: number,
): string | null {
  const waiting = members.filter(
    (row) => NEEDS_STEAM.includes(row.memberState) && venueOfWork(row) === 'steam',
  );
  if (waiting.length === 0) return null;
  const sent = waiting.filter(({ memberState }) => IS_SENT.includes(memberState));
  // A row that was turned away lets the others try first. Once they go out again, it waits alone.
  const told = waiting.filter(
    ({ retryCause, updatedAt }) =>
      retryCause === 'rate-limit' && !sent.some((row) => row.updatedAt > updatedAt),
  );
  const ends = [restsUntil, ...told.map(({ retryAt }) => retryAt)].map((end) => end ?? '');
  const retryAt = ends.sort().at(-1) ?? '';
  if (!(Date.parse(retryAt) > now)) return null;
  return retryPhrase({ retryAt, retryCause: 'rate-limit' }, 'steam', now);
}
