/** Numbers the reads of one thing, or of some alike, so that an older answer never replaces a newer one. */
export class Turns {
  #given = 0;
  readonly #taken = new Map<string, number>();

  next(): number {
    this.#given += 1;
    return this.#given;
  }

  /** Whether an answer still counts; the ones that were asked for before it no longer do. */
  take(turn: number, thing = ''): boolean {
    if (turn < (this.#taken.get(thing) ?? 0)) return false;
    this.#taken.set(thing, turn);
    return true;
  }
}
