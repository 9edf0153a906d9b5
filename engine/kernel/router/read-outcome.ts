/*
 * Turns the result of a venue read into the outcome that commands answer with: a refusal becomes a
 * sentence without an observation, and an observation keeps its id, counts and error.
 */
import type { ReadOutcome } from '#shared/answers/refresh.ts';
import type { ReadRefusal, ReadResult } from '../context.ts';

const refusalWords: Record<ReadRefusal['reason'], string> = {
  breaker: 'this surface failed repeatedly and is resting before it is asked again',
  'no-session': 'the account has no Game Coordinator session',
  'no-venue': 'the account is not connected to this venue',
  incomplete: 'the walk did not complete',
  withdrawn: 'the read was withdrawn before it ran',
};

export function readOutcome(result: ReadResult): ReadOutcome {
  if (result.kind === 'refused') {
    // An empty or absent detail adds nothing; 'until noon' is added as ' (until noon)'.
    const detail = result.detail ? ` (${result.detail})` : '';
    return {
      observationId: null,
      complete: false,
      pagesWalked: 0,
      totalExpected: null,
      error: `Not read: ${refusalWords[result.reason]}${detail}`,
    };
  }
  // Only a complete of 1 counts as true. A null error leaves the key out altogether.
  const { id, complete, pages_walked, total_expected, error } = result.observation;
  return {
    observationId: id,
    complete: complete === 1,
    pagesWalked: pages_walked,
    totalExpected: total_expected,
    ...(error === null ? {} : { error }),
  };
}
