/** Numbers the reads of one thing, so that an older answer never replaces a newer one. */
export class Turns {
  #given = 0;
  #taken = 0;

  next(): number {
    this.#given += 1;
    return this.#given;
  }

  /** Whether an answer still counts; the ones that were asked for before it no longer do. */
  take(turn: number): boolean {
    if (turn < this.#taken) return false;
    this.#taken = turn;
    return true;
  }
}
