const MOST_CHARACTERS = 200;

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  nbsp: ' ',
};

/** The words of a venue's refusal as plain text; undefined where it said none. */
export function plainWords(words: unknown): string | undefined {
  if (typeof words !== 'string') return undefined;
  const plain = words
    .replace(/<br[^>]*>/gi, ' ')
    .replace(/<[^>]*>/g, '')
    .replace(/&(#?\w+);/g, (entity, name) => ENTITIES[name] ?? entity)
    .replace(/\s+/g, ' ')
    .trim();
  if (plain === '') return undefined;
  return plain.length > MOST_CHARACTERS ? `${plain.slice(0, MOST_CHARACTERS - 1)}…` : plain;
}

/** A reason that closes with the venue's own words. */
export function closingWith(reason: string, said: string | null | undefined): string {
  return said && !reason.includes(said)
    ? `${reason.replace(/\.$/, '')}. It had answered: "${said}"`
    : reason;
}
