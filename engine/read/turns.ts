import { setImmediate as nextTurn } from 'node:timers/promises';

// Sums over all accounts can take longer than the engine may be deaf to the venues and the shell. Such
// a read therefore stops between two accounts, lets others have the thread, and starts again from the
// front: what it summed is remembered, and what moved meanwhile is summed anew. So the answer is still
// of one moment, that of the last start.

const TURN_MS = 15;
/**
 * After so many turns in a row that only made up for what moved meanwhile, a read keeps the thread to
 * its end. Beside work that writes all the time it would never get there otherwise.
 */
const MOST_IDLE_TURNS = 6;

class TurnIsOver extends Error {}

/** What a long read has got so far. */
interface Progress {
  /** The names of the parts that it has done, however often. */
  reached: Set<string>;
  /** What they came to, each with the state of the record that it holds for. */
  notes: Map<string, { revision: string; value: unknown }>;
}

let turn: (Progress & { endsAt: number }) | undefined;

/**
 * A part of a long read, behind which its turn may end. The next turns need not do it again while
 * the revision stands.
 */
export function partOf<Value>(name: string, revision: string, derive: () => Value): Value {
  if (turn === undefined) return derive();
  const noted = turn.notes.get(name);
  if (noted?.revision === revision) return noted.value as Value;
  const value = derive();
  turn.notes.set(name, { revision, value });
  turn.reached.add(name);
  if (performance.now() > turn.endsAt) throw new TurnIsOver();
  return value;
}

/** The answer of the read, if it gets to its end in this turn. */
function oneTurn<Answer>(
  read: () => Answer,
  progress: Progress,
  lengthMs: number,
): { answer: Answer } | null {
  turn = { ...progress, endsAt: performance.now() + lengthMs };
  try {
    return { answer: read() };
  } catch (error) {
    if (error instanceof TurnIsOver) return null;
    throw error;
  } finally {
    turn = undefined;
  }
}

async function moreTurns<Answer>(read: () => Answer, progress: Progress): Promise<Answer> {
  for (let idleTurns = 0; ; ) {
    await nextTurn();
    const before = progress.reached.size;
    const done = oneTurn(read, progress, idleTurns < MOST_IDLE_TURNS ? TURN_MS : Infinity);
    if (done) return done.answer;
    idleTurns = progress.reached.size > before ? 0 : idleTurns + 1;
  }
}

let longReads: Promise<unknown> = Promise.resolve();

/** The answer of a read that gives way, as often as it does. */
export async function inTurns<Answer>(read: () => Answer): Promise<Answer> {
  const progress: Progress = { reached: new Set(), notes: new Map() };
  const done = oneTurn(read, progress, TURN_MS);
  if (done) return done.answer;
  // One after the other: two reads as of different instants would push out what the other summed.
  const rest = longReads.then(() => moreTurns(read, progress));
  longReads = rest.catch(() => undefined);
  return rest;
}
