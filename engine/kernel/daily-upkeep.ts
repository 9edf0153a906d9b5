import { dailyUpkeep } from '#engine/db/upkeep/daily.ts';
import { errorText } from '#shared/errors.ts';
import type { EngineContext } from './context.ts';
import { noteFault } from './faults.ts';

const PAUSE_MS = 20;

/** Tidies the record: one account after the other, and with a pause after every piece. */
export class DailyUpkeep {
  private latest: Promise<void> = Promise.resolve();
  private stopped = false;

  constructor(private readonly context: EngineContext) {}

  /** Does nothing for an account that had its turn within the last day. */
  schedule(accountId: string): void {
    this.latest = this.latest.then(() => this.tidy(accountId));
  }

  stop(): void {
    this.stopped = true;
  }

  private async tidy(accountId: string): Promise<void> {
    const { context } = this;
    if (this.stopped) return;
    try {
      for (const _piece of dailyUpkeep(context.database, accountId, context.now())) {
        await context.ports.clock.sleep(PAUSE_MS);
        if (this.stopped) return;
      }
    } catch (error) {
      noteFault(context, accountId, 'retention-error', { reason: errorText(error) });
    }
  }
}
