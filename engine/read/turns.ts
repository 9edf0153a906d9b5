import { setImmediate as nextTurn } from 'node:timers/promises';

// Sums over all accounts can take longer than the engine may be deaf to the venues and the shell. Such
// a read therefore stops between two accounts, lets others have the thread, and starts again from the
// front: what it summed is remembered, and what moved meanwhile is summed anew. So the answer is still
// of one moment, that of the last start.

const TURN_MS = 15;
/** Accounts that move all the time must not keep a read from its end. */
const MOST_TURNS = 200;

class TurnIsOver extends Error {}

let endsAt: number | undefined;

/** Ends the turn of a long read. What comes before must not have to be done again. */
export function giveWay(): void {
  if (endsAt !== undefined && performance.now() > endsAt) throw new TurnIsOver();
}

/** The answer of the read, if one turn is enough for it. */
function oneTurn<Answer>(read: () => Answer): { answer: Answer } | null {
  endsAt = performance.now() + TURN_MS;
  try {
    return { answer: read() };
  } catch (error) {
    if (error instanceof TurnIsOver) return null;
    throw error;
  } finally {
    endsAt = undefined;
  }
}

async function moreTurns<Answer>(read: () => Answer): Promise<Answer> {
  for (let turn = 1; turn < MOST_TURNS; turn += 1) {
    await nextTurn();
    const done = oneTurn(read);
    if (done) return done.answer;
  }
  return read();
}

let longReads: Promise<unknown> = Promise.resolve();

/** The answer of a read that gives way, as often as it does. */
export async function inTurns<Answer>(read: () => Answer): Promise<Answer> {
  const done = oneTurn(read);
  if (done) return done.answer;
  // One after the other: two reads as of different instants would push out what the other summed.
  const rest = longReads.then(() => moreTurns(read));
  longReads = rest.catch(() => undefined);
  return rest;
}
