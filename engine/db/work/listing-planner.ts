/*
 * Works out from stored evidence the single next step for a wish to have an item listed at a
 * price, and makes that step an action when it is a change. setListingGoal writes the wish as a
 * desired_state row with an expiry. next first asks reasonToRest whether the goal should wait, and
 * goes on to stepTowards only when it gives no reason. preview and commit both decide through
 * next, so what is shown and what is enqueued follow the same rules.
 */
import type { RecordConnection } from '#engine/db/connection.ts';
import { itemByLocalId } from '#engine/db/holdings/items.ts';
import { later } from '#engine/db/instants.ts';
import { openSteamListingFor } from '#engine/db/orders/orders.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { marketRef, type SurfaceRef } from '#engine/db/reads/surfaces.ts';
import { sql } from '#engine/db/sql.ts';
import { type ActionRow, inFlight } from './actions.ts';
import { enqueueAction } from './enqueue.ts';
import { type EvidenceGrade, evidenceGrade } from './evidence.ts';
import { currentDesiredState, currentGoals, type GoalRow, upsertDesired } from './goals.ts';
import { actionPreconditions, preconditionGrades } from './preconditions.ts';

/** Sends that one goal may take over all its actions. */
const goalMutationLimit = 8;
/** A price that is a week old is nobody's wish any more. */
const GOAL_LIFE_MS = 7 * 24 * 60 * 60_000;

/**
 * Kept as JSON in the goal's params_json and passed on as the params of a CREATE_SELL_LISTING
 * action. The amount is what the seller receives, in whole cents.
 */
interface ListingTerms {
  priceReceiveCents: number;
}

/**
 * commit acts on MUTATE alone. Its grades travel along so that the event can tell what allowed the
 * change.
 */
type NextStep =
  | { kind: 'NONE'; reason: 'no-goal' | 'satisfied' | 'in-flight' }
  | { kind: 'BLOCKED'; reason: string; blockedUntil?: string }
  | ({ kind: 'OBSERVE'; because: 'never' | 'stale' | 'incomplete' } & SurfaceRef)
  | {
      kind: 'MUTATE';
      action: 'CREATE_SELL_LISTING' | 'RETRIEVE_FROM_CASKET';
      because: EvidenceGrade[];
      params: object;
    };

/** What comes next for one goal: nothing, a person's review, a read, or a change. */
export type PlannerDecision = NextStep & {
  localId: string;
  desiredId: string;
  desiredVersion: number;
};

/** An item comes out of storage only when it could be listed then. */
const STEP_PRECONDITIONS = {
  CREATE_SELL_LISTING: actionPreconditions.CREATE_SELL_LISTING,
  RETRIEVE_FROM_CASKET: [
    ...actionPreconditions.RETRIEVE_FROM_CASKET,
    'market-lock',
    'no-open-order',
  ],
} as const;

/**
 * COALESCE keeps an expiry that is already set, so repeating a wish does not prolong it. RETURNING
 * hands back the row as it stands after the update.
 */
const SET_EXPIRY = sql`
  UPDATE desired_state SET expires_at = COALESCE(expires_at, ?) WHERE id = ? RETURNING *
`;

/**
 * Counts attempts, not actions: an action sent three times counts three, one that was never sent
 * counts nothing.
 */
const GOAL_ATTEMPTS = sql`
  SELECT COUNT(*) FROM action JOIN attempt ON attempt.action_id = action.id
  WHERE action.desired_id = ?
`;

/**
 * The oldest failure speaks for the goal, with the id deciding between equal times. It holds the
 * goal back for as long as the action stays FAILED.
 */
const FIRST_FAILURE = sql`
  SELECT * FROM action WHERE desired_id = ? AND state = 'FAILED' ORDER BY created_at, id LIMIT 1
`;

/** Tells from the evidence at hand the next step towards having an item listed at its price. */
export class ListingPlanner {
  constructor(private readonly record: RecordConnection) {}

  setListingGoal(
    accountId: string,
    localId: string,
    priceReceiveCents: number,
    commandId: string | null = null,
  ): GoalRow {
    const { record } = this;
    // Refuses zero, negatives, fractions such as 12.5, NaN and numbers too large to be exact,
    // before anything is written.
    if (!Number.isSafeInteger(priceReceiveCents) || priceReceiveCents <= 0) {
      throw new Error('Seller-receives price must be positive integer cents');
    }
    if (!itemByLocalId(record, accountId, localId)) throw new Error(`Unknown item ${localId}`);
    // The goal and its expiry are written together. A goal left with a null expiry would never
    // count as expired in reasonToRest.
    return record.transaction(() => {
      const goal = upsertDesired(record, {
        accountId,
        targetKind: 'sell-listing',
        targetId: localId,
        intent: 'LISTED_AT',
        params: { priceReceiveCents } satisfies ListingTerms,
        commandId,
        now: record.now(),
      });
      // Counted from the goal's creation, not from now: one created on 2 March at 12:00 ends on 9
      // March at 12:00, however often it is said again.
      const expiresAt = later(goal.created_at, GOAL_LIFE_MS);
      return record.statement(SET_EXPIRY).get(expiresAt, goal.id) as GoalRow;
    });
  }

  /** What the account wants listed, oldest first. */
  goals(accountId: string): GoalRow[] {
    return currentGoals(this.record, accountId, 'sell-listing', 'LISTED_AT');
  }

  preview(accountId: string): PlannerDecision[] {
    return this.record.reading(() =>
      this.goals(accountId).map((goal) => this.next(accountId, goal.target_id)),
    );
  }

