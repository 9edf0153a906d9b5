// The record keeps some of what venues said as JSON text, written by any version of the desk.
// What is not as expected reads as not said.

export type Fields = Record<string, unknown>;

/** Null for no text and for one that is no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

export function isObject(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Empty for anything but an object. */
export function fieldsOf(value: unknown): Fields {
  return isObject(value) ? value : {};
}

export function parseJsonObject(text: string | null | undefined): Fields {
  return fieldsOf(parseJson(text));
}

export function wholeOrNull(value: unknown): number | null {
  return Number.isSafeInteger(value) ? (value as number) : null;
}
