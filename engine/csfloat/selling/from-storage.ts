import { keyedConnection } from '#engine/db/csfloat/connections.ts';
import { later } from '#engine/db/instants.ts';
import { accountRef, type SurfaceRef } from '#engine/db/reads/surfaces.ts';
import { isFinalStep, type StepKind } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { casketRef, locationGrade } from '#engine/db/work/evidence.ts';
import { placeFor } from '#engine/db/work/place-for.ts';
import { ObservationRequired } from '#engine/db/work/preconditions.ts';
import { resendPlanOf } from '#engine/db/work/resend.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { goOnOrFail, outdatedWishOf } from '../changes.ts';
import { actionOf, type CsfloatContext, isCommandStopped, nowMsOf } from '../context.ts';
import { readStale } from '../evidence.ts';
import { NEVER, type Passes, type WakeAtMs } from '../passes.ts';
import { giveListingAction, listingTermsOf } from './terms.ts';
import { deadlineOf, noteOfMember } from './visibility.ts';

const ASKS_AGAIN_MS = 30_000;

/** Who sends moves to the game coordinator, and proves them. */
export interface StorageMoves {
  execute(actionId: string): Promise<MutationAnswer>;
}

/** Brings an item from its storage unit to where its listing can be sent. */
export class FromStorage {
  constructor(
    private readonly context: CsfloatContext,
    private readonly storage: StorageMoves,
    private readonly passes: Passes,
  ) {}

  advanceRetrievals(accountId: string): Promise<WakeAtMs> {
    return this.each(accountId, 'RETRIEVE', async (hop) => {
      const action = actionOf(this.context, hop);
      if (action === undefined) this.fail(hop, 'Retrieve action is missing; review the listing');
      else if (action.state === 'FAILED') this.failRetrieve(hop, action.error ?? 'no reason given');
      else this.context.steps.reflectAction(hop, this.context.now());
      return action?.state === 'READY' ? this.sendRetrieve(hop, action) : NEVER;
    });
  }

  /** Every item that is out begins its wait, and is listed once Steam's web has been asked about it. */
  awaitVisibility(accountId: string): Promise<WakeAtMs> {
    return this.each(accountId, 'CSFLOAT_AWAIT_VENUE', (hop) => {
      const { database, steps } = this.context;
      const retrieve = steps.step(`${listingTermsOf(this.context, hop).operationId}:retrieve`);
      if (hop.state === 'QUEUED' && retrieve?.state !== 'DONE') return NEVER;
      const provenBy =
        retrieve?.observation_id ?? actionOf(this.context, retrieve)?.resolved_by_obs;
      const proof = database.observation(accountId, provenBy);
      if (proof === undefined) {
        const missing =
          hop.state === 'QUEUED'
            ? 'Retrieve was resolved without an observation'
            : "The retrieve's observation is missing";
        this.fail(hop, `${missing}; review the listing`);
        return NEVER;
      }
      const waiting = hop.state === 'QUEUED' ? this.startWaiting(hop, proof.started_at) : hop;
      return this.attachCreate(waiting, proof.id, proof.started_at);
    });
  }

  /** Each hop as it stands when its turn comes: the ones before it have taken their time. */
  private async each(
    accountId: string,
    kind: StepKind,
    advance: (hop: StepRow) => WakeAtMs | Promise<WakeAtMs>,
  ): Promise<WakeAtMs> {
    const { steps } = this.context;
    let wakeAtMs = NEVER;
    for (const { id } of steps.openOf(accountId, ['CSFLOAT_CREATE'], [kind])) {
      const turn = () => {
        const hop = steps.step(id);
        return hop && !isFinalStep(hop) ? advance(hop) : NEVER;
      };
      wakeAtMs = Math.min(wakeAtMs, await this.passes.attempt(accountId, turn));
    }
    return wakeAtMs;
  }

  private async sendRetrieve(hop: StepRow, action: ActionRow): Promise<WakeAtMs> {
    const { context } = this;
    const { database, steps, now } = context;
    if (!this.mayGo(hop, action)) return NEVER;
    const tooOld = outdatedWishOf(context, hop);
    if (tooOld !== null) {
      this.failRetrieve(hop, tooOld);
      return NEVER;
    }
    const item = database.itemByLocalId(action.account_id, action.target_id);
    const { casketId = '' } = listingTermsOf(context, hop);
    if (item && placeFor({ kind: 'RETRIEVE_FROM_CASKET', casketId }, item) === 'done') {
      // The game made the move late, or the item's owner has fetched it.
      database.transaction(() => {
        database.resolveAction(action, item.location_obs, true, now());
        database.releaseSlot(action.account_id, action.id, true);
        steps.reflectAction(hop, now());
      });
      return NEVER;
    }
    const plan = resendPlanOf(database, action);
    if (plan.kind === 'again' && plan.retryAt > now()) return Date.parse(plan.retryAt);
    return this.retrieve(hop, action);
  }

  private mayGo(hop: StepRow, action: ActionRow): boolean {
    const { context } = this;
    const { database, ports } = context;
    return (
      ports.gc.connectionStatus(action.account_id).state === 'CONNECTED' &&
      keyedConnection(database, action.account_id) !== undefined &&
      database.action(action.id)?.state === 'READY' &&
      !isCommandStopped(context, hop.command_id) &&
      !this.passes.stopped
    );
  }

