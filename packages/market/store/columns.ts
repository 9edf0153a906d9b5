import type { BookLevel } from '#shared/venues/order-book.ts';

/** Takes a list of any length as one parameter, made by `listOf`. */
export const IN_LIST = 'IN (SELECT value FROM json_each(?))';

export function listOf(texts: readonly string[]): string {
  return JSON.stringify(texts);
}

/** Of two rows with one name, the later stays. */
export function byName<Row extends { name: string }>(rows: readonly Row[]): Map<string, Row> {
  return new Map(rows.map((row) => [row.name, row]));
}

export function levelsText(levels: readonly BookLevel[]): string {
  return JSON.stringify(levels.map(({ priceCents, quantity }) => [priceCents, quantity]));
}

export function levelsOf(text: string): BookLevel[] {
  const pairs: [number, number][] = JSON.parse(text);
  return pairs.map(([priceCents, quantity]) => ({ priceCents, quantity }));
}

/** A record as its row holds it: the named fields are still JSON texts. */
export type Packed<Whole, Field extends keyof Whole> = Omit<Whole, Field> & Record<Field, string>;
