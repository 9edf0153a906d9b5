import type { ConfirmParams } from '#engine/db/confirmations/owed.ts';
import { isOrderOnPhone } from '#engine/db/confirmations/waits.ts';
import { later } from '#engine/db/instants.ts';
import { PRICE_CHANGE_COOLDOWN_MS, setRepriceReadyAt } from '#engine/db/orders/listings.ts';
import { accountRef, marketRef } from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt } from '#engine/db/work/evidence.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import { noteFault } from '#engine/kernel/faults.ts';
import { type Loop, Loops } from '#engine/kernel/loop.ts';
import type { ConfirmationPort } from '#engine/kernel/ports.ts';
import type { ProofNeeds } from '#engine/kernel/refresh/demand.ts';
import { errorText } from '#shared/errors.ts';
import type { PressAnswer } from '#shared/venues/confirmations.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { BuyOrderService } from '../market/buy-orders/buy-orders.ts';
import { BuyOrdersOnPhone } from './buy-orders-on-phone.ts';
import { type ConfirmHop, ConfirmHops } from './hops.ts';

const MOST_TARGETS = 25;
const BETWEEN_PRESSES_MS = 60_000;
const REST_MAX_MS = 60_000;
const LEAST_HOLD_MS = 1000;

const UNNAMED: MutationAnswer = {
  kind: 'AMBIGUOUS',
  cause: 'unclassified',
  raw: 'the answer did not name this target',
};

/** Answers each account's owed confirmations, a batch a minute. A press proves nothing: a walk does. */
export class ConfirmationService {
  private readonly hops: ConfirmHops;
  private readonly work: WorkSteps;
  private readonly onPhone: BuyOrdersOnPhone;
  private readonly loops = new Loops();
  /** No press of the account before this instant: a minute after the last, or when Steam allows. */
  private readonly nextPressAtMs = new Map<string, number>();

  constructor(
    private readonly context: EngineContext,
    private readonly buyOrders: Pick<BuyOrderService, 'posts'>,
  ) {
    this.hops = new ConfirmHops(context);
    this.work = new WorkSteps(context.database);
    this.onPhone = new BuyOrdersOnPhone(context, buyOrders.posts);
  }

  schedule(accountId: string): void {
    const port = this.context.ports.confirmation;
    if (port === undefined) {
      this.onPhone.schedule(accountId);
      return;
    }
    const loop = this.loops.begin(accountId);
    if (loop) void this.run(accountId, loop, port);
  }

  stopAccount(accountId: string): void {
    this.onPhone.stopAccount(accountId);
    this.loops.stopAccount(accountId);
  }

  stop(): void {
    this.onPhone.stop();
    this.loops.stop();
  }

  needs(action: ActionRow): ProofNeeds {
    const { database } = this.context;
    const { target } = database.actionParams<ConfirmParams>(action);
    const ref = target.kind === 'TRADE_OFFER' ? accountRef('steam-trade-offers') : marketRef;
    return { kind: 'walks', walks: [{ ref, startedAfter: actionAnsweredAt(database, action) }] };
  }

  reconcile(accountId: string): void {
    if (this.context.ports.confirmation === undefined) return;
    for (const hop of this.hops.open(accountId)) this.hops.judge(hop);
  }

  private async run(accountId: string, loop: Loop, port: ConfirmationPort): Promise<void> {
    const { locks, ports } = this.context;
    // Other work may hold the account for long.
    const pass = () => (loop.stopped ? null : this.pass(accountId, port));
    try {
      while (!loop.stopped) {
        const againAtMs = await locks.run(accountId, pass);
        // What came to be owed during the pass must not wait for the next walk.
        if (loop.wasWoken()) continue;
        if (againAtMs === null) return;
        await loop.rest(ports.clock, Math.min(againAtMs - this.nowMs(), REST_MAX_MS));
      }
    } catch (error) {
      const message = errorText(error);
      if (!this.loops.stopped)
        noteFault(this.context, accountId, 'confirmation-loop-error', { message });
    } finally {
      this.loops.end(accountId, loop);
    }
  }

