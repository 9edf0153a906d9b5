import type { Steps } from '../gradual.ts';
import { addTo } from '../lists.ts';
import { wordsIn } from './ranking.ts';

/**
 * Answers which of the wanted rows contain a text, where reading them all for each of hundreds of
 * texts would keep a person waiting. Rows and texts are folded.
 */
export function* rowsContaining<Row extends { haystack: string }>(
  rows: readonly Row[],
): Steps<(text: string, isWanted: (row: Row) => boolean) => Row[]> {
  const rowsByWord = new Map<string, Row[]>();
  for (const row of rows) {
    for (const word of wordsIn(row.haystack)) addTo(rowsByWord, word, row);
    yield;
  }
  const words = [...rowsByWord.keys()].sort();
  const rowsWith = (some: readonly string[]) =>
    some.reduce((rows, word) => rows + (rowsByWord.get(word)?.length ?? 0), 0);

  return (text, isWanted) => {
    const [first = '', ...later] = wordsIn(text);
    // The first word of the text may end a longer one. Any later word begins one of the row's, and
    // the rarest leaves least to read: thousands of stickers are "holo" or "foil".
    const [rarest] = later
      .map((word) => wordsBeginningWith(words, word))
      .sort((one, other) => rowsWith(one) - rowsWith(other));
    const possible = rarest ?? words.filter((word) => word.includes(first));
    const found = new Set<Row>();
    for (const word of possible) {
      for (const row of rowsByWord.get(word) ?? []) {
        if (isWanted(row) && row.haystack.includes(text)) found.add(row);
      }
    }
    return [...found];
  };
}

function wordsBeginningWith(sorted: readonly string[], start: string): string[] {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((sorted[middle] ?? '') < start) low = middle + 1;
    else high = middle;
  }
  let end = low;
  while (sorted[end]?.startsWith(start)) end += 1;
  return sorted.slice(low, end);
}
