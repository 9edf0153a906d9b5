import { setImmediate as nextTurn } from 'node:timers/promises';

// Sums over all accounts can take longer than the engine may be deaf to the venues and the shell. Such
// a read therefore stops between two accounts, lets others have the thread, and starts again from the
// front: what it summed is remembered, and what moved meanwhile is summed anew. So the answer is still
// of one moment, that of the last start.

const TURN_MS = 15;
/** Accounts that move all the time must not keep a read from its end. */
const MOST_TURNS = 200;

class TurnIsOver extends Error {}

/** What a long read has got so far, each with the state of the record that it holds for. */
type Notes = Map<string, { revision: string; value: unknown }>;

let turn: { endsAt: number; notes: Notes } | undefined;

/** Ends the turn of a long read. What comes before must not have to be done again. */
export function giveWay(): void {
  if (turn !== undefined && performance.now() > turn.endsAt) throw new TurnIsOver();
}

/** A part of a long read, which its next turns need not do again while the revision stands. */
export function partOf<Value>(name: string, revision: string, derive: () => Value): Value {
  if (turn === undefined) return derive();
  const noted = turn.notes.get(name);
  if (noted?.revision === revision) return noted.value as Value;
  const value = derive();
  turn.notes.set(name, { revision, value });
  giveWay();
  return value;
}

/** The answer of the read, if it gets to its end in this turn. */
function oneTurn<Answer>(read: () => Answer, notes: Notes): { answer: Answer } | null {
  turn = { endsAt: performance.now() + TURN_MS, notes };
  try {
    return { answer: read() };
  } catch (error) {
    if (error instanceof TurnIsOver) return null;
    throw error;
  } finally {
    turn = undefined;
  }
}

async function moreTurns<Answer>(read: () => Answer, notes: Notes): Promise<Answer> {
  for (let turns = 1; turns < MOST_TURNS; turns += 1) {
    await nextTurn();
    const done = oneTurn(read, notes);
    if (done) return done.answer;
  }
  return read();
}

let longReads: Promise<unknown> = Promise.resolve();

/** The answer of a read that gives way, as often as it does. */
export async function inTurns<Answer>(read: () => Answer): Promise<Answer> {
  const notes: Notes = new Map();
  const done = oneTurn(read, notes);
  if (done) return done.answer;
  // One after the other: two reads as of different instants would push out what the other summed.
  const rest = longReads.then(() => moreTurns(read, notes));
  longReads = rest.catch(() => undefined);
  return rest;
}
