import { errorText } from '#shared/errors.ts';
import type { EngineContext } from '../context.ts';
import { noteFault } from '../faults.ts';
import { KeyedLocks } from '../locks.ts';
import { type ConvergenceCollaborators, Tick, type TickCounts } from './tick.ts';

const convergenceHeartbeatMs = 30_000;

/** Works on the listing goals of each account: every half minute, and when somebody asks. */
export class ConvergenceService {
  /** Its own: a tick waits for reads, and the trader's commands must not wait for a tick. */
  private readonly locks = new KeyedLocks();
  private readonly scheduled = new Set<string>();
  private readonly beating = new Map<string, AbortController>();
  private readonly end = new AbortController();

  constructor(
    private readonly context: EngineContext,
    private readonly collaborators: ConvergenceCollaborators,
  ) {}

  start(accountId: string): void {
    if (this.beating.has(accountId)) return;
    const rest = new AbortController();
    this.beating.set(accountId, rest);
    void this.beat(accountId, AbortSignal.any([this.end.signal, rest.signal]));
  }

  /** The account's goals rest until it is started again. */
  stopAccount(accountId: string): void {
    this.beating.get(accountId)?.abort();
    this.beating.delete(accountId);
  }

  /** Has one more tick follow, however often it is asked for before that tick begins. */
  schedule(accountId: string): void {
    if (this.end.signal.aborted || this.scheduled.has(accountId)) return;
    this.scheduled.add(accountId);
    const ticked = this.locks.run(accountId, () => {
      this.scheduled.delete(accountId);
      return this.tick(accountId);
    });
    ticked.catch((error) => {
      if (this.end.signal.aborted) return;
      noteFault(this.context, accountId, 'convergence-error', { message: errorText(error) });
    });
  }

  converge(accountId: string): Promise<TickCounts> {
    return this.locks.run(accountId, () => this.tick(accountId));
  }

  stop(): void {
    this.end.abort();
  }

  private async beat(accountId: string, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      this.schedule(accountId);
      await this.context.ports.clock.sleep(convergenceHeartbeatMs, signal);
    }
  }

  /** While a tick runs, it says itself when the account's waiting work is judged. */
  private tick(accountId: string): Promise<TickCounts> {
    const { context, collaborators, end } = this;
    return collaborators.settle.hold(accountId, () =>
      new Tick(accountId, context, collaborators, end.signal).run(),
    );
  }
}