  /** Answers when to look again, or null when nothing will fall due by itself. */
  private async pass(accountId: string, port: ConfirmationPort): Promise<number | null> {
    const { hops } = this;
    hops.openOwed(accountId);
    hops.endUnwanted(accountId);
    const coming = hops
      .open(accountId)
      .map((hop) => ({ hop, dueAtMs: hops.dueAtMs(hop) }))
      .filter(({ dueAtMs }) => Number.isFinite(dueAtMs));
    if (coming.length === 0) return null;
    const earliestMs = Math.min(...coming.map(({ dueAtMs }) => dueAtMs));
    const pressAtMs = Math.max(this.nextPressAtMs.get(accountId) ?? 0, earliestMs);
    if (pressAtMs > this.nowMs()) return pressAtMs;

    // Steam's answer names a target by its id alone, so a second one with that id waits its turn.
    const batch = new Map<string, ConfirmHop>();
    for (const { hop, dueAtMs } of coming) {
      const hasRoom = batch.size < MOST_TARGETS && !batch.has(hop.target.id);
      if (hasRoom && dueAtMs <= this.nowMs()) batch.set(hop.target.id, hop);
    }
    await this.press(accountId, [...batch.values()], port);
    return this.nowMs() + BETWEEN_PRESSES_MS;
  }

  private async press(accountId: string, batch: ConfirmHop[], port: ConfirmationPort) {
    const answer = await pressed(port, accountId, batch);
    this.nextPressAtMs.set(accountId, this.nowMs() + BETWEEN_PRESSES_MS);
    if (answer.kind === 'throttled') {
      this.hold(accountId, batch, answer.retryAfterMs);
      return;
    }
    const outcomeOf = ({ target }: ConfirmHop) => answer.outcomes.get(target.id) ?? UNNAMED;
    for (const hop of batch) this.restartCooldown(hop, outcomeOf(hop));
    const recorded: ConfirmHop[] = [];
    for (const hop of batch) if (await this.record(hop, outcomeOf(hop))) recorded.push(hop);
    for (const hop of recorded)
      if (hop.target.kind === 'BUY_ORDER') await this.continueBuyOrder(hop);
  }

  private hold(accountId: string, batch: ConfirmHop[], retryAfterMs: number): void {
    const { database, now } = this.context;
    const untilMs = this.nowMs() + Math.max(LEAST_HOLD_MS, retryAfterMs);
    this.nextPressAtMs.set(accountId, Math.max(untilMs, this.nowMs() + BETWEEN_PRESSES_MS));
    const until = new Date(untilMs).toISOString();
    const reason = `Steam is limiting confirmations; the next press is after ${until}`;
    for (const hop of batch) this.hops.tell(hop, reason);
    const targets = batch.map(({ target }) => target.id);
    database.addEvent(accountId, 'confirmation-throttled', { until, targets }, now());
  }

  /** Steam counts a price's cooldown from its confirmation. */
  private restartCooldown({ step, target }: ConfirmHop, outcome: MutationAnswer): void {
    if (target.kind !== 'LISTING_PRICE_CHANGE' || outcome.kind === 'DEFINITIVELY_REJECTED') return;
    const readyAt = later(this.context.now(), PRICE_CHANGE_COOLDOWN_MS);
    setRepriceReadyAt(this.context.database, step.account_id, target.id, readyAt);
  }

  /** Writes the press as the hop's attempt, and answers whether that was done. */
  private async record(hop: ConfirmHop, outcome: MutationAnswer): Promise<boolean> {
    const action = this.hops.pressOf(hop);
    if (action?.state !== 'READY') return false;
    // Steam also refuses a target that was confirmed a moment ago. Only a walk can tell.
    const answer: MutationAnswer =
      outcome.kind === 'DEFINITIVELY_REJECTED'
        ? { kind: 'SUBMITTED', evidence: `answered: ${outcome.reason}`, raw: outcome.raw }
        : outcome;
    const refusal = await runMutation(this.context, action, async () => answer).then(
      () => null,
      errorText,
    );
    this.hops.tell(hop, refusal);
    this.work.mirror(action.id, this.context.now());
    return refusal === null;
  }

  /** A confirmed buy order stands only once it is posted again. */
  private async continueBuyOrder(hop: ConfirmHop): Promise<void> {
    const create = this.hops.owedActionOf(hop);
    if (create === undefined || !isOrderOnPhone(create)) return;
    await this.buyOrders.posts
      .confirmed(create.id)
      .catch((error) => this.hops.tell(hop, errorText(error)));
    this.hops.judge(hop);
  }

  private nowMs(): number {
    return this.context.ports.clock.now().getTime();
  }
}

/** A press that failed may have reached Steam all the same. */
async function pressed(
  port: ConfirmationPort,
  accountId: string,
  batch: ConfirmHop[],
): Promise<PressAnswer> {
  const targets = batch.map(({ target }) => target);
  try {
    return await port.confirm(accountId, targets);
  } catch (error) {
    const lost = { kind: 'AMBIGUOUS', cause: 'transport', raw: errorText(error) } as const;
    return { kind: 'pressed', outcomes: new Map(targets.map(({ id }) => [id, lost])) };
  }
}
