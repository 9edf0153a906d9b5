import type { EngineContext } from '#engine/kernel/context.ts';
import { noteFault } from '#engine/kernel/faults.ts';
import { type Loop, Loops } from '#engine/kernel/loop.ts';
import { errorText } from '#shared/errors.ts';
import { nowMsOf } from './context.ts';

/** When a pass wants the next one, if no news comes sooner. */
export type WakeAtMs = number;
export const NEVER: WakeAtMs = Number.POSITIVE_INFINITY;

const csfloatWakeMinMs = 5000;

/**
 * Goes over an account's open work, one pass at a time: when news comes, and when the last pass
 * asked for it. A pass starts from the record, so the first after a restart is like any other.
 */
export class Passes {
  private readonly loops = new Loops();

  constructor(
    private readonly context: EngineContext,
    private readonly pass: (accountId: string) => Promise<WakeAtMs>,
  ) {}

  get stopped(): boolean {
    return this.loops.stopped;
  }

  schedule(accountId: string): void {
    const loop = this.loops.begin(accountId);
    if (loop) queueMicrotask(() => void this.run(accountId, loop));
  }

  stop(): void {
    this.loops.stop();
  }

  /** Runs one part of a pass. Its failure is noted, and keeps no other part from its turn. */
  async attempt(
    accountId: string,
    work: () => WakeAtMs | Promise<WakeAtMs>,
    detail: { operationId?: string } = {},
  ): Promise<WakeAtMs> {
    if (this.stopped) return NEVER;
    try {
      return await work();
    } catch (error) {
      const fault = { ...detail, message: errorText(error) };
      if (!this.stopped) noteFault(this.context, accountId, 'csfloat-dispatch-error', fault);
      return NEVER;
    }
  }

  private async run(accountId: string, loop: Loop): Promise<void> {
    while (!loop.stopped) {
      loop.wasWoken();
      const wakeAtMs = await this.attempt(accountId, () => this.pass(accountId));
      if (loop.stopped || loop.wasWoken()) continue;
      if (wakeAtMs === NEVER) break;
      const restMs = Math.max(csfloatWakeMinMs, wakeAtMs - nowMsOf(this.context));
      await loop.rest(this.context.ports.clock, restMs);
    }
    this.loops.end(accountId, loop);
  }
}
