import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import type { TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { errorText } from '#shared/errors.ts';
import { Alarms } from '../wake-ups/alarms.ts';
import { leaveOut } from './changed-items.ts';
import type { TransferContext } from './context.ts';
import { endUnsent, retrievalsOf, tell } from './hops.ts';

const REST_MS = 30_000;

/** Has the command service fetch what a batch must take out of storage before it is sent. */
export class Retrievals {
  /**
   * Until when a batch rests whose last dispatch moved nothing. Such a dispatch wakes the batch
   * like any other, and without a rest the two would call each other without end.
   */
  private readonly rests = new Map<string, { accountId: string; untilMs: number }>();
  private readonly alarms: Alarms;

  constructor(
    private readonly context: TransferContext,
    private readonly wake: (accountId: string) => void,
  ) {
    this.alarms = new Alarms(context.ports.clock);
  }

  /** Whether everything lies in the main inventory. Otherwise it is fetched, or the batch has failed. */
  areDone(batch: TransferBatch): boolean {
    const { context } = this;
    const { database, steps, now } = context;
    const sent = context.batches.assets(batch.command_id, batch.account_id);
    const retrievals = retrievalsOf(context, batch).map((hop) => steps.reflectAction(hop, now()));
    // What its owner has used up is left out once all others are fetched, and does not stop them.
    const isGone = ({ local_id }: StepRow) =>
      database.itemByLocalId(batch.account_id, local_id ?? '')?.location === 'MISSING';
    for (const { id } of retrievals.filter((hop) => hop.state === 'FAILED' && isGone(hop))) {
      steps.update(id, { state: 'STOPPED' }, now());
    }
    const hops = retrievals.filter((hop) => sent.some(({ localId }) => localId === hop.local_id));
    const stuck = hops.filter((hop) => isFinalStep(hop) && hop.state !== 'DONE' && !isGone(hop));
    const whyStuck = ({ reason }: StepRow) => `Retrieve refused: ${reason ?? 'no reason given'}`;
    const [first] = stuck;
    if (first && stuck.length === sent.length) {
      const error = whyStuck(first);
      database.transaction(() => {
        steps.update(first.id, { reason: error }, now());
        endUnsent(context, batch, { error, reason: 'An earlier hop failed' });
      });
      return false;
    }
    // What the game does not give out keeps no others from being sent.
    for (const hop of stuck) leaveOut(context, batch, hop.local_id ?? '', whyStuck(hop));
    if (hops.every(isFinalStep)) return true;
    if (!this.isResting(batch) && !context.commands.dispatching().includes(batch.command_id)) {
      // When the record fails, the next settle tries again.
      this.dispatch(batch).catch(() => {});
    }
    return false;
  }

  /** The account has reached the game: what could not move before may now. */
  connected(accountId: string): void {
    for (const [key, rest] of this.rests) if (rest.accountId === accountId) this.rests.delete(key);
  }

  stop(): void {
    this.alarms.stop();
  }

  private async dispatch(batch: TransferBatch): Promise<void> {
    const { context } = this;
    const { account_id: accountId } = batch;
    const before = this.standing(batch);
    const failure = await context.commands.dispatch(batch.command_id).then(() => null, errorText);
    if (this.standing(batch) === before) {
      this.rests.set(batch.send_step_id, { accountId, untilMs: this.nowMs() + REST_MS });
    }
    if (context.batches.batch(batch.command_id, accountId)?.state === 'RETRIEVING') {
      tell(context, batch, failure);
    }
    this.wake(accountId);
  }

  private standing(batch: TransferBatch): string {
    const { database } = this.context;
    return retrievalsOf(this.context, batch)
      .map((hop) => `${hop.state} ${database.latestAttempt(hop.action_id ?? '')?.id}`)
      .join();
  }

  private isResting({ send_step_id: key, account_id: accountId }: TransferBatch): boolean {
    const untilMs = this.rests.get(key)?.untilMs ?? 0;
    const rests = untilMs > this.nowMs();
    if (rests) this.alarms.set(key, untilMs, () => this.wake(accountId));
    else this.rests.delete(key);
    return rests;
  }

  private nowMs(): number {
    return this.context.ports.clock.now().getTime();
  }
}
