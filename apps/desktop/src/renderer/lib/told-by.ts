const AGES = ['observedAt', 'checkedAt'];

/** All that an answer tells, except how old it is: most looks at an account show nothing new. */
export function toldBy(answer: unknown): string {
  return JSON.stringify(answer, (key, value) => {
    if (AGES.includes(key)) return value !== null;
    return value instanceof Map ? [...value] : value;
  });
}