  next(accountId: string, localId: string): PlannerDecision {
    const goal = currentDesiredState(this.record, accountId, 'sell-listing', localId);
    // stepTowards knows nothing of suspension, expiry or the send limit, so it may run only after
    // reasonToRest has answered undefined.
    const step: NextStep =
      goal?.intent === 'LISTED_AT'
        ? (this.reasonToRest(goal) ?? this.stepTowards(goal))
        : { kind: 'NONE', reason: 'no-goal' };
    // An empty id and version 0 mean that there is no row at all. A row with another intent also
    // gives no-goal, but keeps its own id and version.
    return { ...step, localId, desiredId: goal?.id ?? '', desiredVersion: goal?.version ?? 0 };
  }

  /** Makes the next step an action, where it is a change. */
  commit(accountId: string, localId: string): ActionRow | undefined {
    const { record } = this;
    return record.transaction(() => {
      // Decided anew inside the transaction, so the action rests on the state at the time of
      // writing and not on an earlier preview. A second commit finds the first action in flight
      // and answers undefined.
      const decision = this.next(accountId, localId);
      if (decision.kind !== 'MUTATE') return undefined;
      const { desiredId, desiredVersion, params, because } = decision;
      const now = record.now();
      // The resource key must be spelled as in reasonToRest, which looks for work in flight under
      // the same key. Otherwise a second action could be planned beside the first.
      const action = enqueueAction(record, {
        accountId,
        actionKind: decision.action,
        targetId: localId,
        resourceKey: `item:${localId}`,
        params,
        now,
        desiredId,
        desiredVersion,
      });
      addEvent(record, accountId, 'goal-step-planned', { actionId: action.id, because }, now);
      return action;
    });
  }

  /** Why nothing is to be done for the goal, whatever the item's state. */
  private reasonToRest(goal: GoalRow): NextStep | undefined {
    const { record } = this;
    const { account_id: accountId, target_id: localId } = goal;
    const now = record.now();
    if (goal.suspended_reason !== null) return blocked(goal.suspended_reason, goal.blocked_until);
    const listing = openSteamListingFor(record, accountId, localId);
    // A listing is judged only on satisfied market evidence. With a stale reading neither answer
    // is given, and the checks below go on. At a wish of 500, a listing at 500 is satisfied and
    // one at 450 is blocked.
    if (listing && evidenceGrade(record, accountId, marketRef, now).grade === 'SATISFIED') {
      return listing.price_cents === termsOf(goal).priceReceiveCents
        ? { kind: 'NONE', reason: 'satisfied' }
        : blocked(`Existing listing at ${listing.price_cents}c needs review before repricing`);
    }
    // Comes before the expiry and the limit, so a change already under way is waited for even when
    // the goal has run out meanwhile.
    if (inFlight(record, accountId, `item:${localId}`))
      return { kind: 'NONE', reason: 'in-flight' };
    // Both are ISO strings of the same form, so comparing them as text compares the times. A goal
    // is expired at the very instant of its expiry.
    if (goal.expires_at !== null && goal.expires_at <= now) {
      return blocked('Listing goal expired; review the price before resuming');
    }
    const attempts = record.statement<[string], number>(GOAL_ATTEMPTS).pluck().get(goal.id) ?? 0;
    if (attempts >= goalMutationLimit) return blocked('Goal mutation limit reached');
    const failed = record.statement<[string], ActionRow>(FIRST_FAILURE).get(goal.id);
    // Without a failed action this answers undefined, which tells next that nothing holds the goal
    // back.
    return failed && blocked(failed.error ?? 'An action failed; review before resuming');
  }

  /** Looks before it refuses: what one read proves false, the next may still explain. */
  private stepTowards(goal: GoalRow): NextStep {
    const { record } = this;
    const { account_id: accountId, target_id: localId } = goal;
    const item = itemByLocalId(record, accountId, localId);
    // An item that is not found counts as not stored, so the preconditions for listing are what
    // judge it.
    const isStored = item?.location === 'CASKET';
    const action = isStored ? 'RETRIEVE_FROM_CASKET' : 'CREATE_SELL_LISTING';
    const words = STEP_PRECONDITIONS[action];
    const grades = preconditionGrades(record, accountId, localId, words, record.now());
    const unknown = grades.find((grade) => grade.grade === 'UNKNOWN');
    if (unknown) {
      const { want, freshness } = unknown;
      // A reading that is neither missing nor stale, yet leaves the question open, is called
      // incomplete.
      const because =
        freshness === 'NEVER' ? 'never' : freshness === 'STALE' ? 'stale' : 'incomplete';
      return { kind: 'OBSERVE', ...want, because };
    }
    const refusal = grades.find((grade) => grade.grade === 'UNSATISFIED');
    // Reached only when no grade is unknown, so a refusal rests on evidence that is complete.
    if (refusal) return blocked(refusal.reason, refusal.blockedUntil);
    const params = isStored ? { casketId: item.casket_id, assetId: item.asset_id } : termsOf(goal);
    return { kind: 'MUTATE', action, because: grades, params };
  }
}

/**
 * The shape is not checked here. It relies on setListingGoal, which admits a price only after
 * testing it.
 */
function termsOf(goal: GoalRow): ListingTerms {
  return JSON.parse(goal.params_json);
}

function blocked(reason: string, blockedUntil?: string | null): NextStep {
  // Spreading null or undefined adds no key, so blockedUntil is absent, not empty, when there is
  // no date.
  return { kind: 'BLOCKED', reason, ...(blockedUntil && { blockedUntil }) };
}
