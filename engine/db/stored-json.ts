import { type Fields, isObject } from '#shared/json.ts';

// The record keeps some of what venues said as JSON text, written by any version of the desk.
// What is not as expected reads as not said.

/** Null for no text and for one that is no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

/** Empty for anything but an object. */
export function fieldsOf(value: unknown): Fields {
  return isObject(value) ? value : {};
}

/** The rows of a list; none of anything else. */
export function rowsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.map(fieldsOf) : [];
}

export function parseJsonObject(text: string | null | undefined): Fields {
  return fieldsOf(parseJson(text));
}

export function wholeOrNull(value: unknown): number | null {
  return Number.isSafeInteger(value) ? (value as number) : null;
}
