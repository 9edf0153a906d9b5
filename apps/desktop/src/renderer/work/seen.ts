import { readLocal, writeLocal } from '../lib/local-storage.ts';
import { isFailedWork } from '../lib/words/work.ts';
import { type WorkRow, workKey } from './row.ts';

const SEEN_KEY = 'kestrova.work.seen';
export const SEEN_LIMIT = 8000;

/** The keys of the failures that the work panel has shown, oldest first. */
type SeenFailures = ReadonlySet<string>;

/** It has failed, or will unless the trader sees to it. */
function isTrouble(row: WorkRow): boolean {
  return isFailedWork(row) || row.memberState === 'BLOCKED';
}

/** What its trader has seen to may come to need him for something else. */
function troubleKey(row: WorkRow): string {
  // Of thousands that found no room, more come into the list whenever other work ends.
  if (row.memberState === 'REJECTED') return `${row.commandId}:${row.reason}`;
  return row.memberState === 'BLOCKED' ? `${workKey(row)}:${row.reason}` : workKey(row);
}

export function unseenFailures<Row extends WorkRow>(
  rows: readonly Row[],
  seen: SeenFailures,
): Row[] {
  return rows.filter((row) => isTrouble(row) && !seen.has(troubleKey(row)));
}

/** Adds the failures on screen; answers `seen` itself where that changes nothing. */
export function acknowledgeSeen(seen: SeenFailures, rows: readonly WorkRow[]): SeenFailures {
  const onScreen = new Set(rows.filter(isTrouble).map(troubleKey));
  const next = capSeen([...new Set([...seen, ...onScreen])], onScreen);
  return sameKeys(seen, next) ? seen : next;
}

/** Forgets the oldest keys beyond the limit, but no pinned one: it would turn red again. */
function capSeen(keys: readonly string[], pinned: SeenFailures = new Set()): SeenFailures {
  const excess = Math.max(0, keys.length - SEEN_LIMIT);
  const dropped = new Set(keys.filter((key) => !pinned.has(key)).slice(0, excess));
  return new Set(keys.filter((key) => !dropped.has(key)));
}

function sameKeys(left: SeenFailures, right: SeenFailures): boolean {
  return left.size === right.size && [...left].every((key) => right.has(key));
}

export function readSeenFailures(): SeenFailures {
  try {
    const stored: unknown = JSON.parse(readLocal(SEEN_KEY) ?? '[]');
    const keys: unknown[] = Array.isArray(stored) ? stored : [];
    return capSeen(
      keys.filter((key): key is string => typeof key === 'string' && key.includes(':')),
    );
  } catch {
    return new Set();
  }
}

export function writeSeenFailures(seen: SeenFailures): void {
  writeLocal(SEEN_KEY, JSON.stringify([...seen]));
}
