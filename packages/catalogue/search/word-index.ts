import { wordsIn } from './ranking.ts';

/**
 * Answers which rows contain a text, where reading them all for each of hundreds of texts would
 * keep a person waiting. Rows and texts are folded.
 */
export function rowsContaining<Row extends { haystack: string }>(
  rows: readonly Row[],
): (text: string) => Row[] {
  const rowsByWord = new Map<string, Row[]>();
  for (const row of rows) {
    for (const word of wordsIn(row.haystack)) {
      const having = rowsByWord.get(word);
      if (having) having.push(row);
      else rowsByWord.set(word, [row]);
    }
  }
  const words = [...rowsByWord.keys()].sort();

  return (text) => {
    // The first word of the text may end a longer one. Any later word begins one of the row's.
    const [, ...later] = wordsIn(text);
    const rarest = later.reduce((one, other) => (other.length > one.length ? other : one), '');
    if (!rarest) return rows.filter(({ haystack }) => haystack.includes(text));
    const found = new Set<Row>();
    for (let at = firstFrom(words, rarest); words[at]?.startsWith(rarest); at += 1) {
      for (const row of rowsByWord.get(words[at] ?? '') ?? []) {
        if (row.haystack.includes(text)) found.add(row);
      }
    }
    return [...found];
  };
}

/** Where the first of the sorted words stands that does not come before the given one. */
function firstFrom(words: readonly string[], word: string): number {
  let low = 0;
  let high = words.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((words[middle] ?? '') < word) low = middle + 1;
    else high = middle;
  }
  return low;
}
