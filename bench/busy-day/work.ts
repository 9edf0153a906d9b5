/*
 * Carries withdrawals from the played venues through the engine, from the queue to the verdict.
 * withdraw queues an action and execute sends it; needs then names the walk that can prove it,
 * walker makes such walks, and judge settles the action by what the latest one showed. The
 * database holds the actions, while the things seen are kept only in the memory of this object. A
 * new object can therefore judge nothing on a surface until it has walked there itself.
 */
import { accountRef, type Surface, surfaceTransports } from '#engine/db/reads/surfaces.ts';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { actionAnsweredAt, evidenceGrade } from '#engine/db/work/evidence.ts';
import { lone } from '#engine/db/work/lone.ts';
import { mirror, send } from '#engine/db/work/mirror.ts';
import { recordNotApplied } from '#engine/db/work/not-applied.ts';
import { attachAction } from '#engine/db/work/steps.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import type { ProofNeeds, ProofOwner } from '#engine/kernel/refresh/demand.ts';
import { type Walker, walkedTo } from '#engine/kernel/refresh/walkers.ts';
import { lookAt } from '#engine/steam/holdings/looks.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { PlayedVenues } from './venues.ts';

/**
 * Counts the first read too, so a walk takes at most four older pages. A history of 40 unread
 * pages needs ten walks that nobody cuts short.
 */
const PAGES_PER_WALK = 5;

/** What can be taken back, by the kind of the action that does it. */
const WITHDRAWALS = {
  REMOVE_SELL_LISTING: { surface: 'steam-market', hop: 'DELIST' },
  CANCEL_BUY_ORDER: { surface: 'steam-market', hop: 'BUY_ORDER_CANCEL' },
  CSFLOAT_CANCEL: { surface: 'csfloat-stall', hop: 'CSFLOAT_CANCEL' },
} as const satisfies Record<string, { surface: Surface; hop: StepKind }>;

export type Withdrawal = keyof typeof WITHDRAWALS;
export const withdrawals = Object.keys(WITHDRAWALS) as Withdrawal[];

/**
 * The cast checks nothing: a kind outside the table throws here, so callers with mixed actions
 * must test it against withdrawals first.
 */
export const surfaceOf = (kind: string): Surface => WITHDRAWALS[kind as Withdrawal].surface;

/** The service of the played venues, as honest as the real ones: it believes only what it sees. */
export class PlayedWork implements ProofOwner {
  /** What the last complete walk of each surface showed. */
  private readonly shown = new Map<string, { observationId: number; things: string[] }>();

  constructor(
    private readonly context: EngineContext,
    private readonly venues: PlayedVenues,
  ) {}

  /** Walks a played surface. A history is read on as long as nobody else waits. */
  walker(surface: Surface): Walker {
    const { database, governors, ports } = this.context;
    const transport = surfaceTransports[surface];
    return async (accountId, _scopeId, givesWay) => {
      const { observationId } = await lookAt(this.context, {
        accountId,
        surface,
        read: async () => {
          const things = await this.venues.read(accountId, surface, ports.clock);
          for (let page = 2; page <= PAGES_PER_WALK; page += 1) {
            if (!this.venues.hasOlderPages(accountId, surface)) break;
            // Each older page needs its own admission, as others may have begun to wait since the
            // last one. A refusal ends the walk early but keeps what the first read gave.
            const isTurn = governors.admitReadUnless(accountId, transport, surface, givesWay);
            if (!(await isTurn)) break;
            await this.venues.readOlderPage(accountId, surface, ports.clock);
          }
          // Older pages cost requests and time but add no things. If reading one of them throws,
          // though, the whole read fails and nothing is returned.
          return things;
        },
        judge: ({ length }) => ({ complete: true, totalExpected: length }),
        // The things are kept together with the id of their observation, replacing the walk
        // before, so that judge can tell whether they belong to the evidence it was given.
        store: (things, id) =>
          this.shown.set(`${accountId} ${surface}`, { observationId: id, things }),
      });
      return walkedTo(database, accountId, observationId);
    };
  }

  /** Asks for one thing to be taken back. */
  async withdraw(accountId: string, kind: Withdrawal, thing: string): Promise<void> {
    const { database, now } = this.context;
    // Hop, action and their link are written in one transaction, so that no action is left without
    // its hop if a step throws.
    const action = database.transaction(() => {
      const about = { accountId, kind: WITHDRAWALS[kind].hop, targetId: thing, now: now() };
      const hop = lone(database, kind, about);
      const queued = database.enqueueAction({
        accountId,
        actionKind: kind,
        targetId: thing,
        resourceKey: thing,
        params: {},
        now: now(),
        stepId: hop.id,
      });
      attachAction(database, hop.id, queued.id, now());
      return queued;
    });
    // Sending waits until the transaction is over, because execute looks the action up by its id
    // and then waits for a venue. Its errors reach whoever called withdraw.
    await this.execute(action.id);
  }

  execute(actionId: string): Promise<MutationAnswer> {
    const { database, ports } = this.context;
    // Everything the request needs is read from the stored action, so the id alone is enough to
    // send it.
    const action = database.action(actionId);
    if (!action) throw new Error(`Unknown action ${actionId}`);
    const { account_id: accountId, target_id: thing } = action;
    const request = { accountId, surface: surfaceOf(action.kind), thing, actionId };
    const ask = () => this.venues.withdraw(request, ports.clock);
    return send(database, actionId, () => runMutation(this.context, action, ask), this.context);
  }

  /**
   * A walk that began before the answer may have seen the thing just before it was taken back, so
   * it proves nothing.
   */
  needs(action: ActionRow): ProofNeeds {
    const startedAfter = actionAnsweredAt(this.context.database, action);
    return { kind: 'walks', walks: [{ ref: accountRef(surfaceOf(action.kind)), startedAfter }] };
  }

  /** Judges what waits for proof by the latest walks. */
  judge(accountId: string, kinds: readonly Withdrawal[]): void {
    const { database, now } = this.context;
    for (const action of database.awaitingActionsOfKinds(accountId, kinds)) {
      const surface = surfaceOf(action.kind);
      const walk = evidenceGrade(database, accountId, accountRef(surface), now(), true, action);
      const shown = this.shown.get(`${accountId} ${surface}`);
      // The evidence must be good enough and must be the very walk whose things are remembered.
      // Otherwise the action stays undecided and waits for a later call.
      if (walk.grade !== 'SATISFIED' || shown?.observationId !== walk.observationId) continue;
      // If thing7 was to be withdrawn and the walk still lists thing7, the change was not made; if
      // it is gone, the action is resolved as done.
      if (shown.things.includes(action.target_id)) {
        recordNotApplied(database, action, walk.observationId, 'It still stands there');
      } else {
        database.resolveAction(action, walk.observationId, true, now());
      }
      // Runs after either verdict, but not for the actions skipped above, whose state has not
      // changed.
      mirror(database, action.id, now());
    }
  }
}
