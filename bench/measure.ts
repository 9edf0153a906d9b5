import { setImmediate as nextTurn } from 'node:timers/promises';

const RUNS = 9;

interface Measured {
  medianMs: number;
  /** How long nobody else got a turn, in a usual run. */
  heldMs: number;
}

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

/** How long the work takes, and for how long of that it holds the thread. `prepare` is not part of it. */
export async function measure(
  work: () => unknown,
  prepare: () => unknown = () => {},
): Promise<Measured> {
  const times: number[] = [];
  const holds: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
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
  return { medianMs: median(times), heldMs: median(holds) };
}

const LONGEST_HOLD_MS = 50;
const MOST_TIMES_BARE = 2;
const LATER_PAGE_MS = 5;

function print(what: string, { medianMs, heldMs }: Measured, told: string, misses: string[]): void {
  if (heldMs > LONGEST_HOLD_MS) misses.push(`hold the thread for less than ${LONGEST_HOLD_MS} ms`);
  const time = (ms: number) => `${ms.toFixed(1).padStart(7)} ms`;
  const verdict = misses.length > 0 ? `  SHOULD ${misses.join(' AND ')}` : '';
  const held = `held for ${time(heldMs)}`;
  console.log(`${what.padEnd(36)} ${time(medianMs)}, ${held}   ${told}${verdict}`.trimEnd());
}

/** One line for a read, with how it stands to the barest SQL that yields the same. */
export function printBeside(barest: Measured, what: string, ours: Measured): void {
  const times = ours.medianMs / barest.medianMs;
  const misses = times > MOST_TIMES_BARE ? [`take at most ${MOST_TIMES_BARE} times as long`] : [];
  print(what, ours, `${times.toFixed(2)} times the barest SQL`, misses);
}

/** One line for a read that may take its time, as long as others get their turn. */
export function printHeld(what: string, ours: Measured): void {
  print(what, ours, '', []);
}

/** One line for a page behind the first ones. */
export function printLater(what: string, ours: Measured): void {
  print(
    what,
    ours,
    '',
    ours.medianMs > LATER_PAGE_MS ? [`take less than ${LATER_PAGE_MS} ms`] : [],
  );
}
