import { isTimeYet } from '../instants.ts';

const TOLD_EVERY_MS = 3_600_000;
/** When the log was last told of each fault. */
const toldAtMs = new Map<string, number>();

/**
 * Tells the log of an answer that could not be read for its form, once an hour at most. The fault names what
 * is missing or odd, and never what stands there: that is its owner's affair.
 */
export function noteOddAnswer(source: string, fault: string, isPage = false): void {
  const line = `${isPage ? 'A page' : 'An answer'} of ${source} could not be read: ${fault}`;
  const nowMs = Date.now();
  if (!isTimeYet(toldAtMs.get(line) ?? Number.NEGATIVE_INFINITY, TOLD_EVERY_MS, nowMs)) return;
  toldAtMs.set(line, nowMs);
  console.warn(line);
}

/** For who can't go on without a field. */
export function oddAnswer(words: string, answer: unknown, ...path: PropertyKey[]): Error {
  return new Error(`${words}: ${faultAt(answer, ...path)}`);
}

/** What is wrong with a field of an answer, as far as its kind tells. */
export function faultAt(answer: unknown, ...path: PropertyKey[]): string {
  if (typeof answer !== 'object' || answer === null) return 'it is no JSON';
  const value = path.reduce<unknown>(
    (parent, name) => (parent as Record<PropertyKey, unknown> | null | undefined)?.[name],
    answer,
  );
  const field = path.map((name) => (typeof name === 'number' ? '*' : String(name))).join('.');
  if (value === undefined) return `${field} is missing`;
  if (value === null) return `${field} is null`;
  return `${field || 'it'} is an odd ${Array.isArray(value) ? 'list' : typeof value}`;
}
