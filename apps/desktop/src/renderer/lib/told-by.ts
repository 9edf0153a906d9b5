const AGES = ['observedAt', 'checkedAt'];

/**
 * All that an answer tells, except how old it is: most looks at an account show nothing new.
 * `leftOut` are further fields that do not count.
 */
export function toldBy(answer: unknown, leftOut: readonly string[] = []): string {
  return JSON.stringify(answer, (key, value) => {
    if (leftOut.includes(key)) return undefined;
    if (AGES.includes(key)) return value !== null;
    return value instanceof Map ? [...value] : value;
  });
}
