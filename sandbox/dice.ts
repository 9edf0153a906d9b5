/** Luck that is the same in every run, so that a failure can be looked at again. */
export class Dice {
  constructor(private seed: number) {}

  /** A number between 0 and 1. */
  readonly random = (): number => {
    this.seed = (this.seed * 1664525 + 1013904223) >>> 0;
    return this.seed / 2 ** 32;
  };

  below(count: number): number {
    return Math.floor(this.random() * count);
  }

  pick<Choice>(choices: readonly Choice[]): Choice {
    return choices[this.below(choices.length)] as Choice;
  }

  chance(share: number): boolean {
    return this.random() < share;
  }
}
