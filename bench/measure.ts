import { setImmediate as nextTurn } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { print } from './figures.ts';

setFlagsFromString('--expose-gc');
/** Or what a preparation has left in memory is cleared away in the midst of what is measured. */
export const collectGarbage: () => void = runInNewContext('gc');

const RUNS = 9;

interface Measured {
  medianMs: number;
  worstMs: number;
  /** The longest that nobody else got a turn, in any run. */
  heldMs: number;
}

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

/** How long the work takes, and for how long of that it holds the thread. `prepare` is not part of it. */
export async function measure(
  work: () => unknown,
  prepare: () => unknown = () => {},
  runs = RUNS,
): Promise<Measured> {
  const times: number[] = [];
  const holds: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    await prepare();
    const start = performance.now();
    let turn = start;
    let longest = 0;
    let working = true;
    const endTurn = () => {
      const now = performance.now();
      longest = Math.max(longest, now - turn);
      turn = now;
      if (working) setImmediate(endTurn);
    };
    setImmediate(endTurn);
    await work();
    working = false;
    endTurn();
    times.push(turn - start);
    holds.push(longest);
    await nextTurn();
  }
  return { medianMs: median(times), worstMs: Math.max(...times), heldMs: Math.max(...holds) };
}

const LONGEST_HOLD_MS = 5;
const MOST_TIMES_BARE = 2;
const LATER_PAGE_MS = 5;

function printRead(
  what: string,
  ours: Measured,
  told: string,
  ...misses: (string | false)[]
): void {
  const { medianMs, worstMs, heldMs } = ours;
  const time = (ms: number) => `${ms.toFixed(1).padStart(7)} ms`;
  const held = `at worst ${time(worstMs)}, held for ${time(heldMs)}`;
  print(
    `${what.padEnd(36)} ${time(medianMs)}, ${held}   ${told}`.trimEnd(),
    ...misses,
    heldMs > LONGEST_HOLD_MS && `hold the thread for less than ${LONGEST_HOLD_MS} ms`,
  );
}

/** One line for a read, with how it stands to the barest SQL that yields the same. */
export function printBeside(barest: Measured, what: string, ours: Measured): void {
  const times = ours.medianMs / barest.medianMs;
  printRead(
    what,
    ours,
    `${times.toFixed(2)} times the barest SQL`,
    times > MOST_TIMES_BARE && `take at most ${MOST_TIMES_BARE} times as long`,
  );
}

/** One line for a read that may take its time, as long as others get their turn. */
export function printHeld(what: string, ours: Measured): void {
  printRead(what, ours, '');
}

/** Pages are cut from stretches of twenty, so this many runs take in two that order a new one. */
export const LATER_PAGES = 45;

/** One line for a page behind the first ones. */
export function printLater(what: string, ours: Measured): void {
  printRead(
    what,
    ours,
    '',
    ours.worstMs > LATER_PAGE_MS && `take less than ${LATER_PAGE_MS} ms each time`,
  );
}
