import { setImmediate as nextTurn } from 'node:timers/promises';

/** Of positions and of stored curves, so many take a few milliseconds. */
const PIECE = 250;

/** Works through a long list and lets others have the thread after each piece: the window waits. */
export async function inPieces<Item>(
  items: readonly Item[],
  work: (piece: readonly Item[]) => void,
): Promise<void> {
  for (let start = 0; start < items.length; start += PIECE) {
    work(items.slice(start, start + PIECE));
    await nextTurn();
  }
}
