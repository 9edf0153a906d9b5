/** Remembers who asked for which price, since no other may reach a venue. */
export class AskedPrices {
  private readonly asked = new Set<string>();

  constructor(private readonly random: () => number) {}

  /** Mostly a low price for that wish, and hardly ever one that another has. */
  ask(wish: string, mostCents = 50_000, stepCents = 1): number {
    const cents = stepCents * (20 + Math.floor(this.random() ** 3 * (mostCents - 20)));
    this.asked.add(`${wish} at ${cents}`);
    return cents;
  }

  /** The same price may go out for another thing: a listing's, where its item is listed anew. */
  alsoFor(wish: string, cents: number): void {
    this.asked.add(`${wish} at ${cents}`);
  }

  wasAsked(wish: string, cents: number): boolean {
    return this.asked.has(`${wish} at ${cents}`);
  }
}
