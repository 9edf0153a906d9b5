import type { RecordConnection } from '#engine/db/connection.ts';
import { PATIENCE_MS } from '#engine/db/schema/install.ts';
import { isUnwritable } from '#shared/errors.ts';
import type { Clock } from './clock.ts';
import { offErrand } from './errand.ts';

const PAUSE_MS = 1000;

/**
 * Writes what must not be lost. While the disk is full or another program holds the record, it is
 * kept here, and written in its order as soon as that is possible.
 */
export class SureWrites {
  private readonly owed: (() => void)[] = [];
  private waiting = false;
  private stopped = false;

  constructor(
    private readonly record: RecordConnection,
    private readonly clock: Clock,
    /** Told after each such time: others have not written what they meant to. */
    private readonly recovered: () => void = () => {},
  ) {
    record.onUnwritable = () => void this.awaitRecord();
  }

  /** Ends once it is written. An error that has to do with the work itself is the caller's. */
  write<Result>(work: () => Result): Promise<Result> {
    return new Promise((resolve, reject) => {
      const attempt = () => {
        try {
          resolve(work());
        } catch (error) {
          if (isUnwritable(error)) throw error;
          // After the end nobody is left to hear of it.
          if (!this.stopped) reject(error);
        }
      };
      try {
        // What is owed comes first.
        if (!this.waiting) return attempt();
      } catch {
        void this.awaitRecord();
      }
      this.owed.push(attempt);
    });
  }

  stop(): void {
    this.stopped = true;
  }

  private async awaitRecord(): Promise<void> {
    if (this.waiting) return;
    this.waiting = true;
    // We ask every second anyway, and nobody else's work should stand still for it.
    this.record.setPatience(0);
    while (this.waiting) {
      await this.clock.sleep(PAUSE_MS);
      if (this.stopped) return;
      this.waiting = !this.writeOwed();
    }
    this.record.setPatience(PATIENCE_MS);
    // All work goes on then, and not only that of whoever met the trouble first.
    offErrand(() => this.recovered());
  }

  private writeOwed(): boolean {
    try {
      this.record.requireWritable();
      for (let next = this.owed[0]; next; next = this.owed[0]) {
        next();
        this.owed.shift();
      }
      return true;
    } catch {
      return false;
    }
  }
}
