type Work = (signal: AbortSignal) => Promise<void>;

/** Runs one piece of work at a time for each command. */
export class InFlight {
  private readonly running = new Map<string, { ended: Promise<void>; halt: AbortController }>();
  stopped = false;

  constructor(
    /** Told when a command has no work left. */
    private readonly idle: (commandId: string) => void,
  ) {}

  /** Runs `work` after what already runs for the command. Its signal tells it to end early. */
  async track(commandId: string, work: Work): Promise<void> {
    if (this.stopped) return;
    const earlier = this.running.get(commandId);
    const halt = earlier?.halt ?? new AbortController();
    const result = Promise.resolve(earlier?.ended).then(() =>
      halt.signal.aborted ? undefined : work(halt.signal),
    );
    const ended: Promise<void> = result
      .finally(() => {
        if (this.running.get(commandId)?.ended !== ended) return;
        this.running.delete(commandId);
        if (!this.stopped) this.idle(commandId);
      })
      .catch(() => {});
    this.running.set(commandId, { ended, halt });
    await ended;
    return result;
  }

  has(commandId: string): boolean {
    return this.running.has(commandId);
  }

  commandIds(): string[] {
    return [...this.running.keys()];
  }

  /** Ends with the work that runs for the command now. */
  async settled(commandId: string): Promise<void> {
    await this.running.get(commandId)?.ended;
  }

  halt(commandId: string): void {
    this.running.get(commandId)?.halt.abort();
  }

  stop(): void {
    this.stopped = true;
    for (const { halt } of this.running.values()) halt.abort();
  }
}
