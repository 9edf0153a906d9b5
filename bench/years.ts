const start = Date.parse('2026-03-02T12:00:00.000Z');

/** So many minutes after the last day of the years that a bench looks back on; before it, if negative. */
export const at = (minutes: number) => new Date(start + minutes * 60_000).toISOString();

export type Dice = (sides: number) => number;

/** Numbers that look random and are the same in every run. */
export function dice(seed: number): Dice {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state >>> 8) % sides;
  };
}
