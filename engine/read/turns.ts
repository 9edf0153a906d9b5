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

/** The answer of a read that gives way, as often as it does. */
export async function inTurns<Answer>(read: () => Answer): Promise<Answer> {
  for (let turn = 1; ; turn += 1) {
    endsAt = turn < MOST_TURNS ? performance.now() + TURN_MS : undefined;
    try {
      return read();
    } catch (error) {
      if (!(error instanceof TurnIsOver)) throw error;
    } finally {
      endsAt = undefined;
    }
    await nextTurn();
  }
}