  private async retrieve(hop: StepRow, action: ActionRow): Promise<WakeAtMs> {
    const { context } = this;
    const { database, governors, locks, reads, steps, now } = context;
    const { account_id: accountId, id: actionId } = action;
    const { breaker } = governors.forMutation(accountId, action.kind);
    const { casketId = '' } = listingTermsOf(context, hop);
    const mayGo = () => this.mayGo(hop, action);
    // Each look brings us here again, so one that was taken just now has to do.
    const look = (ref: SurfaceRef) => {
      const startedAfter = later(now(), -ASKS_AGAIN_MS);
      return reads.need(accountId, { ref, startedAfter, priority: 'work' });
    };
    let againAtMs = NEVER;
    await locks.run(accountId, async () => {
      if (
        locationGrade(database, accountId, action.target_id, 'CASKET', now()).grade !== 'SATISFIED'
      ) {
        await look(casketRef(casketId));
      }
      await readStale(context, accountId, ['gc-inventory'], 'work');
      if (!mayGo()) return;
      // A move that Steam did not make has given its slot back.
      database.reserveMainSlot(accountId, actionId);
      try {
        const answer = await this.storage.execute(actionId);
        if (answer.kind === 'DEFINITIVELY_REJECTED') return this.failRetrieve(hop, answer.reason);
      } catch (error) {
        if (error instanceof ObservationRequired) {
          await look(error.want);
          againAtMs = nowMsOf(context) + ASKS_AGAIN_MS;
          return;
        }
        if (isUnwritable(error)) throw error;
        // A game that has stopped answering is asked again after a pause.
        if (mayGo() && !breaker.isOpen()) this.failRetrieve(hop, errorText(error));
        return;
      }
      database.markSlotSubmitted(accountId, actionId);
      steps.reflectAction(steps.step(hop.id) ?? hop, now());
    });
    return (mayGo() ? breaker.resetsAtMs() : null) ?? againAtMs;
  }

  private startWaiting(hop: StepRow, looseAt: string): StepRow {
    const { database, steps, now } = this.context;
    const deadline = deadlineOf(this.context, hop, looseAt);
    const waits = {
      state: 'AWAITING_OBSERVATION',
      reason: 'Waiting for CSFloat to see the retrieved item',
      deadline_at: deadline,
    } as const;
    database.transaction(() => {
      steps.update(hop.id, waits, now());
      noteOfMember(this.context, hop, 'csfloat-visibility-wait', { looseAt, deadline });
    });
    return { ...hop, ...waits };
  }

  private async attachCreate(hop: StepRow, proofId: number, looseAt: string): Promise<WakeAtMs> {
    const { context } = this;
    const { database, ports, reads, steps, now } = context;
    const { account_id: accountId, deadline_at: deadline } = hop;
    const shownSince = ports.gc.shownSince(accountId);
    const beginAnew = () => {
      if (deadline !== null) steps.update(hop.id, { deadline_at: null }, now());
      return nowMsOf(context) + ASKS_AGAIN_MS;
    };
    // Nobody sees the item before the desk has entered the game anew. The wait begins with that.
    if (shownSince === null) return beginAnew();
    const { operationId } = listingTermsOf(context, hop);
    const ref = accountRef('steam-trade-inventory');
    const lately = later(now(), -ASKS_AGAIN_MS);
    const startedAfter = [looseAt, shownSince, lately].reduce((a, b) => (a > b ? a : b));
    const read = await reads.need(accountId, { ref, startedAfter, priority: 'work' });
    if (steps.step(hop.id)?.state !== 'AWAITING_OBSERVATION') return NEVER;
    // While Steam wants to be left alone, nobody has asked CSFloat yet.
    if (read.kind === 'refused') return beginAnew();
    if (isCommandStopped(context, hop.command_id)) return NEVER;
    // Its owner may have changed it since, which gives it another id.
    const assetId = database.itemByLocalId(accountId, hop.local_id ?? '')?.asset_id ?? '';
    // Steam's web now and then shows an inventory that is older than the item's way out.
    if (context.evidence.community(accountId, assetId)?.last_seen_obs !== read.observation.id) {
      const latest = deadlineOf(context, hop, now());
      // After the clock was set back, the wait begins anew.
      const until = deadline !== null && deadline < latest ? deadline : latest;
      if (deadline !== until) steps.update(hop.id, { deadline_at: until }, now());
      if (now() < until) return nowMsOf(context) + ASKS_AGAIN_MS;
    }
    goOnOrFail(context, hop, () => {
      const listing = steps.step(operationId);
      if (listing?.state !== 'QUEUED' || listing.action_id !== null) {
        throw new Error('The listing hop was replaced; review the listing');
      }
      giveListingAction(context, listing);
      steps.end(hop, { state: 'DONE', observationId: proofId }, now());
    });
    return NEVER;
  }

  private fail(hop: StepRow, reason: string): void {
    this.context.steps.end(hop, { state: 'FAILED', reason }, this.context.now());
  }

  private failRetrieve(hop: StepRow, why: string): void {
    const { database, now } = this.context;
    const reason = `Retrieve refused: ${why}`;
    database.transaction(() => {
      const action = actionOf(this.context, hop);
      if (action?.state === 'READY') database.setActionState(action.id, 'FAILED', now(), reason);
      this.fail(hop, reason);
      noteOfMember(this.context, hop, 'csfloat-retrieve-failed', { reason: why });
    });
  }
}
