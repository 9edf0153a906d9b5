import { setImmediate as nextTurn } from 'node:timers/promises';

/** So many stored curves are read in a few milliseconds, and positions in less. */
const PIECE = 100;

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

/** What is stored under the names, read piece by piece. */
export async function readInPieces<Value>(
  names: readonly string[],
  read: (piece: readonly string[]) => ReadonlyMap<string, Value>,
): Promise<Map<string, Value>> {
  const found = new Map<string, Value>();
  await inPieces(names, (piece) => {
    for (const [name, value] of read(piece)) found.set(name, value);
  });
  return found;
}
