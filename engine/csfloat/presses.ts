/** What a person is told whose press took longer to look into than his next one about the same thing. */
export const outpacedText =
  'Nothing was sent: you asked for something else before CSFloat was ready';

/** A person's presses that are still looked into. Of those about one thing only the last counts. */
export class Presses {
  private readonly newestIds = new Map<string, string>();

  async during<Answer>(
    commandId: string,
    things: readonly string[],
    work: (isNewest: (thing: string) => boolean) => Promise<Answer>,
  ): Promise<Answer> {
    const isNewest = (thing: string) => this.newestIds.get(thing) === commandId;
    for (const thing of things) this.newestIds.set(thing, commandId);
    try {
      return await work(isNewest);
    } finally {
      for (const thing of things) if (isNewest(thing)) this.newestIds.delete(thing);
    }
  }
}
